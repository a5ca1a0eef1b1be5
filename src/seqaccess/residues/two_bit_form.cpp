/*
 * Packs nucleotides four to a byte and later puts the ambiguous ones back. One packer is fed by
 * callbacks, the other by a span. Both walk the residues in order and hand those for which
 * Convert4NaRandom returns false to an AmbiguityList, whose words they copy out at the end. The
 * byte store functions wrap the callback packer. Rebuilding goes the other way: it visits the runs
 * of such a list and overwrites the bases in data that is already back in four-bit codes or
 * letters.
 */
#include "seqaccess/residues/two_bit_form.h"

#include <algorithm>
#include <vector>

#include "runtime/byte_store.h"
#include "runtime/memory.h"
#include "seqaccess/residues/alphabet.h"

namespace quorl {

namespace {

constexpr uint32_t kLongFormMark = 0x80000000;
constexpr uint32_t kLongFormLength = 16777214;     // longer sequences need the long form
constexpr uint32_t kShortFormPositions = 1 << 24;  // what an entry of the short form can name

// Collects runs of equal ambiguous residues.
class AmbiguityList {
 public:
  explicit AmbiguityList(bool long_form) : long_form_(long_form) {}

  // False when the position can't be named.
  bool add(uint32_t position, uint8_t four_bit) {
    // The value takes the top four bits and the run length less 1 lies below it, in 4 bits of the
    // short form or 12 of the long one, hence the limits of 16 and 4096. In the short form, value
    // 15 at position 5 starts as 0xF0000005, and positions 6 and 7 raise it to 0xF2000005. A run
    // that is full, interrupted or of another value starts a new entry.
    const uint32_t value = uint32_t(four_bit) << 28;
    if (position == next_position_ && value == value_ && run_ < (long_form_ ? 4096u : 16u)) {
      words_[run_word_] += long_form_ ? 1 << 16 : 1 << 24;
      ++run_;
    } else {
      // Only the start of a run is written down, so a run that begins below the limit may go on
      // beyond it.
      if (!long_form_ && position >= kShortFormPositions) return false;
      run_word_ = words_.size();
      words_.push_back(long_form_ ? value : value | position);
      if (long_form_) words_.push_back(position);
      value_ = value;
      run_ = 1;
    }
    next_position_ = position + 1;
    return true;
  }

  // The words of the list with their count in front; none for an empty list.
  std::span<const uint32_t> finish() {
    // Word 0 is there from the start as the place of the count, so a size of 1 means that nothing
    // was added.
    if (words_.size() == 1) return {};
    // The count is of words, not runs: three runs give 3 in the short form and 6 in the long one.
    // The span points into this object, so callers copy it while the list lives.
    words_[0] = uint32_t(words_.size() - 1) | (long_form_ ? kLongFormMark : 0);
    return words_;
  }

