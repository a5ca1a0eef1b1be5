/*
 * Checks that scale_profile() gives identical integers with every instruction form. It builds a
 * table of log ratios full of awkward values, takes the result of the plain form as the reference,
 * and compares the other forms cell by cell.
 */
#include "search_core/composition/profile_scaling.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "search_core/stats/alphabet.h"
#include "tests/search_core/each_form.h"

namespace quorl {
namespace {

// Among them scores that lie halfway between two numbers, or just beside that, and such as floats
// can't tell apart.
TEST(ProfileScaling, EveryFormRoundsAlike) {
  constexpr size_t kRows = 3000;
  constexpr double kLambda = 0.0099;
  std::mt19937 random(5);
  std::uniform_real_distribution<double> score(-900, 600), share(0, 1);
  ScoreTable<double> log_ratios(kRows, kAminoAcidCodes);
  SQuorlScoreMatrix start(kRows, kAminoAcidCodes);
  for (size_t i = 0; i < kRows; ++i) {
    for (int j = 0; j < kAminoAcidCodes; ++j) {
      // Every hundredth row is a hundred times larger, where floats are too coarse to settle the
      // rounding.
      double exact = i % 100 == 0 ? 100 * score(random) : score(random);
      // By column the value lies just below, exactly on or just above a half.
      if (i % 3 == 0) exact = std::floor(exact) + 0.5 + (j % 3 - 1) * 1e-12;
      log_ratios[i][j] = exact * kLambda;
    }
    log_ratios[i][0] = log_ratios[i][kResidueStop] = -std::numeric_limits<double>::infinity();
    // A true amino acid may have a ratio of zero too, not just the columns that always do.
    if (i % 5 == 0) log_ratios[i][kOrderedResidues[i % 20]] = log_ratios[i][0];
    // The stop column is copied from the start matrix, so row 7 must still hold 7 afterwards.
    start[i][kResidueStop] = static_cast<int32_t>(i);
  }
  LetterProbabilities subject{};
  double sum = 0;
  for (uint8_t j : trueCharPositions) sum += subject[j] = share(random);
  for (double& p : subject) p /= sum;

  const ScoreTable<float> close = close_ratios(log_ratios);
  SQuorlScoreMatrix expected(kRows, kAminoAcidCodes);
  // Must be set before the reference is computed.
  usable_instructions = Instructions::kPlain;
  scale_profile({log_ratios, close, start}, kLambda, subject, &expected);
  EXPECT_EQ(expected[7][0], kScoreMin);
  EXPECT_EQ(expected[7][kResidueStop], 7);
  testing::with_each_form([&] {
    SQuorlScoreMatrix scaled(kRows, kAminoAcidCodes);
    scale_profile({log_ratios, close, start}, kLambda, subject, &scaled);
    for (size_t i = 0; i < kRows; ++i) {
      for (int j = 0; j < kAminoAcidCodes; ++j) ASSERT_EQ(scaled[i][j], expected[i][j]) << i << j;
    }
  });
}

}  // namespace
}  // namespace quorl
