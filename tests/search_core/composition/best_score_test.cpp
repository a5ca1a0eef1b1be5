/*
 * Checks that ProfileScorer, which scores many profiles against one sequence in one call, gives
 * the same scores as the Smith-Waterman scorer run on one profile at a time. Random sequences and
 * profiles are made first, then the expected scores, and then every instruction form has to
 * reproduce them and refuse scores that are out of range.
 */
#include "search_core/composition/best_score.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <utility>
#include <vector>

#include "tests/search_core/each_form.h"

namespace quorl {
namespace {

struct Case {
  const char* name;
  int scale;
  int32_t gap_open, gap_extend;
  friend void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }
};

class BestScore : public ::testing::TestWithParam<Case> {};

// Profiles with a good match for a part of the sequence, now and then with letters left out.
TEST_P(BestScore, IsThatOfTheExactScorer) {
  const Case& c = GetParam();
  std::mt19937 engine(5);
  // The cast makes the result signed. Without it below(6) - 6 would wrap around instead of giving
  // -6 to -1.
  const auto below = [&](int limit) { return static_cast<int32_t>(engine() % limit); };
  LocalScoreWorkspace workspace;
  const Quorl_ForbiddenRanges nothing;
  int64_t total = 0;
  for (int round = 0; round < 6; ++round) {
    std::vector<uint8_t> sequence(static_cast<size_t>(1 + below(round < 2 ? 70 : 400)));
    for (uint8_t& letter : sequence) letter = static_cast<uint8_t>(1 + below(22));
    std::vector<SQuorlScoreMatrix> matrices;
    std::vector<ProfileScorer::Profile> profiles;
    std::vector<int32_t> expected;
    for (int profile = below(80); profile >= 0; --profile) {
      const auto length = 1 + below(200);
      SQuorlScoreMatrix& rows = matrices.emplace_back(static_cast<size_t>(length), 26);
      int32_t place = below(static_cast<int>(sequence.size()));
      for (int32_t i = 0; i < length; ++i) {
        for (int32_t letter = 0; letter < 26; ++letter) rows[i][letter] = c.scale * (below(6) - 6);
        // The lowest score that is still accepted; -32769 is refused below. The match may
        // overwrite it.
        rows[i][below(26)] = -32768;
        if (below(12) == 0) place += below(5);
        rows[i][sequence[static_cast<size_t>(place++) % sequence.size()]] =
            c.scale * (3 + below(6));
      }
      profiles.push_back({rows, length});
      const LocalAlignmentProblem problem = {
          nullptr, length, sequence.data(), static_cast<int32_t>(sequence.size()),
          rows,    true,   c.gap_open,      c.gap_extend};
      const int32_t score = Quorl_SmithWatermanScoreOnly(problem, nothing, &workspace).score;
      // ProfileScorer reports nothing above kHigh, so the exact score is capped likewise.
      expected.push_back(std::min(score, ProfileScorer::kHigh));
      total += score;
    }
    testing::with_each_form([&] {
      ProfileScorer scorer(sequence, c.gap_open, c.gap_extend);
      std::vector<int32_t> scores(profiles.size());
      EXPECT_TRUE(scorer.best_scores(profiles, scores.data()));
      EXPECT_EQ(scores, expected) << round;
      // The very last cell, so a check that stops early would miss it. It must be restored, as the
      // next form uses the same profiles.
      int32_t& cell = matrices.back()[matrices.back().row_count() - 1][25];
      for (const int32_t wrong : {-32769, 32768, INT32_MIN}) {
        const int32_t sound = std::exchange(cell, wrong);
        EXPECT_FALSE(scorer.best_scores(profiles, scores.data())) << wrong;
        cell = sound;
      }
    });
  }
  // Guards against a test that compares little but zeros.
  EXPECT_GT(total, 80 * 20 * c.scale);
}

// With a scale of 1000 a match scores up to 8000, so five of them exceed 32767. In the last case
// the gap costs alone do.
INSTANTIATE_TEST_SUITE_P(Scores, BestScore,
                         ::testing::Values(Case{"Plain", 1, 11, 1}, Case{"Scaled", 30, 330, 30},
                                           Case{"CheapGaps", 30, 0, 10},
                                           Case{"MoreThanSixteenBits", 1000, 11000, 1000},
                                           Case{"DearGaps", 100, 40000, 40000}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace quorl
