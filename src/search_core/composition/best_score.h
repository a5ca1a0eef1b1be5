// The score of the best local alignment (Smith and Waterman) of a sequence with a profile, and
// nothing else, for scans over many profiles.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "search_core/composition/local_score.h"

namespace quorl {

class ProfileScorer {
 public:
  // Costs as in LocalAlignmentProblem.
  ProfileScorer(std::span<const uint8_t> sequence, int32_t gap_open, int32_t gap_extend);

  int32_t best_score(const ScoreRows& rows, int32_t profile_length);

 private:
  // Many letters side by side, in 16 bits. `kTooHigh` for scores that don't fit.
  static constexpr int32_t kTooHigh = INT16_MAX;
  int32_t best_short_score(const ScoreRows& rows, int32_t profile_length);

  std::vector<uint8_t> sequence_;
  int32_t gap_open_, gap_extend_;
  LocalScoreWorkspace workspace_;
  struct alignas(64) Lanes {
    int16_t values[32];
  };
  std::vector<Lanes> letters_, scores_, next_scores_, gaps_;
};

}  // namespace quorl
