// The two sequences of a greedy extension, from its start point on.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

#include "search_core/engine/residue_codes.h"

namespace quorl {

// The four bases of a packed byte, a byte each, as they lie in memory.
constexpr std::array<uint32_t, 256> kUnpacked = [] {
  std::array<uint32_t, 256> table{};
  for (size_t i = 0; i < table.size(); ++i) {
    table[i] = std::bit_cast<uint32_t>(
        std::array<uint8_t, 4>{static_cast<uint8_t>(i >> 6), static_cast<uint8_t>(i >> 4 & 3),
                               static_cast<uint8_t>(i >> 2 & 3), static_cast<uint8_t>(i & 3)});
  }
  return table;
}();

// Both sequences from the start point on, in the direction of the extension.
template <bool kReverse, bool kPacked>
struct SequencePair {
  const uint8_t* seq1;
  int32_t len1;
  const uint8_t* seq2;
  int32_t len2;
  int32_t remainder;  // base of the first packed byte that the second sequence starts with
  bool* fence_hit;

  // How many letters match exactly from these offsets on. Ambiguous ones never do.
  int32_t exact_run(int32_t offset1, int32_t offset2) const {
    const int32_t run = matches(offset1, offset2, std::min(len1 - offset1, len2 - offset2));
    if constexpr (!kPacked) {
      const int32_t j = offset2 + run;
      if (fence_hit && j < len2 && seq2[kReverse ? len2 - 1 - j : j] == kFenceCode) {
        *fence_hit = true;
      }
    }
    return run;
  }

  // Whether a path has come to the end of what is there of the second sequence.
  bool is_cut_off() const { return fence_hit && *fence_hit; }

  // What is left of both from these offsets on.
  SequencePair from(int32_t offset1, int32_t offset2) const {
    SequencePair rest = *this;
    rest.len1 -= offset1;
    rest.len2 -= offset2;
    if constexpr (!kReverse) {
      rest.seq1 += offset1;
      rest.seq2 += kPacked ? (remainder + offset2) / 4 : offset2;
      if constexpr (kPacked) rest.remainder = (remainder + offset2) % 4;
    }
    return rest;
  }

  // Eight letters from an offset on, the first one in the highest byte.
  uint64_t eight_of_first(int32_t i) const { return in_order(letters1(i)); }
  uint64_t eight_of_second(int32_t j) const { return in_order(letters2(j)); }

 private:
  static constexpr int32_t kAtOnce = 8;

  static uint64_t eight_bytes(const uint8_t* from) {
    uint64_t bytes;
    std::memcpy(&bytes, from, sizeof bytes);
    return bytes;
  }
  static uint64_t in_order(uint64_t letters) {
    return kReverse ? letters : __builtin_bswap64(letters);
  }

  int32_t matches(int32_t i, int32_t j, int32_t most) const {
    int32_t run = 0;
    for (; run + kAtOnce <= most; run += kAtOnce) {
      if (const uint64_t found = differences(i + run, j + run)) return run + first_letter(found);
    }
    const int32_t left = most - run;
    if (left <= 0) return run;
    // The last letters are compared together with those before them.
    if (const int32_t before = left - kAtOnce; i + run + before >= 0 && j + run + before >= 0) {
      const uint64_t found = differences(i + run + before, j + run + before);
      const uint64_t own = kReverse ? found << -8 * before : found >> -8 * before;
      return own ? run + first_letter(own) : most;
    }
    while (run < most && same_letter(i + run, j + run)) ++run;
    return run;
  }

  // Not 0 in the bytes of those letters from these offsets on that differ.
  uint64_t differences(int32_t i, int32_t j) const {
    constexpr uint64_t kAmbiguous = kPacked ? 0 : 0xFCFCFCFCFCFCFCFC;
    const uint64_t letters = letters1(i);
    return (letters ^ letters2(j)) | (letters & kAmbiguous);
  }
  uint64_t letters1(int32_t i) const {
    return eight_bytes(seq1 + (kReverse ? len1 - kAtOnce - i : i));
  }
  uint64_t letters2(int32_t j) const {
    const int32_t from = kReverse ? len2 - kAtOnce - j : j;
    if constexpr (kPacked) return unpacked(from + remainder);
    return eight_bytes(seq2 + from);
  }
  static int32_t first_letter(uint64_t differences) {
    return (kReverse ? std::countl_zero(differences) : std::countr_zero(differences)) / 8;
  }
  // Eight bases of the second sequence, a byte each.
  uint64_t unpacked(int32_t base) const {
    const uint8_t* bytes = seq2 + base / 4;
    const uint8_t last = seq2[(base + kAtOnce - 1) / 4];  // the second or the third byte
    const uint32_t bases = (bytes[0] << 16 | bytes[1] << 8 | last) >> (8 - 2 * (base % 4));
    return kUnpacked[bases >> 8 & 0xFF] | uint64_t{kUnpacked[bases & 0xFF]} << 32;
  }

  bool same_letter(int32_t i, int32_t j) const {
    const uint8_t letter = seq1[kReverse ? len1 - 1 - i : i];
    if constexpr (!kPacked) return letter < 4 && letter == seq2[kReverse ? len2 - 1 - j : j];
    const int32_t base = kReverse ? len2 - 1 - j : j + remainder;
    return letter == ((seq2[base / 4] >> (6 - 2 * (base % 4))) & 3);
  }
};

}  // namespace quorl
