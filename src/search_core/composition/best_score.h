// The scores of the best local alignments (Smith and Waterman) of a sequence with many profiles,
// and nothing else.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "search_core/composition/local_score.h"

namespace quorl {

class ProfileScorer {
 public:
  struct Profile {
    ScoreRows rows;
    int32_t length;
  };

  // Costs as in LocalAlignmentProblem.
  ProfileScorer(std::span<const uint8_t> sequence, int32_t gap_open, int32_t gap_extend);

  // Writes the score of each profile, or kHigh when it is higher. It is fastest for kAtOnce
  // profiles of similar lengths.
  void best_scores(std::span<const Profile> profiles, int32_t* scores);
  static constexpr int32_t kHigh = 1 << 14;
  static constexpr size_t kAtOnce = 32;

 private:
  template <class Lanes>
  void score(std::span<const Profile> profiles, int32_t* scores);
  void score_avx2(std::span<const Profile> profiles, int32_t* scores);
  void score_avx512(std::span<const Profile> profiles, int32_t* scores);

  std::vector<uint8_t> sequence_;
  int32_t gap_open_, gap_extend_;
  std::vector<int16_t> columns_;
  LocalScoreWorkspace workspace_;
};

}  // namespace quorl
