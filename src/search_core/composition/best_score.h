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
  // profiles of similar lengths. Their rows have the same stride. False when one of their scores
  // does not lie between kScoreMin and kScoreMax.
  bool best_scores(std::span<const Profile> profiles, int32_t* scores);
  static constexpr int32_t kHigh = 1 << 14;
  static constexpr size_t kAtOnce = 32;

 private:
  template <class Lanes>
  bool score(std::span<const Profile> profiles, int32_t* scores);
  bool score_avx2(std::span<const Profile> profiles, int32_t* scores);
  bool score_avx512(std::span<const Profile> profiles, int32_t* scores);

  std::vector<uint8_t> sequence_;
  int32_t gap_open_, gap_extend_;
  struct alignas(64) CacheLine {
    int16_t numbers[32];
  };
  std::vector<CacheLine> columns_;
  LocalScoreWorkspace workspace_;
};

}  // namespace quorl
