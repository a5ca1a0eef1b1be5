// Searches of queries against a profile database, from end to end.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"
#include "tests/search_core/memory_search.h"
#include "tests/search_core/profile_database.h"

namespace quorl {
namespace {

using testing::blosum62;
using testing::coding_dna;
using testing::exhaustive_score;
using testing::ProfileDatabase;

constexpr testing::GapCosts kGap = {11, 1};

// The score block is needed just long enough to fill in a matrix, which is copied out before the
// block is freed.
SQuorlScoreMatrix blosum62_matrix() {
  const testing::SearchOptions options(kQuorlp);
  QuorlScoreBlk* sbp = QuorlScoreBlkNew(11, 1);
  Quorl_ScoreBlkMatrixInit(kQuorlp, options.score, sbp, nullptr);
  SQuorlScoreMatrix matrix = sbp->matrix;
  QuorlScoreBlkFree(sbp);
  return matrix;
}

// By how much the scores of a profile are stretched so that they mean the same for this query: the
// ratio of the lambdas, each the root of the sum of p(s) exp(lambda s) = 1.
double fitted_to(const std::string& query, const std::string& profile) {
  // The mean of exp(lambda s) is also 1 at lambda = 0, so the bisection starts above that root.
  // About 31 halvings bring the interval from 1.95 to below 1e-9.
  double low = 0.05, high = 2;
  while (high - low > 1e-9) {
    const double lambda = (low + high) / 2;
    double sum = 0;
    for (const char a : profile) {
      for (const char b : query) sum += std::exp(lambda * blosum62(a, b));
    }
    // Comparing the plain sum with the number of letter pairs is the same as comparing the mean
    // with 1. Beyond the root the sum is too large, so lambda becomes the upper bound.
    const bool above = sum > static_cast<double>(profile.size() * query.size());
    (above ? high : low) = lambda;
  }
  // A root of 0.30, for example, gives 0.30 / 0.3176 = 0.945, and the scores shrink by that
  // factor.
  return low / 0.3176;
}

// Profiles that are made of sequences alone find what the sequences find.
class ProfileSearch : public ::testing::TestWithParam<ProfileDatabase::Form> {
 protected:
  ProfileSearch() {
    for (int i = 0; i < 30; ++i) sequences_.push_back(random_.protein(60 + random_.below(300)));
    std::vector<std::vector<uint8_t>> profiles;
    for (const std::string& sequence : sequences_) {
      profiles.push_back(testing::encode(sequence, AMINOACID_TO_ZORVSTDAA));
    }
    // Profile i is made from sequence i, so an oid in the results is also an index into
    // sequences_.
    database_.emplace(profiles, blosum62_matrix(), GetParam());
  }

  testing::SearchOutcome search(QuorlProgramNumber program,
                                const std::vector<std::string>& queries) {
    testing::MemoryDatabase sequences(sequences_, true);
    testing::SearchOptions options(program);
    options.profiles = &database_->info;
    // The tests compare the lists found with the exact set of relatives, so chance hits must stay
    // out.
    options.hit->expect_value = 1e-5;
    return testing::search(queries, sequences, options);
  }

  testing::RandomSequences random_;
  std::vector<std::string> sequences_;
  std::optional<ProfileDatabase> database_;
};

TEST_P(ProfileSearch, ProteinsFindTheProfilesOfTheirRelatives) {
  // The first query has one relative between random ends, the second has none, and the third joins
  // two relatives, which must both be found.
  const std::vector<std::string> queries = {
      random_.protein(50) + random_.mutate(sequences_[7], 30, 10) + random_.protein(20),
      random_.protein(300), random_.mutate(sequences_[29], 40) + random_.mutate(sequences_[0], 40)};
  const std::vector<std::vector<int32_t>> relatives = {{7}, {}, {0, 29}};
  const testing::SearchOutcome found = search(kQdomain, queries);
  ASSERT_EQ(found.status, 0) << found.message;
  for (int32_t query = 0; query < 3; ++query) {
    std::vector<int32_t> profiles;
    for (const Quorl_HSPList* list : found.lists(query)) {
      profiles.push_back(list->oid);
      const Quorl_HSP& hsp = *list->hsps[0];
      const std::string& profile = sequences_[static_cast<size_t>(list->oid)];
      const std::string& letters = queries[static_cast<size_t>(query)];
      // Scores are compared in the stretched units of the profile. With a factor of 0.945, a pair
      // worth 4 becomes 378 at scale 100, but rounds back to 4 at scale 1. Gap costs must grow by
      // the same scale, or gaps would become too cheap.
      const int scale = GetParam().scale;
      const double factor = scale * fitted_to(letters, profile);
      const auto pair = [factor](char a, char b) {
        return static_cast<int>(std::lround(factor * blosum62(a, b)));
      };
      EXPECT_NEAR(hsp.score, exhaustive_score(letters, profile, pair, {11 * scale, scale}) / scale,
                  scale > 1 ? 1 : 0)
          << query;
      // The end counts from the start of the query, so random letters in front make this bound
      // stricter.
      EXPECT_GT(hsp.identities, hsp.query.end / 3) << query;
      EXPECT_LE(hsp.subject.end, static_cast<int32_t>(profile.size()));
      const double k = 1.2 * ProfileDatabase::kKarlinK;
      EXPECT_NEAR(hsp.bit_score, (0.267 * hsp.score - std::log(k)) / std::log(2), 0.5);
    }
    // The lists need not come in the order of their oids.
    std::ranges::sort(profiles);
    EXPECT_EQ(profiles, relatives[static_cast<size_t>(query)]) << query;
  }
}

TEST_P(ProfileSearch, GenesFindTheProfilesOfTheirProteins) {
  const std::string relative = random_.mutate(sequences_[11], 25, 10);
  // The 100 bases in front put the first codon at offset 100, and 100 % 3 + 1 is frame 2. The
  // reversed gene has the same frame on its minus strand.
  const std::string gene = random_.dna(100) + coding_dna(relative) + random_.dna(77);
  // The first query is too short for any statistics.
  const testing::SearchOutcome found =
      search(kRpsTquorln, {"AC", gene, testing::reverse_complement(gene)});
  ASSERT_EQ(found.status, 0) << found.message;
  for (const int32_t query : {1, 2}) {
    ASSERT_EQ(found.lists(query).size(), 1u) << query;
    EXPECT_EQ(found.lists(query)[0]->oid, 11);
    const Quorl_HSP& hsp = *found.hsps(query)[0];
    EXPECT_EQ(hsp.score, exhaustive_score(relative, sequences_[11], blosum62, kGap)) << query;
    EXPECT_EQ(hsp.query.frame, query == 1 ? 2 : -2) << query;
    // Offsets count codons within the frame: (100 - 1) / 3 = 33. The alignment may begin a few
    // letters off.
    EXPECT_NEAR(hsp.query.offset, 33, 5) << query;
  }
}

INSTANTIATE_TEST_SUITE_P(Files, ProfileSearch,
                         ::testing::Values(ProfileDatabase::Form{.letters = 26, .scale = 1},
                                           ProfileDatabase::Form{.letters = 28, .scale = 100}));

}  // namespace
}  // namespace quorl
