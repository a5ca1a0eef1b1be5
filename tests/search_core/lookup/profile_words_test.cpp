// Searches against a small profile database that is built here, and what happens when it is
// damaged.
#include <gtest/gtest.h>

#include <map>

#include "search_core/lookup/profile_words.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

constexpr int32_t kColumns = 26;
constexpr int32_t kLookupHeader = 9;

// Profiles that are sequences, with the words that score at least the threshold.
struct ProfileDatabase {
  std::vector<int32_t> lookup_file;
  std::vector<int32_t> profile_file;
  QuorlProfileDbInfo info = {};

  ProfileDatabase(const std::vector<Letters>& profiles, const SQuorlScoreMatrix& matrix) {
    Letters letters;
    profile_file = {7702, static_cast<int32_t>(profiles.size()), 0};
    for (const Letters& profile : profiles) {
      letters.insert(letters.end(), profile.begin(), profile.end());
      letters.push_back(0);
      profile_file.push_back(static_cast<int32_t>(letters.size()));
    }
    for (const uint8_t letter : letters) {
      profile_file.insert(profile_file.end(), matrix[letter], matrix[letter] + kColumns);
    }

    std::map<int32_t, std::vector<int32_t>> hits;
    for (int32_t word = 0; word < RPSLookupTable::backbone_size; ++word) {
      const int32_t a = word >> 10, b = word >> 5 & 31, c = word & 31;
      if (std::max({a, b, c}) >= kColumns) continue;
      for (size_t i = 0; i + 2 < letters.size(); ++i) {
        if (matrix[letters[i]][a] + matrix[letters[i + 1]][b] + matrix[letters[i + 2]][c] >= 11) {
          hits[word].push_back(static_cast<int32_t>(i) + 2);
        }
      }
    }
    std::vector<int32_t> overflow;
    lookup_file.assign(kLookupHeader + (RPSLookupTable::backbone_size + 1) * 4, 0);
    for (const auto& [word, offsets] : hits) {
      int32_t* const cell = &lookup_file[kLookupHeader + word * 4];
      cell[0] = static_cast<int32_t>(offsets.size());
      if (offsets.size() <= 3) {
        std::copy(offsets.begin(), offsets.end(), cell + 1);
      } else {
        cell[1] = offsets[0];
        cell[2] = static_cast<int32_t>(overflow.size() * sizeof(int32_t)) + 3;  // rounded down
        overflow.insert(overflow.end(), offsets.begin() + 1, offsets.end());
      }
    }
    lookup_file[0] = 7702;
    lookup_file[4] = static_cast<int32_t>(overflow.size());
    lookup_file[8] = kLookupHeader * sizeof(int32_t);
    lookup_file.insert(lookup_file.end(), overflow.begin(), overflow.end());
    info.lookup_file = lookup_file;
    info.profile_file = profile_file;
  }
};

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
  const ProfileDatabase database(profiles_, search_.matrix());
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
    ProfileDatabase database(profiles_, search_.matrix());
    damage(database);
    RPSLookupTable* table = RPSLookupTableNew(&database.info);
    const bool refused = !table;
    RPSLookupTableDestruct(table);
    return refused;
  };
  EXPECT_FALSE(is_refused([](ProfileDatabase&) {}));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[0] = 7701; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[4] += 1; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[8] = -4; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file.back() = 2594; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file.back() = 1; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[kLookupHeader] = 1 << 30; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[0] = 0; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[1] = 1 << 30; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[6] += 1; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.info.lookup_file = {}; }));
  EXPECT_TRUE(
      is_refused([](ProfileDatabase& d) { d.info.profile_file = d.info.profile_file.first(4); }));
}

}  // namespace
}  // namespace quorl::testing
