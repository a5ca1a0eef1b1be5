/*
 * Plants stretches of shared letters in a subject, runs the word finder on it and checks where
 * extensions begin. Each test sets the options first; matches() then builds a fresh search from
 * them, indexes the query, packs the subject and returns the subject offsets of the matches, so an
 * option changed in a test holds for its later calls. sharing() makes subjects whose letters
 * outside the planted ranges differ from the query's letters at the same places.
 */
#include "legacy_engine/greedy/word_finder.h"

#include <gtest/gtest.h>

#include "legacy_engine/core/options.h"
#include "legacy_engine/greedy/lookup_table.h"
#include "legacy_engine/greedy/parameters.h"
#include "tests/collected_posts.h"
#include "tests/legacy_engine/hand_made_search.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

// Codes between two separators.
std::vector<uint8_t> coded(const std::string& letters) {
  std::vector<uint8_t> codes(1, kNuclSentinel);
  // A code is the letter's place in "ACGT", so the letters must be upper-case bases: "ACGT" gives
  // 0, 1, 2, 3 between the sentinels.
  for (const char letter : letters) codes.push_back(uint8_t(std::string("ACGT").find(letter)));
  codes.push_back(kNuclSentinel);
  return codes;
}

class GreedyWordFinder : public ::testing::Test {
 protected:
  GreedyWordFinder() { options.reset(QUORLOptionNewEx("quorln", true, true)); }

  // Where extensions begin: how far into the subject, for each match.
  std::vector<int32_t> matches(const std::string& query, const std::string& subject) {
    testing::HandMadeSearch search(kLegacyQuorln);
    search.score_block->mismatch_penalty = -4;
    search.parameters.greedy_params = std::make_shared<QgreedyParameterBlk>(*options);
    search.parameters.window_size = options->two_hit_window;
    search.parameters.gap_x_dropoff = 50;
    search.parameters.cutoff_s2 = 1;
    QUORL_SequenceBlk& letters = *search.contexts[0].query;
    letters.buffer = coded(query);
    // Taken after the buffer is filled, because assigning to the buffer can move its letters; the
    // + 1 steps over the leading sentinel.
    letters.sequence = letters.buffer.data() + 1;
    letters.length = int32_t(query.size());
    search.contexts[0].indexed = {{0, letters.length - 1}};
    EXPECT_TRUE(QgreedyBuildLookupTable(&search));

    std::vector<uint8_t> packed(subject.size() / 4 + 1);
    const std::vector<uint8_t> codes = coded(subject);
    // Four bases share a byte, the first in its top two bits: "ACGT" becomes 27. The codes are
    // read from i + 1 because of the sentinel in front.
    for (size_t i = 0; i < subject.size(); ++i) packed[i / 4] |= codes[i + 1] << (6 - 2 * (i % 4));
    search.subject.sequence = packed.data();
    search.subject.length = int32_t(subject.size());
    QgreedyWordFinder(&search);
    word_hits = search.counters.second_pass_hits;
    std::vector<int32_t> places;
    for (const QgreedyExactMatch& match : search.hit_list->exact_matches) {
      places.push_back(match.s_off);
    }
    return places;
  }

  // A subject with the query's letters from..to at the same places, and others around them.
  static std::string sharing(const std::string& query, std::vector<std::pair<int, int>> shared) {
    std::string subject = query;
    for (char& letter : subject) letter = letter == 'A' ? 'C' : 'A';
    // Ranges leave out their end: {40, 68} plants the 28 letters 40 to 67.
    for (const auto& [from, to] : shared) subject.replace(from, to - from, query, from, to - from);
    return subject;
  }

  OwnedOptions options;
  int64_t word_hits = 0;
  const std::string query = testing::RandomSequences().dna(200);
};

