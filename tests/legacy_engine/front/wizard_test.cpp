/*
 * Turns a program name, a kind of search and a block of wishes into search options through
 * QUORL_Wizard and checks what comes out. The tests fill in the wishes, call the wizard and read
 * the options back. Numbers of descriptions and alignments go in and out through pointers, and a
 * failure shows as empty options with a text in the error string.
 */
#include "legacy_engine/front/wizard.h"

#include <gtest/gtest.h>

namespace quorl {
namespace {

TEST(SearchWizard, ScoresOfGreedySearchesFollowTheIdentity) {
  struct Case {
    float identity;
    int match, mismatch, open, extend;
  };
  // Scores change with bands of identity. At 50 they are those of 97 again, and 0 has scores of
  // its own.
  for (const Case& c : {Case{97, 1, -3, 0, 0},
                        {88, 1, -2, 4, 1},
                        {81, 2, -3, 5, 2},
                        {76, 4, -5, 7, 2},
                        {61, 2, -2, 3, 1},
                        {50, 1, -3, 0, 0},
                        {0, 1, -2, 0, 0}}) {
    QUORL_WizardOptionsBlk wishes;
    wishes.min_identity = c.identity;
    wishes.template_length = int16_t{18};
    wishes.word_length = int16_t{11};
    std::string error;
    const OwnedOptions options =
        QUORL_Wizard("quorln", "Qgreedy", wishes, nullptr, nullptr, &error);
    ASSERT_TRUE(options) << error;
    EXPECT_EQ(options->match_score, c.match) << c.identity;
    EXPECT_EQ(options->mismatch_score, c.mismatch) << c.identity;
    EXPECT_EQ(options->gap_open_cost, c.open) << c.identity;
    EXPECT_EQ(options->gap_extend_cost, c.extend) << c.identity;
    // The cutoff is the score of one word of 11 matches, so a match score of 4 gives 44.
    EXPECT_EQ(options->ungapped_cutoff_s, 11 * c.match) << c.identity;
  }
}

TEST(SearchWizard, NumbersOfHitsFitTogether) {
  struct Case {
    std::optional<int32_t> subjects;
    std::string text;
    int32_t descriptions, alignments;
    int32_t expected_subjects, expected_descriptions, expected_alignments;
  };
  // A count of -1 leaves the number to the wizard. A limit of 50 subjects cuts 500 descriptions to
  // 50 but leaves 20 alone. Without a limit the larger count decides: 7 and 9 give 9 subjects, 300
  // and 10 give 300.
  for (const Case& c : {Case{{}, "", -1, -1, 100, 100, 100},
                        {50, "", 500, -1, 50, 50, 50},
                        {50, "", 20, 30, 50, 20, 30},
                        {{}, "-v 7 -b 9", -1, -1, 9, 7, 9},
                        {{}, "", 300, 10, 300, 300, 10}}) {
    QUORL_WizardOptionsBlk wishes;
    wishes.max_subjects = c.subjects;
    wishes.option_string = c.text;
    // Copies, because the wizard writes its results through the pointers.
    int32_t descriptions = c.descriptions, alignments = c.alignments;
    const OwnedOptions options =
        QUORL_Wizard("quorlp", "plain", wishes, &descriptions, &alignments, nullptr);
    ASSERT_TRUE(options);
    EXPECT_EQ(options->max_subjects, c.expected_subjects) << c.text;
    EXPECT_EQ(descriptions, c.expected_descriptions) << c.text;
    EXPECT_EQ(alignments, c.expected_alignments) << c.text;
  }
}

TEST(SearchWizard, KindsOfSearchBringTheirOwn) {
  QUORL_WizardOptionsBlk wishes;
  wishes.option_string = "-F T";
  wishes.filter_extra = "C";
  const auto make = [&](const char* program, const char* kind) {
    return QUORL_Wizard(program, kind, wishes, nullptr, nullptr, nullptr);
  };
  // The same "T" becomes S for proteins and D for nucleotides, with the extra filter behind a
  // semicolon. The temporary options live until the comparison is done.
  EXPECT_STREQ(make("quorlp", "")->filter_spec, "S;C");
  EXPECT_STREQ(make("quorln", "")->filter_spec, "D;C");
  EXPECT_EQ(make("quorlp", "psi")->inclusion_evalue, 0.002);
  EXPECT_EQ(make("quorlp", "psi")->composition_mode, 1);
  EXPECT_TRUE(make("quorlp", "qdomain")->profile_db_search);
  EXPECT_EQ(make("quorln", "velnar")->max_subjects, 1000);
}

TEST(SearchWizard, TellsWhyThereAreNoOptions) {
  const auto reason = [](const QUORL_WizardOptionsBlk& wishes) {
    std::string error;
    EXPECT_FALSE(QUORL_Wizard("quorlp", "", wishes, nullptr, nullptr, &error));
    return error;
  };
  QUORL_WizardOptionsBlk both, long_filter, unread;
  both.expect_value = 1;
  both.cutoff_s = 50;
  EXPECT_EQ(reason(both), "can't specify both expect_value and cutoff_s");
  long_filter.filter_extra = std::string(10241, 'S');
  EXPECT_EQ(reason(long_filter), "internal error: buffer too small");
  // Just the presence of a reason is checked here, not its words.
  unread.option_string = "-? 1";
  EXPECT_NE(reason(unread), "");
}

}  // namespace
}  // namespace quorl