 private:
  const bool long_form_;
  std::vector<uint32_t> words_ = {0};
  // An index rather than a pointer, since words_ may move when it grows.
  size_t run_word_ = 0;
  uint32_t next_position_ = UINT32_MAX;  // behind the last run; there is none yet
  uint32_t value_ = 0;
  uint32_t run_ = 0;
};

ByteStore* compress_store(ByteStore* four_bit, int32_t length, uint32_t** ambiguities,
                          bool long_form) {
  if (!four_bit || length < 0) return nullptr;
  // One byte for each full four and one for the rest with its count, so 9 residues take 3 bytes
  // and 8 take 3 as well.
  ByteStore* compressed = Qel_BSNew(length / 4 + 1);
  // BSCompressRead goes on from the store's current position, which may be anywhere when the store
  // comes in.
  Qel_BSSeek(four_bit, 0, kSeekStart);
  if (!GenericCompressDNAEx(four_bit, compressed, uint32_t(length), BSCompressRead, BSCompressWrite,
                            ambiguities, long_form)) {
    return Qel_BSFree(compressed);
  }
  // Freed only after success; on failure the caller still owns the input.
  Qel_BSFree(four_bit);
  return compressed;
}

}  // namespace

bool GenericCompressDNAEx(void* in, void* out, uint32_t length, CompressRead read,
                          CompressWrite write, uint32_t** ambiguities, bool long_form) {
  if (ambiguities) *ambiguities = nullptr;
  if (!in) return false;
  // Both conditions count: a short sequence gets the short form even when the long one is allowed.
  AmbiguityList list(long_form && length > kLongFormLength);
  uint8_t input[1024], output[1024];
  int32_t filled = 0;
  auto put = [&](uint8_t byte) {
    output[filled++] = byte;
    if (filled < int32_t(sizeof output)) return true;
    // Reset before the write, so that the final flush sees only bytes that have not been handed
    // over.
    filled = 0;
    return write(out, output, sizeof output) == int32_t(sizeof output);
  };

  uint32_t position = 0;
  uint8_t packed = 0;
  while (position < length) {
    const int32_t delivered = read(in, input, sizeof input);
    if (delivered < 0) return false;
    // An early end is no failure. The result then covers the residues that came, because the last
    // byte is made from position and not from length.
    if (delivered == 0) break;
    // Input bytes hold two residues, so for an odd length the reader delivers one too many, which
    // is cut off here.
    const uint32_t end = position + std::min(uint32_t(delivered), length - position);
    // Restarts with each delivery, whose first residue is in the high half of its first byte,
    // while position runs on through the whole sequence.
    for (uint32_t i = 0; position < end; ++position, ++i) {
      const uint8_t four_bit = i % 2 ? input[i / 2] & 15 : input[i / 2] >> 4;
      uint8_t two_bit;
      if (!Convert4NaRandom(four_bit, &two_bit) && !list.add(position, four_bit)) return false;
      // The first residue of a byte goes highest. Codes 0, 1 and 2 left at the end give 0x18; the
      // lowest two bits are still free and take the count 3, which makes 0x1B.
      packed |= uint8_t(two_bit << (6 - position % 4 * 2));
      if (position % 4 == 3) {
        if (!put(packed)) return false;
        packed = 0;
      }
    }
  }
  // The last byte counts the residues that were really there.
  if (!put(uint8_t(packed | (position & 3)))) return false;
  // Nothing is left here when the last byte has just filled the buffer, as put has written it.
  if (filled > 0 && write(out, output, filled) != filled) return false;
  if (const auto words = list.finish(); ambiguities && !words.empty()) {
    *ambiguities = static_cast<uint32_t*>(Qel_MemDup(words.data(), words.size_bytes()));
  }
  return true;
}

// On failure *compressed has its full size but is only partly filled, and *ambiguities keeps its
// old contents.
bool compress_nucleotides(std::span<const uint8_t> residues, bool long_form,
                          std::vector<uint8_t>* compressed, std::vector<uint32_t>* ambiguities) {
  AmbiguityList list(long_form && residues.size() > kLongFormLength);
  compressed->resize(residues.size() / 4 + 1);
  uint8_t* out = compressed->data();
  const uint8_t* const begin = residues.data();
  const uint8_t *at = begin, *const end = begin + residues.size();
  // Up to four residues with whatever they are.
  const auto pack = [&](int count, uint8_t* packed) {
    *packed = 0;
    for (int i = 0; i < count; ++i, ++at) {
      uint8_t two_bit;
      if (!Convert4NaRandom(*at, &two_bit) && !list.add(uint32_t(at - begin), *at)) return false;
      *packed |= uint8_t(two_bit << (6 - 2 * i));
    }
    return true;
  };
  // Eight at a time, so that one test can clear two output bytes. For 15 residues the loop takes
  // 8, the next step 4 and the last one 3, which fills the 15 / 4 + 1 = 4 bytes.
  while (end - at >= 8) {
    if (are_exact_nucleotides(at)) {
      *out++ = pack_four_nucleotides(at);
      *out++ = pack_four_nucleotides(at + 4);
      at += 8;
    } else if (!pack(4, out++) || !pack(4, out++)) {
      return false;
    }
  }
  if (end - at >= 4 && !pack(4, out++)) return false;
  const int left = int(end - at);
  // Runs for 0 residues too, since it then writes the zero byte that ends a sequence of full
  // fours.
  if (!pack(left, out)) return false;
  *out |= uint8_t(left);
  const auto words = list.finish();
  ambiguities->assign(words.begin(), words.end());
  return true;
}

bool GenericCompressDNA(void* in, void* out, uint32_t length, CompressRead read,
                        CompressWrite write, uint32_t** ambiguities) {
  return GenericCompressDNAEx(in, out, length, read, write, ambiguities, false);
}

int32_t BSCompressRead(void* store, uint8_t* buffer, int32_t bytes) {
  // The packer counts residues, and each byte read holds two.
  return 2 * Qel_BSRead(static_cast<ByteStore*>(store), buffer, bytes);
}

int32_t BSCompressWrite(void* store, const uint8_t* buffer, int32_t bytes) {
  return Qel_BSWrite(static_cast<ByteStore*>(store), buffer, bytes);
}

ByteStore* BSCompressDNA(ByteStore* four_bit, int32_t length, uint32_t** ambiguities) {
  return compress_store(four_bit, length, ambiguities, false);
}

ByteStore* BSCompressDNANew(ByteStore* four_bit, int32_t length, uint32_t** ambiguities) {
  return compress_store(four_bit, length, ambiguities, true);
}

bool RebuildDNA_4na(uint8_t* four_bit, size_t size, const uint32_t* ambiguities) {
  if (!four_bit || size == 0) return false;
  if (!ambiguities) return true;
  visit_ambiguities(ambiguities, [=](uint8_t value, size_t position, uint32_t count) {
    // The buffer has room for two residues a byte; a run that reaches beyond it is cut, and one
    // that starts behind it writes nothing.
    const size_t end = std::min(position + count, size * 2);
    for (; position < end; ++position) {
      uint8_t& byte = four_bit[position / 2];
      // Even positions are the high half: position 5 changes the low half of byte 2 and leaves its
      // neighbour alone.
      byte = position % 2 ? uint8_t((byte & 0xF0) | value) : uint8_t((byte & 0x0F) | value << 4);
    }
  });
  return true;
}

ByteStore* BSRebuildDNA_4na(ByteStore* four_bit, const uint32_t* ambiguities) {
  if (!four_bit) return nullptr;
  RebuildDNA_4na(four_bit->content.data(), four_bit->content.size(), ambiguities);
  return four_bit;
}

ByteStore* BSRebuildDNA(ByteStore* letters, int32_t length, const uint32_t* ambiguities) {
  if (!letters || length < 1) return nullptr;
  if (!ambiguities) return letters;
  const SeqMapTable* map = SeqMapTableFind(SEQCODE_IUPACNA, SEQCODE_ZORV4NA);
  const size_t size = std::min(letters->content.size(), size_t(length));
  visit_ambiguities(ambiguities, [&](uint8_t value, size_t position, uint32_t count) {
    // Without this, size - position would wrap around to a huge count for a run behind the end.
    if (position >= size) return;
    std::fill_n(&letters->content[position], std::min(size_t(count), size - position),
                SeqMapTableConvert(map, value));
  });
  return letters;
}

}  // namespace quorl
