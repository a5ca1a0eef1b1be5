// The bases beside the words that a large nucleotide table lists. By them most hits of chance are
// left out without a look at the query, which would miss the cache for nearly each.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/lookup/packed_bases.h"

namespace quorl {

class PackedQuery;  // lookup/nucleotide_words.h

struct ListedFlanks {
  static constexpr int32_t kFlank = 8;  // bases on each side

  // Of words that begin at the offsets.
  ListedFlanks(const PackedQuery& query, const UnclearedVector<int32_t>& offsets,
               int32_t word_length);

  // From the higher bits of the bases before a word, of those behind it, and the same of the lower
  // bits, a byte each with the first base highest. `bases` begin with the first one before the
  // word.
  static uint32_t pack(uint64_t bases, int32_t word_length) {
    const uint32_t high = lower_bits(bases >> 1), low = lower_bits(bases);
    const int32_t behind = kFlank + word_length;
    return high >> 24 << 24 | high << behind >> 24 << 16 | low >> 24 << 8 | low << behind >> 24;
  }

  bool is_unknown(size_t i) const { return unknown[i / 8] >> i % 8 & 1; }

  UnclearedVector<uint32_t> bases;  // packed, of each offset
  std::vector<uint8_t> unknown;     // a bit for each that has an ambiguity code there
};

// Which differences beside a word leave it a chance: a bit for each pattern of those before it and
// of those behind it, the first base highest. One such side is enough.
struct PossibleFlanks {
  using Patterns = std::array<uint8_t, (1 << ListedFlanks::kFlank) / 8>;
  Patterns before, behind;

  // Of packed flanks.
  bool operator()(uint32_t a, uint32_t b) const {
    const uint32_t planes = a ^ b, differences = planes | planes >> 16;
    const auto bit = [](const Patterns& patterns, uint32_t pattern) {
      return patterns[pattern / 8] >> pattern % 8 & 1;
    };
    return bit(before, differences >> 8 & 0xFF) | bit(behind, differences & 0xFF);
  }
};

}  // namespace quorl
