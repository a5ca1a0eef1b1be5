/*
 * Checks that the lambdas of a batch of profiles equal, to the last bit, those of the same
 * profiles taken one at a time and those of a plain reference calculation. The reference turns a
 * profile and a query into a score distribution and hands it to Quorl_KarlinLambdaNR.
 * Floating-point sums depend on their order, so the reference has to add the same terms in the
 * same order as the tested functions, and a change of order there must be repeated here.
 */
#include "search_core/stats/profile_lambda.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "search_core/engine/residue_codes.h"
#include "search_core/stats/karlin.h"
#include "tests/search_core/each_form.h"

namespace quorl {
namespace {

// The same from the definition, with sums in the same order.
double expected_lambda(const ProfileAndQuery& pair, double initial_lambda) {
  std::map<uint8_t, int> counts;
  int known = 0;
  for (const uint8_t letter : pair.query) {
    if (letter == kResidueX) continue;
    ++counts[letter];
    ++known;
  }
  std::map<int32_t, double> scores = {{0, 0.0}};
  int32_t lowest = 0, highest = 0;
  for (int32_t i = 0; i < pair.profile_length; ++i) {
    for (const auto& [letter, count] : counts) {
      if (pair.profile[static_cast<size_t>(i)][letter] == kScoreMin) continue;
      // The two divisions are kept apart because rounding depends on them. A letter seen twice
      // among 20 known ones adds 2 / 20 / 10 = 0.01 for each row of a ten-row profile.
      scores[pair.profile[static_cast<size_t>(i)][letter]] +=
          double(count) / known / pair.profile_length;
    }
    // The range covers 26 letters, also those absent from the query, so its ends may have
    // probability zero.
    for (int letter = 0; letter < 26; ++letter) {
      if (letter == kResidueX || pair.profile[static_cast<size_t>(i)][letter] == kScoreMin)
        continue;
      lowest = std::min(lowest, pair.profile[static_cast<size_t>(i)][letter]);
      highest = std::max(highest, pair.profile[static_cast<size_t>(i)][letter]);
    }
  }
  std::vector<double> probabilities;
  double average = 0;
  for (int32_t s = lowest; s <= highest; ++s) {
    probabilities.push_back(scores.contains(s) ? scores[s] : 0);
    average += s * probabilities.back();
  }
  return Quorl_KarlinLambdaNR({probabilities.data(), lowest, highest, average}, initial_lambda);
}

TEST(ProfileLambda, IsTheSameForManyProfilesAtOnce) {
  std::mt19937 engine(7);
  // Uses the raw numbers of the generator, which the standard fixes, and not a distribution, whose
  // results may differ between libraries.
  const auto below = [&](int limit) { return static_cast<int32_t>(engine() % limit); };
  std::vector<std::vector<uint8_t>> queries(19);
  std::vector<SQuorlScoreMatrix> profiles;
  std::vector<ProfileAndQuery> pairs;
  for (size_t k = 0; k < queries.size(); ++k) {
    for (int i = 20 + below(200); i > 0; --i) {
      queries[k].push_back(static_cast<uint8_t>(1 + below(22)));
      // Most have amino acids alone.
      if (k % 3 != 0 && queries[k].back() == 2) queries[k].back() = 1;
    }
    const int32_t length = 1 + below(150);
    const int32_t step = k % 5 == 3 ? 10 : 1;       // some have a common divisor
    // Lambda needs a negative average. A limit of 60 gives about 29.5 / 8 - 19.5 * 7 / 8 = -13, a
    // limit of 900 about 449.5 / 8 - 17 = 39.
    const int32_t highest = k % 7 == 5 ? 900 : 60;  // some have no lambda
    SQuorlScoreMatrix& rows = profiles.emplace_back(static_cast<size_t>(length), 26);
    for (int32_t i = 0; i < length; ++i) {
      for (int letter = 0; letter < 26; ++letter) {
        rows[i][letter] = step * (below(8) == 0 ? below(highest) : -below(40));
      }
    }
    if (k % 4 == 1) rows[length / 2][1 + below(20)] = kScoreMin;
    pairs.push_back({rows, length, queries[k]});
  }
  testing::with_each_form([&] {
    std::vector<double> lambdas(pairs.size());
    find_profile_lambdas(pairs, 0.003, lambdas.data());
    int found = 0;
    for (size_t k = 0; k < pairs.size(); ++k) {
      EXPECT_EQ(lambdas[k], expected_lambda(pairs[k], 0.003)) << k;
      EXPECT_EQ(find_profile_lambda(pairs[k], 0.003), lambdas[k]) << k;
      found += lambdas[k] > 0;
    }
    EXPECT_GT(found, 10);
    EXPECT_LT(found, 19);
  });
}

}  // namespace
}  // namespace quorl
