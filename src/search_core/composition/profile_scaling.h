// Profiles at the lambda that holds for one subject. Every candidate of a search needs its own.
#pragma once

#include "search_core/composition/profile_scores.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// The start of a position-specific adjustment.
struct ProfileStart {
  const ScoreTable<double>& log_ratios;  // as in Quorl_MatrixInfo
  const ScoreTable<float>& close_ratios;
  const SQuorlScoreMatrix& matrix;  // whose scores for stop codons remain
};

// The same ratios as near as floats come; they are all that most rows need.
ScoreTable<float> close_ratios(const ScoreTable<double>& log_ratios);

void scale_profile(const ProfileStart& start, double lambda, const LetterProbabilities& subject,
                   SQuorlScoreMatrix* matrix);

// What X, U and O score at most: an unknown letter is never a good one.
inline constexpr double kMaximumXscore = -1.0;

}  // namespace quorl
