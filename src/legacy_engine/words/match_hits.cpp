/*
 * Works out ahead of time, for each pattern of mismatches in the five nearest bases, whether a hit
 * has enough matches beside it.
 */
#include "legacy_engine/words/match_hits.h"

#include <bit>

namespace quorl {

MatchRules::MatchRules(const FlankScores& flank_scores, int32_t needed_score, int32_t around,
                       int32_t last_word, const uint8_t* query_hits)
    : scores(flank_scores), needed(needed_score), last(last_word), begins_hit(query_hits) {
  for (uint32_t mismatches = 0; mismatches < 32; ++mismatches) {
    // The added bit stops the count at three. Mismatches of 0b00001 give three before and one
    // behind.
    const int32_t before = std::countr_zero(mismatches >> 2 | 1 << 3);
    const int32_t behind = std::countl_zero(static_cast<uint8_t>(mismatches << 6 | 1 << 5));
    const uint64_t bit = uint64_t{1} << mismatches;
    if (before + 2 + behind >= around) sufficient |= bit;
    // With two matching bases behind it the hit begins a word.
    if (behind < 2 && 2 + std::min(before, 1) + behind >= around) sufficient |= bit << 32;
  }
  // An earlier hit begins four bases before this one, whose first four bases then count behind it.
  // For an `around` of 6 it needs six matching bases before this hit, four of them before a word
  // that begins two bases earlier.
  const int32_t before = std::max(around, kBasesPerByte);
  earlier = {((1u << before) - 1) << kFlank, ((1u << (before - 2)) - 1) << kFlank};
}

}  // namespace quorl