TEST_F(GreedyWordFinder, WantsAsManyMatchesAsTheWordHas) {
  EXPECT_EQ(matches(query, sharing(query, {{40, 68}})), std::vector{68});
  EXPECT_EQ(matches(query, sharing(query, {{40, 67}})), std::vector<int32_t>());
  // Whole bytes of the subject count, and a long match begins one extension.
  EXPECT_EQ(matches(query, sharing(query, {{41, 71}})), std::vector<int32_t>());
  // The whole bytes within 41 to 72 run from 44 to 72, just 28 bases. Ending at 71 leaves those up
  // to 68, which are 24.
  EXPECT_EQ(matches(query, sharing(query, {{41, 72}})), std::vector{72});
  EXPECT_EQ(matches(query, sharing(query, {{40, 160}})), std::vector{68});
  // Words start at 40, 44 and so on up to 148, which makes (148 - 40) / 4 + 1 = 28.
  EXPECT_EQ(word_hits, 28);  // words of 12 in steps of 4
  options->word_length = 12;
  EXPECT_EQ(matches(query, sharing(query, {{40, 52}, {100, 111}})), std::vector{52});
}

TEST_F(GreedyWordFinder, TakesTwoHitsWithinTheWindow) {
  options->word_length = 12;
  options->two_hit_window = 40;
  EXPECT_EQ(matches(query, sharing(query, {{20, 32}})), std::vector<int32_t>());
  // The second hit begins 40 letters behind the end of the first, at 32, which the window still
  // allows; in the next case it is 44.
  EXPECT_EQ(matches(query, sharing(query, {{20, 32}, {72, 84}})), std::vector{84});
  EXPECT_EQ(matches(query, sharing(query, {{20, 32}, {76, 88}})), std::vector<int32_t>());
  // A run of 16 holds the words 20 to 32 and 24 to 36, so it gives two hits by itself.
  EXPECT_EQ(matches(query, sharing(query, {{20, 36}})), std::vector{36});

  // The ends of the next two hits are 24 apart and so too close; 32 and 64 are far enough. The
  // variable belongs to the whole process and is removed again for the sake of later tests.
  setenv("QG_TWO_HIT_MIN_STEP", "30", 1);
  EXPECT_EQ(matches(query, sharing(query, {{20, 32}, {44, 56}})), std::vector<int32_t>());
  EXPECT_EQ(matches(query, sharing(query, {{20, 32}, {52, 64}})), std::vector{64});
  unsetenv("QG_TWO_HIT_MIN_STEP");
}

TEST_F(GreedyWordFinder, TemplatesLeaveOutSomeLetters) {
  // The 11 letters that count and the 7 that don't make up the template's length of 18.
  options->word_length = 11;
  options->template_length = 18;
  options->template_every_base = true;
  // Letters 1, 4, 7, 8, 10, 13 and 16 of the coding template don't count.
  std::string subject = sharing(query, {{41, 59}});
  for (const int unused : {1, 4, 7, 8, 10, 13, 16}) subject[41 + unused] = 'A';
  const std::vector<int32_t> found = matches(query, subject);
  // Only this one place is counted, so chance matches elsewhere don't disturb the test.
  EXPECT_EQ(std::ranges::count(found, 41 + 16), 1);
  subject[41] = subject[41] == 'A' ? 'C' : 'A';
  EXPECT_EQ(std::ranges::count(matches(query, subject), 41 + 16), 0);
}

TEST_F(GreedyWordFinder, LeavesOutFrequentWords) {
  options->word_length = 12;
  const std::string repeated = query + "A" + query.substr(0, 50);
  EXPECT_EQ(matches(repeated, query.substr(0, 12)).size(), 2u);
  options->cull_block = 1;
  const CollectedPosts posts;
  // The repeated 50 letters hold 50 - 12 + 1 = 39 words of 12, and each of them now occurs twice,
  // which is more than cull_block allows.
  EXPECT_EQ(matches(repeated, query.substr(0, 12)).size(), 0u);
  EXPECT_EQ(posts.texts().back(), "Masked 39 12mers");
  EXPECT_EQ(matches(repeated, query.substr(100, 12)).size(), 1u);
}

}  // namespace
}  // namespace quorl
