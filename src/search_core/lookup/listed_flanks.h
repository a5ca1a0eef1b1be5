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

  // The bases before the word at i in the upper half, those behind it in the other.
  static uint32_t pack(const PackedBases& sequence, int32_t i, int32_t word_length) {
    const uint64_t bases = i >= kFlank ? sequence.from(i - kFlank)
                                       : sequence.before(i - kFlank + PackedBases::kAtOnce);
    return static_cast<uint32_t>(bases >> 48 << 16 | bases << 2 * (kFlank + word_length) >> 48);
  }

  bool is_unknown(size_t i) const { return unknown[i / 8] >> i % 8 & 1; }

  UnclearedVector<uint32_t> bases;  // packed, of each offset
  std::vector<uint8_t> unknown;     // a bit for each that has an ambiguity code there
};

// Which differences beside a word leave it a chance: a bit for each pattern of those before it and
// of those behind it. One such side is enough.
struct PossibleFlanks {
  using Patterns = std::array<uint8_t, (1 << ListedFlanks::kFlank) / 8>;
  Patterns before, behind;

  // The patterns of two packed flanks, in the third byte and in the lowest one. The differences of
  // a side stand in every other bit; its first four bases fill the gaps between the others.
  static uint32_t patterns(uint32_t a, uint32_t b) {
    const uint32_t differences = ((a ^ b) | (a ^ b) >> 1) & 0x55555555;
    return differences | differences >> 7;
  }

  // Of packed flanks.
  bool operator()(uint32_t a, uint32_t b) const {
    const uint32_t both = patterns(a, b);
    const auto bit = [](const Patterns& patterns, uint32_t pattern) {
      return patterns[pattern / 8] >> pattern % 8 & 1;
    };
    return bit(before, both >> 16 & 0xFF) | bit(behind, both & 0xFF);
  }
};

}  // namespace quorl
