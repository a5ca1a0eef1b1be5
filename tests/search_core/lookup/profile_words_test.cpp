// The word stage against profile databases in memory, and what happens when one is damaged.
#include "search_core/lookup/profile_words.h"

#include <gtest/gtest.h>

#include "search_core/extend/hits/profile_hits.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/extend/hits/same_hits.h"
#include "tests/search_core/profile_database.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

constexpr int32_t kXdrop = 16, kCutoff = 41;  // in unscaled scores

// What the word finder finds in a database that is cut into about so many stretches. The scores
// become unscaled.
WordOutcome find_in_profiles(const ProfileDatabase& database, Letters query, int32_t stretch_count,
                             int32_t window) {
  // The parts are exchanged in this search: the table holds the words of the profiles, and the
  // letters of the query are what is scanned. So the query goes in as the subject.
  QuorlSequenceBlk subject = {};
  subject.sequence = query.data();
  subject.length = static_cast<int32_t>(query.size());
  LookupTableOptions options = {};
  options.table_kind = eProfileDbTable;
  LookupTableWrap* wrap = nullptr;
  EXPECT_EQ(LookupTableWrapInit(&subject, &options, nullptr, nullptr, nullptr, &wrap,
                                &database.info, nullptr),
            0);
  const auto& table = *lookup_table<RPSLookupTable>(wrap);
  const auto stretches = cut_profiles(table.profiles.starts, window, stretch_count);
  // If several stretches were asked for and only one came back, the comparison would say nothing
  // about cutting.
  EXPECT_GE(stretches.size(), stretch_count > 1 ? 2u : 1u);

  const QuorlInitialWordOptions word = {22.0, window, 0, 7.0, kQdomain};
  const auto scale = static_cast<int32_t>(database.info.scale_factor);
  // The scores of a scaled database are larger by its factor, so the limits must grow with them:
  // at a scale of 100 the drop becomes 1600 and the cutoff 4100. The division further down turns a
  // score of 4100 back into 41.
  QuorlUngappedCutoffs cutoffs = {kXdrop * scale, kXdrop * scale, kCutoff * scale, 0};
  QuorlInitialWordParameters params = {};
  params.options = &word;
  params.context_cutoffs = &cutoffs;
  QuorlExtendWord* extend_word;
  // One working area serves all stretches in turn, so it is made for the longest of them.
  QuorlExtendWordNew(longest_of(stretches), &params, &extend_word);
  const QuorlSequenceBlk* const searched = &subject;
  // The word hits of all stretches are gathered once, before the loop. The constructor takes a
  // span of queries, hence the address of a pointer to the only one.
  const ProfileWordHits word_hits(table, {&searched, 1}, stretches, window, 1);
  ProfileWords words(table, stretches, word_hits);
  // The wrapper points at `words` itself, so it needs no change between stretches: selecting a
  // stretch changes what the finder reads through it.
  const LookupTableWrap of_stretch = {eProfileDbTable, &words, nullptr};
  QuorlInitHitList* hits = QUORL_InitHitListNew();
  WordOutcome outcome = {};
  for (size_t i = 0; i < stretches.size(); ++i) {
    // The stretch must be selected before the finder runs, and the list emptied, or the hits of
    // the stretch before would be moved and added a second time.
    words.select(i);
    QuorlInitHitListReset(hits);
    QuorlRPSWordFinder(
        {.lookup_wrap = &of_stretch, .word_params = &params, .extend_word = extend_word}, &subject,
        hits, &outcome.stats);
    for (QuorlInitialHit& hit : hits->hits) {
      // The finder counts from the beginning of the stretch. Adding run_up gives places in the
      // whole database; the hit and its ungapped alignment each have their own start, so both must
      // be moved.
      hit.query_offset += stretches[i].run_up;
      hit.ungapped->query_start += stretches[i].run_up;
      hit.ungapped->score /= scale;
    }
    outcome.hits.insert(outcome.hits.end(), hits->hits.begin(), hits->hits.end());
  }
  // The hits of all stretches go back into one list so that they are sorted by score together,
  // which makes their order independent of the cuts.
  hits->hits = std::move(outcome.hits);
  Quorl_InitHitListSortByScore(hits);
  outcome.hits = std::move(hits->hits);
  QUORL_InitHitListFree(hits);
  QuorlExtendWordFree(extend_word);
  LookupTableWrapFree(wrap);
  return outcome;
}

Letters without_x(Letters letters) {
  std::erase(letters, kResidueX);
  return letters;
}

// One set of profiles, given by their lengths, with the numbers of stretches to cut it into and
// the window for the word finder. A window of 0 asks for single hits.
struct Case {
  const char* name;
  std::vector<int32_t> profile_lengths;
  std::vector<int32_t> stretch_counts;
  int32_t window;
  // GoogleTest finds this function by its argument type and prints the name of the case instead of
  // its raw bytes.
  friend void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }
};
const Case kCases[] = {
    {"SeveralProfiles", {700, 3, 90, 1500, 300, 50, 20, 31, 5, 8, 400}, {1, 3, 7}, 40},
    {"SingleHits", {300, 90, 500, 200}, {1, 4}, 0},
    {"LongProfile", {70000, 200}, {1}, 40},  // its offsets need more than 16 bits
};

class ProfileWordFinder : public ::testing::TestWithParam<Case> {};

