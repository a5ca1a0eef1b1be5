// Scores of files that may be damaged.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "search_core/stats/score_table.h"

namespace quorl {

// Whether all lie between kScoreMin and kScoreMax, so that sums of them stay numbers of 32 bits.
inline bool are_valid_scores(std::span<const int32_t> scores) {
  const auto distance = [](int32_t score) { return static_cast<uint32_t>(score) - kScoreMin; };
  // All distances in one: the range is as wide as a power of two. Several sums let the compiler use
  // vectors.
  std::array<uint32_t, 8> distances = {};
  size_t i = 0;
  for (; i + distances.size() <= scores.size(); i += distances.size()) {
    for (size_t k = 0; k < distances.size(); ++k) distances[k] |= distance(scores[i + k]);
  }
  uint32_t all = 0;
  for (const uint32_t some : distances) all |= some;
  for (; i < scores.size(); ++i) all |= distance(scores[i]);
  return all <= uint32_t{kScoreMax} - kScoreMin;
}

}  // namespace quorl
