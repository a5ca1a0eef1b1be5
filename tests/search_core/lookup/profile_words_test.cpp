// The word stage against a small profile database, and what happens when the database is damaged.
#include <gtest/gtest.h>

#include "search_core/lookup/profile_words.h"
#include "tests/search_core/profile_database.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

class ProfileWords : public ::testing::Test {
 protected:
  ProfileWords() : search_(true, {Letters{1}}), random_(true, 8) {
    for (const int32_t length : {700, 90, 1500, 300}) profiles_.push_back(random_.sequence(length));
  }
  WordSearch search_;  // for its matrix
  RandomLetters random_;
  std::vector<Letters> profiles_;
};

TEST_F(ProfileWords, QueryFindsTheProfileItResembles) {
  const ProfileDatabase database(profiles_, search_.matrix(), {.letters = 26});
  LookupTableOptions options = {};
  options.table_kind = eProfileDbTable;
  Letters query = random_.relative(profiles_[2], 800, 120, 5);
  query.push_back(27);  // a letter that the database does not know
  QuorlSequenceBlk subject = {};
  subject.sequence = query.data();
  subject.length = static_cast<int32_t>(query.size());

  LookupTableWrap* wrap;
  ASSERT_EQ(LookupTableWrapInit(&subject, &options, nullptr, nullptr, nullptr, &wrap,
                                &database.info, nullptr),
            0);
  EXPECT_EQ(query.back(), kResidueX);
  const auto& table = *lookup_table<RPSLookupTable>(wrap);
  EXPECT_EQ(table.num_profiles, 4);
  const int32_t total = table.profile_starts.back();
  EXPECT_EQ(total, 2594);
  EXPECT_EQ(table.bucket_array.size(), 2u);

  QuorlInitialWordOptions word = {22.0, 40, 0, 7.0, kQdomain};
  QuorlUngappedCutoffs cutoffs = {16, 16, 41, 0};
  QuorlInitialWordParameters params = {};
  params.options = &word;
  params.context_cutoffs = &cutoffs;
  QuorlExtendWord* extend_word;
  QuorlExtendWordNew(total, &params, &extend_word);
  QuorlInitHitList* hits = QUORL_InitHitListNew();
  QuorlSequenceBlk profiles = {};
  profiles.length = total;
  QuorlUngappedStats stats = {};
  QuorlRPSWordFinder(&subject, &profiles, nullptr, wrap, table.profile_rows, &params, extend_word,
                     nullptr, 0, hits, &stats);
  ASSERT_FALSE(hits->hits.empty());
  const QuorlUngappedHit& best = *hits->hits[0].ungapped;
  EXPECT_EQ(best.query_start - best.subject_start, table.profile_starts[2] + 800);
  int32_t score = 0;
  for (int32_t i = 0; i < best.length; ++i) {
    score += table.profile_rows[best.query_start + i][query[best.subject_start + i]];
  }
  EXPECT_EQ(score, best.score);
  EXPECT_GT(stats.lookup_hits, 100);
  QUORL_InitHitListFree(hits);
  QuorlExtendWordFree(extend_word);
  LookupTableWrapFree(wrap);
}

TEST_F(ProfileWords, DamagedFilesAreRefused) {
  const auto is_refused = [&](auto damage) {
    ProfileDatabase database(profiles_, search_.matrix(), {.letters = 26});
    damage(database);
    RPSLookupTable* table = RPSLookupTableNew(&database.info);
    const bool refused = !table;
    RPSLookupTableDestruct(table);
    return refused;
  };
  EXPECT_FALSE(is_refused([](ProfileDatabase&) {}));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[0] = 7701; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[8] = -4; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file.back() = 2594; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file.back() = 1; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[d.kLookupHeader] = 1 << 30; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[0] = 0; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[1] = 1 << 30; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[6] += 1; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.info.lookup_file = {}; }));
  EXPECT_TRUE(
      is_refused([](ProfileDatabase& d) { d.info.profile_file = d.info.profile_file.first(4); }));
}

}  // namespace
}  // namespace quorl::testing
