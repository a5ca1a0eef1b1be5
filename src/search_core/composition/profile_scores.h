// How likely each score of a profile is for a subject of some composition.
//
// Every candidate of a search asks for that, so the places of each score are listed once. Equal
// scores add up in the order of the profile's rows, as if these were walked each time.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "search_core/engine/residue_codes.h"
#include "search_core/stats/karlin.h"
#include "search_core/stats/score_table.h"

namespace quorl {

using LetterProbabilities = std::array<double, kAminoAcidCodes>;

// The lowest and the highest score between amino acids, and 0.
struct ScoreRange {
  int32_t lowest = 0, highest = 0;
};
ScoreRange range_of_scores(const SQuorlScoreMatrix& matrix);

class ProfileScores {
 public:
  ProfileScores() = default;
  explicit ProfileScores(const SQuorlScoreMatrix& profile);

  // All rows are equally likely. The probabilities go into `storage`.
  ScoreDistribution distribution(const LetterProbabilities& subject,
                                 std::vector<double>* storage) const;

 private:
  static constexpr int kTogether = 8;  // so that no sum waits for itself

  // Scores that occur about equally often.
  struct Group {
    std::array<int32_t, kTogether> scores;
    size_t steps;  // letters of each in letters_, with gaps behind the last one
  };

  // Adds up the shares of each score's letters.
  void add_up(const LetterProbabilities& shares, double* probabilities) const;
  void add_up_avx512(const LetterProbabilities& shares, double* probabilities) const;

  ScoreRange range_;
  size_t row_count_ = 0;
  std::vector<Group> groups_;
  std::vector<uint8_t> letters_;  // one of each score in turn, group after group
};

}  // namespace quorl
