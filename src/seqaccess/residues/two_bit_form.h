// Nucleotides as databases keep them: two bits a residue, with the ambiguous ones in a list.
//
// The form has one byte more than full ones: the last byte holds the residues that are left over
// and, in its two lowest bits, their number. Ambiguous residues stand in it as one of their
// members, drawn at random, and exactly in the ambiguity list: word 0 counts the words that follow,
// then comes one word for each run (value, run length less 1, position), or two words in the long
// form, which is marked in the highest bit of word 0 and can name every position.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Reads up to `bytes` bytes of four-bit residues and gives the number of residues, 0 at the end,
// below 0 on failure.
using CompressRead = int32_t (*)(void* in, uint8_t* buffer, int32_t bytes);
using CompressWrite = int32_t (*)(void* out, const uint8_t* buffer, int32_t bytes);

// Compresses `length` four-bit residues; the list goes to *ambiguities, null when there is none,
// and belongs to the caller. The long form is written when it is allowed and needed; without it, a
// sequence with an ambiguity at a position that the short form can't name fails.
bool GenericCompressDNAEx(void* in, void* out, uint32_t length, CompressRead read,
                          CompressWrite write, uint32_t** ambiguities, bool long_form);
bool GenericCompressDNA(void* in, void* out, uint32_t length, CompressRead read,
                        CompressWrite write, uint32_t** ambiguities);

// The callbacks for byte stores, which read and write at their position.
int32_t BSCompressRead(void* store, uint8_t* buffer, int32_t bytes);
int32_t BSCompressWrite(void* store, const uint8_t* buffer, int32_t bytes);

// The same over byte stores: takes the store and gives a new one, or null and leaves it.
ByteStore* BSCompressDNA(ByteStore* four_bit, int32_t length, uint32_t** ambiguities);
ByteStore* BSCompressDNANew(ByteStore* four_bit, int32_t length, uint32_t** ambiguities);
inline ByteStore* BSCompressDNAOld(ByteStore* four_bit, int32_t length, uint32_t** ambiguities) {
  return BSCompressDNA(four_bit, length, ambiguities);
}

// The same from one four-bit code a byte, into the caller's buffers; the list is empty when there
// is no ambiguity. False when a position can't be named.
bool compress_nucleotides(std::span<const uint8_t> residues, bool long_form,
                          std::vector<uint8_t>* compressed, std::vector<uint32_t>* ambiguities);

// Four exact nucleotides, one code a byte, as one byte.
inline uint8_t pack_four_nucleotides(const uint8_t* residues) {
  uint32_t codes;
  std::memcpy(&codes, residues, sizeof codes);
  codes = (codes >> 1 & 0x07070707) - (codes >> 3 & 0x01010101);  // 1 2 4 8 become 0 1 2 3
  return uint8_t(codes * 0x40100401 >> 24);  // moves them together, the first one highest
}
// Are all eight codes exact? Each of those has one bit.
inline bool are_exact_nucleotides(const uint8_t* residues) {
  constexpr uint64_t kOnes = 0x0101010101010101;
  uint64_t codes;
  std::memcpy(&codes, residues, sizeof codes);
  const uint64_t less_one = codes - kOnes;  // borrows only when a code is 0
  return ((codes | kOnes << 7) & less_one) == 0;
}

// The number of residues in `bytes` bytes of the form, whose last byte is given.
constexpr int64_t two_bit_length(int64_t bytes, uint8_t last_byte) {
  return (bytes - 1) * 4 + (last_byte & 3);
}

// Equal ambiguous residues that follow each other.
struct AmbiguityRun {
  uint8_t value;
  size_t position;
  uint32_t count;
};

// The runs of an ambiguity list, in order of their positions. Its words are given by index.
template <class Words>
class AmbiguityRuns {
 public:
  explicit AmbiguityRuns(const Words& words) : words_(words), long_form_(words[0] & 0x80000000) {}

  size_t size() const { return (words_[0] & 0x7FFFFFFF) / (1 + long_form_); }
  AmbiguityRun operator[](size_t i) const {
    const uint32_t word = words_[1 + i * (1 + long_form_)];
    const auto value = uint8_t(word >> 28);
    if (long_form_) return {value, size_t(words_[2 + 2 * i]), (word >> 16 & 0xFFF) + 1};
    return {value, size_t(word & 0xFFFFFF), (word >> 24 & 0xF) + 1};
  }

 private:
  Words words_;
  bool long_form_;
};

// Calls visit(value, position, count) for each run of equal ambiguous residues of a list.
template <class Visit>
void visit_ambiguities(const uint32_t* ambiguities, Visit visit) {
  const AmbiguityRuns runs(ambiguities);
  for (size_t i = 0; i < runs.size(); ++i) {
    const auto [value, position, count] = runs[i];
    visit(value, position, count);
  }
}

// Writes the listed values back into four-bit data. False only without a buffer.
bool RebuildDNA_4na(uint8_t* four_bit, size_t size, const uint32_t* ambiguities);
ByteStore* BSRebuildDNA_4na(ByteStore* four_bit, const uint32_t* ambiguities);
// The same for `length` letters, one a byte. Null when there are none.
ByteStore* BSRebuildDNA(ByteStore* letters, int32_t length, const uint32_t* ambiguities);

}  // namespace quorl
