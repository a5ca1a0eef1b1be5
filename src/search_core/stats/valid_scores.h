// Scores of files that may be damaged.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/stats/score_table.h"

namespace quorl {

// Whether all lie between kScoreMin and kScoreMax, so that sums of them stay numbers of 32 bits.
inline bool are_valid_scores(std::span<const int32_t> scores) {
  uint32_t distances = 0;  // from the least one, all in one
  for (const int32_t score : scores) distances |= static_cast<uint32_t>(score) - kScoreMin;
  return distances <= uint32_t{kScoreMax} - kScoreMin;
}

}  // namespace quorl
