/*
 * Exercises the option setters of the search API. The fixture sets up the genetic codes before
 * each test and releases them afterwards, and make() leaves the status and the error summary in
 * the fixture for the test to read. The tests then call setters on the owned options and look at
 * the stored fields, both after values that are taken and after values that are refused.
 */
#include "search_api/search_options.h"

#include <gtest/gtest.h>

#include <memory>

#include "runtime/record.h"
#include "search_api/genetic_codes.h"
#include "search_api/search_summary.h"
#include "search_core/engine/options.h"

namespace quorl {
namespace {

using OwnedOptions = Owned<SQuorlOptions, SQuorlOptionsFree>;

class SearchOptions : public ::testing::Test {
 protected:
  SearchOptions() { GeneticCodeSingletonInit(); }
  ~SearchOptions() override { GeneticCodeSingletonFini(); }

  // Starts from null, so a call that fails without setting the pointer gives an empty owner, which
  // the test can check as false.
  OwnedOptions make(const char* program) {
    SQuorlOptions* options = nullptr;
    status_ = SQuorlOptionsNew(program, &options, summary_.get());
    return OwnedOptions(options);
  }

  Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> summary_{Quorl_SummaryReturnNew()};
  int16_t status_ = 0;
};

TEST_F(SearchOptions, NeedAProgram) {
  EXPECT_FALSE(make("blurb"));
  EXPECT_EQ(status_, -1);
  ASSERT_TRUE(summary_->error);
  EXPECT_TRUE(std::string(summary_->error->text).starts_with("Program name blurb is not"));
}

TEST_F(SearchOptions, GapCostsFollowTheMatrixUnlessTheyAreGiven) {
  const OwnedOptions options = make("quorlp");
  const QuorlScoringOptions* scores = options->score_options;
  struct Case {
    const char* matrix;
    int32_t open, extend, open_used, extend_used;
  };
  // A cost of -1 asks for the default of the matrix, separately for each cost. BLOSUM45 with 13
  // and -1 keeps the 13 and takes 2 for the extension.
  for (const Case& c : {Case{"BLOSUM62", -1, -1, 11, 1}, Case{"PAM30", -1, -1, 9, 1},
                        Case{"BLOSUM45", 13, -1, 13, 2}, Case{"BLOSUM62", 9, 2, 9, 2}}) {
    EXPECT_EQ(SQuorlOptionsSetMatrixAndGapCosts(options.get(), c.matrix, c.open, c.extend), 0);
    EXPECT_STREQ(scores->matrix, c.matrix);
    EXPECT_EQ(scores->gap_open, c.open_used) << c.matrix;
    EXPECT_EQ(scores->gap_extend, c.extend_used) << c.matrix;
  }
  EXPECT_NE(SQuorlOptionsSetMatrixAndGapCosts(nullptr, "PAM30", -1, -1), 0);
}

TEST_F(SearchOptions, NucleotidesHaveNoThreshold) {
  const OwnedOptions proteins = make("quorlp"), bases = make("quorln");
  // Zero is accepted but changes nothing, so 11 remains, while a negative threshold is an error.
  // For nucleotides even 12 is accepted without being stored.
  EXPECT_EQ(SQuorlOptionsSetThreshold(proteins.get(), 0), 0);
  EXPECT_EQ(proteins->lookup_options->threshold, 11);
  EXPECT_EQ(SQuorlOptionsSetThreshold(proteins.get(), -1), -2);
  EXPECT_EQ(proteins->lookup_options->threshold, 11);
  EXPECT_EQ(SQuorlOptionsSetThreshold(bases.get(), 12), 0);
  EXPECT_EQ(bases->lookup_options->threshold, 0);

  // Rewards and penalties are theirs alone, and must have the right sign.
  EXPECT_EQ(SQuorlOptionsSetRewardPenaltyAndGapCosts(bases.get(), 2, -3, -1, -1, false), 0);
  EXPECT_EQ(bases->score_options->penalty, -3);
  // Only the stored penalty matters here: the positive value must not replace the -3.
  SQuorlOptionsSetRewardPenaltyAndGapCosts(bases.get(), 2, 1, -1, -1, false);
  EXPECT_EQ(bases->score_options->penalty, -3);
}

TEST_F(SearchOptions, StayAsTheyWereWhenAValueIsRefused) {
  const OwnedOptions bases = make("quorln"), translated = make("tquorln");
  EXPECT_NE(SQuorlOptionsSetFilterString(translated.get(), "S 1 2"), 0);
  EXPECT_STREQ(translated->asked_filter, "T");
  EXPECT_TRUE(translated->query_options->filter_options);
  EXPECT_NE(SQuorlOptionsSetDbGeneticCode(translated.get(), 99), 0);
  EXPECT_EQ(translated->db_options->genetic_code, 1);
  // There are no gap costs for such scores. Searches without gaps can have them.
  EXPECT_NE(SQuorlOptionsSetRewardPenaltyAndGapCosts(bases.get(), 7, -5, -1, -1, false), 0);
  EXPECT_EQ(bases->score_options->penalty, -3);
  // Stores the very scores that the checked setter has just refused, so the penalty goes from -3
  // to -5.
  set_nucleotide_scores(bases.get(), 7, -5, -1, -1, false);
  EXPECT_EQ(bases->score_options->penalty, -5);
}

TEST_F(SearchOptions, MasksOfWordsAloneAreKnown) {
  const OwnedOptions options = make("quorlp");
  EXPECT_STREQ(options->asked_filter, "T");
  EXPECT_FALSE(SQuorlOptionsGetMaskAtHash(options.get()));
  // The default filter "T" doesn't mask at the hash. The "m" in front of "S" turns that on, and
  // the string is kept as given.
  EXPECT_EQ(SQuorlOptionsSetFilterString(options.get(), "m S"), 0);
  EXPECT_TRUE(SQuorlOptionsGetMaskAtHash(options.get()));
  EXPECT_STREQ(options->asked_filter, "m S");
}

}  // namespace
}  // namespace quorl