// Profiles that have the rows of a score matrix are as good as their sequences.
TEST_P(ProfileWordFinder, FindsWhatASearchWithTheSequencesFinds) {
  const Case& c = GetParam();
  RandomLetters random(true, 8);
  std::vector<Letters> profiles;
  for (const int32_t length : c.profile_lengths) {
    profiles.push_back(without_x(random.sequence(length)));
  }
  // The same sequences are the queries of an ordinary search and, below, the profiles of a
  // database, so both ways must give the same hits with the same limits.
  WordSearch search(true, profiles);
  search.xdrop = kXdrop;
  search.cutoff = kCutoff;
  search.word.window = c.window;
  search.build();
  const ProfileDatabase database(profiles, search.matrix(), {});
  const ProfileDatabase scaled(profiles, search.matrix(), {.scale = 100});
  size_t found = 0;
  for (int32_t round = 0; round < 30; ++round) {
    Letters query = random.sequence(random.below(200));
    // Four changed copies of profile pieces follow the random letters, so that there are
    // alignments to find even when the random part is empty.
    for (int32_t i = 0; i < 4; ++i) {
      const Letters& profile = profiles[random.below(static_cast<int32_t>(profiles.size()))];
      const int32_t length = std::min(static_cast<int32_t>(profile.size()), 150);
      // The + 1 lets a piece reach the end of its profile. A profile of 90 letters is taken whole:
      // the length is 90 and the only possible start is 0.
      const int32_t start = random.below(static_cast<int32_t>(profile.size()) - length + 1);
      const Letters piece = random.relative(profile, start, length, 4);
      query.insert(query.end(), piece.begin(), piece.end());
    }
    const WordOutcome expected = search.find(query);
    found += expected.hits.size();
    for (const int32_t stretches : c.stretch_counts) {
      SCOPED_TRACE(stretches);
      with_each_form([&] {
        expect_same_hits(find_in_profiles(database, query, stretches, c.window), expected);
        expect_same_hits(find_in_profiles(scaled, query, stretches, c.window), expected);
      });
      // A fatal failure inside a called function does not leave this one. Without the return, the
      // remaining rounds would go on after it.
      if (HasFatalFailure()) return;
    }
  }
  // Two empty results are equal too, so the rounds together must have found a fair number of hits.
  EXPECT_GT(found, 60u);
}

INSTANTIATE_TEST_SUITE_P(Databases, ProfileWordFinder, ::testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

// Four profiles with 2590 letters together. With one place more for each profile they take 2594
// places, the bound that the last test uses.
class DamagedProfiles : public ::testing::Test {
 protected:
  DamagedProfiles() : search_(true, {Letters{1}}) {
    RandomLetters random(true, 8);
    for (const int32_t length : {700, 90, 1500, 300}) profiles_.push_back(random.sequence(length));
  }
  WordSearch search_;  // for its matrix
  std::vector<Letters> profiles_;
};

TEST_F(DamagedProfiles, AreRefused) {
  const auto is_refused = [&](auto damage) {
    // The damage is done to the database itself, so each attempt gets a fresh one.
    ProfileDatabase database(profiles_, search_.matrix(), {.letters = 26});
    damage(database);
    RPSLookupTable* table = RPSLookupTableNew(&database.info);
    const bool refused = !table;
    RPSLookupTableDestruct(table);
    return refused;
  };
  // The undamaged database has to be accepted, or the refusals below would prove nothing.
  EXPECT_FALSE(is_refused([](ProfileDatabase&) {}));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[0] = 7701; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[8] = -4; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.lookup_file[d.kLookupHeader] = 1 << 30; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[0] = 0; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[1] = 1 << 30; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.profile_file[6] += 1; }));
  EXPECT_TRUE(is_refused([](ProfileDatabase& d) { d.info.lookup_file = {}; }));
  EXPECT_TRUE(
      is_refused([](ProfileDatabase& d) { d.info.profile_file = d.info.profile_file.first(4); }));
}

// To check each hit of a large database would take longer than many a search.
TEST_F(DamagedProfiles, HitsThatLieOutsideAreIgnored) {
  ProfileDatabase database(profiles_, search_.matrix(), {.letters = 26});
  const int32_t wrong[] = {-1, 0, 1, 2594, INT32_MAX, INT32_MIN};
  const size_t cells = database.kLookupHeader;
  // The overflow part begins behind the cells, of which there are backbone_size + 1 with four
  // numbers each.
  const size_t overflow = cells + 4 * (RPSLookupTable::backbone_size + 1);
  for (size_t i = 0; i < std::size(wrong); ++i) {
    // Each wrong value has its own start and then every 29th number. As there are fewer than 29
    // values, none overwrites the places of another.
    for (size_t at = overflow + i; at < database.lookup_file.size(); at += 29) {
      database.lookup_file[at] = wrong[i];
    }
    for (size_t at = cells + 4 * i; at < overflow; at += 4 * 31) {
      // Only cells whose first number is above 0 get a wrong second number; the others stay as
      // they were. The step is 31 whole cells, so `at` stays on the first number of a cell.
      if (database.lookup_file[at] > 0) database.lookup_file[at + 1] = wrong[i];
    }
  }
  for (const int32_t stretches : {1, 3}) {
    for (const QuorlInitialHit& hit :
         find_in_profiles(database, profiles_[2], stretches, 40).hits) {
      // Hits may still be found, but each must lie within places 0 to 2593.
      EXPECT_GE(hit.ungapped->query_start, 0);
      EXPECT_LT(hit.ungapped->query_start + hit.ungapped->length, 2594);
    }
  }
}

}  // namespace
}  // namespace quorl::testing
