/*
 * Checks the defaults, matrix-dependent settings and validation of search options through tables
 * of cases. Each row makes fresh options for a program, changes or queries them through one
 * function, and compares the fields or the reason for refusal. Most options are held by an owning
 * wrapper; the last test uses a raw pointer because the call it makes disposes of options it
 * refuses.
 */
#include "legacy_engine/core/options.h"

#include <gtest/gtest.h>

#include <functional>

#include "tests/collected_posts.h"

namespace quorl {
namespace {

TEST(OlderOptions, SuitEachProgram) {
  struct Case {
    const char* program;
    bool gapped, greedy;
    int word_length, threshold, open, extend;
    double xdrop, gapped_xdrop, final_xdrop, link_decay, second_evalue;
    int max_hsps;
    bool sum_statistics, is_gapped;
  };
  // Program names are matched without regard to case, as the row in capitals shows. Asking for
  // gaps is not enough to get them: tquorlx comes out ungapped with zero gap costs. Turning gaps
  // off for quorlp changes more than the flag, since the link decay goes from 0.1 to 0.5, the HSP
  // limit from 0 to 400, and sum statistics come on.
  const Case cases[] = {
      {"quorln", true, false, 11, 0, 5, 2, 20, 30, 100, 0.5, 0.05, 0, false, true},
      {"quorln", true, true, 28, 0, 0, 0, 10, 20, 50, 0.5, 0.05, 0, false, true},
      {"quorlp", true, false, 3, 11, 11, 1, 7, 15, 25, 0.1, 1e-300, 0, false, true},
      {"QUORLP", false, false, 3, 11, 11, 1, 7, 15, 25, 0.5, 1e-300, 400, true, false},
      {"quorlx", true, false, 3, 12, 11, 1, 7, 15, 25, 0.1, 1, 0, true, true},
      {"tquorln", true, true, 3, 13, 11, 1, 7, 15, 25, 0.1, 1, 0, true, true},
      {"psitquorln", true, false, 3, 13, 11, 1, 7, 15, 25, 0.1, 1, 0, true, true},
      {"tquorlx", true, false, 3, 13, 0, 0, 7, 0, 0, 0.5, 1e-300, 100, true, false},
  };
  for (const Case& expected : cases) {
    // Names the program in each failure, since the rows share the same checks.
    SCOPED_TRACE(expected.program);
    const OwnedOptions options(
        QUORLOptionNewEx(expected.program, expected.gapped, expected.greedy));
    EXPECT_EQ(options->word_length, expected.word_length);
    EXPECT_EQ(options->word_threshold, expected.threshold);
    EXPECT_EQ(options->gap_open_cost, expected.open);
    EXPECT_EQ(options->gap_extend_cost, expected.extend);
    EXPECT_EQ(options->ungapped_xdrop, expected.xdrop);
    EXPECT_EQ(options->gapped_xdrop, expected.gapped_xdrop);
    EXPECT_EQ(options->final_xdrop, expected.final_xdrop);
    EXPECT_EQ(options->link_decay, expected.link_decay);
    EXPECT_EQ(options->ungapped_evalue, expected.second_evalue);
    EXPECT_EQ(options->max_hsps_per_subject, expected.max_hsps);
    EXPECT_EQ(options->use_sum_statistics, expected.sum_statistics);
    EXPECT_EQ(options->gapped, expected.is_gapped);
    if (expected.program != std::string("tquorlx")) {
      const CollectedPosts posts;
      EXPECT_EQ(QUORLOptionValidateEx(options.get(), expected.program, nullptr), 0);
    }
  }
}

TEST(OlderOptions, TakeGapCostsWindowAndThresholdFromTheMatrix) {
  struct Case {
    const char *program, *matrix;
    int open, extend;  // asked for
    int status, new_open, new_extend, window, threshold;
  };
  // Costs of 0 and 0 ask for the matrix's own, so PAM30 gives 9 and 1, while 7 and 2 are kept as
  // given; window 15 and threshold 16 come from the matrix either way. An unknown matrix returns
  // -1 yet still takes the open cost 8, and its zero extension leaves the default of 1. For quorln
  // the call succeeds but changes nothing.
  const Case cases[] = {
      {"quorlp", "blosum45", 0, 0, 0, 14, 2, 60, 14},
      {"quorlp", "PAM30", 0, 0, 0, 9, 1, 15, 16},
      {"quorlp", "PAM30", 7, 2, 0, 7, 2, 15, 16},
      {"quorlx", "BLOSUM62", 0, 0, 0, 11, 1, 40, 12},
      {"quorlx", "BLOSUM80", 0, 0, 0, 10, 1, 25, 12},
      {"tquorln", "PAM70", 0, 0, 0, 10, 1, 20, 16},
      {"tquorln", "BLOSUM90", 0, 0, 0, 10, 1, 40, 13},
      {"quorlp", "MINE", 8, 0, -1, 8, 1, 40, 11},
      {"quorln", "PAM30", 9, 9, 0, 5, 2, 0, 0},
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(std::string(expected.program) + " " + expected.matrix);
    const OwnedOptions options(QUORLOptionNew(expected.program, true));
    EXPECT_EQ(
        QUORLOptionSetGapParams(options.get(), expected.matrix, expected.open, expected.extend),
        expected.status);
    EXPECT_EQ(options->gap_open_cost, expected.new_open);
    EXPECT_EQ(options->gap_extend_cost, expected.new_extend);
    EXPECT_EQ(options->two_hit_window, expected.window);
    EXPECT_EQ(options->word_threshold, expected.threshold);
    const bool is_nucleotide = expected.program == std::string("quorln");
    // The name is stored as it was given, in lower case or unknown alike; quorln keeps none.
    EXPECT_STREQ(options->matrix_name, is_nucleotide ? nullptr : expected.matrix);
    // The name may be the options' own.
    QUORLOptionSetGapParams(options.get(), options->matrix_name, 0, 0);
  }
}

TEST(OlderOptions, AreRefusedWithAReason) {
  using Change = std::function<void(QUORL_OptionsBlk*)>;
  struct Case {
    const char* program;
    bool gapped, greedy;
    Change change;
    const char* reason;  // null when all is well
  };
  const auto templates = [](int16_t length, int16_t word) {
    // Captured by value because the change runs long after the parameters of templates are gone.
    return [=](QUORL_OptionsBlk* o) { o->template_length = length, o->word_length = word; };
  };
  // Some limits depend on other fields. An expect value of 0 passes once cutoff_s is set, the
  // smallest word is 7 for plain quorln but 8 for greedy, and template length 17 is refused
  // without gaps but accepted with them.
  const Case cases[] = {
      {"quorlp", true, false, [](auto* o) { o->max_subjects = 0; }, "No hits are being saved"},
      {"quorlp", true, false, [](auto* o) { o->expect_value = 0; },
       "expect value must be greater than zero"},
      {"quorlp", true, false, [](auto* o) { o->expect_value = 0, o->cutoff_s = 5; }, nullptr},
      {"quorlp", true, false, [](auto* o) { o->word_length = 4; },
       "Valid wordsize range is 2 to 3"},
      {"quorlx", true, false, [](auto* o) { o->match_score = 1; },
       "penalty or reward can only be non-zero for quorln"},
      {"tquorlx", false, false, [](auto* o) { o->gapped = true; },
       "gapped calculations not available with tquorlx"},
      {"quorln", true, false, [](auto* o) { o->mismatch_score = 0; },
       "QUORLN penalty must be negative"},
      {"quorln", true, false, [](auto* o) { o->word_length = 6; }, "Wordsize must be 7 or greater"},
      {"quorln", true, true, [](auto* o) { o->word_length = 7; }, "Wordsize must be 8 or greater"},
      {"quorln", true, false, [](auto* o) { o->two_passes = true; },
       "two-passes not available for quorln"},
      {"quorlp", false, false, [](auto* o) { o->composition_mode = 1; },
       "parameter adjustment not supported with ungapped alignments"},
      {"quorln", false, true, templates(17, 11),
       "Only discontiguous template lengths 16, 18 and 21 are supported"},
      {"quorln", false, true, templates(18, 28),
       "Only discontiguous word sizes 11 and 12 are supported"},
      {"quorln", true, true, templates(17, 11), nullptr},
      {"quorlp", true, false, [](auto* o) { o->query_count = 2; },
       "Query concatenation can only be used with quorln and tquorln"},
  };
  for (const Case& expected : cases) {
    const OwnedOptions options(
        QUORLOptionNewEx(expected.program, expected.gapped, expected.greedy));
    expected.change(options.get());
    QuorlErrorList errors;
    const int16_t status = QUORLOptionValidateEx(options.get(), expected.program, &errors);
    if (!expected.reason) {
      EXPECT_EQ(status, 0);
      EXPECT_TRUE(errors.empty());
      continue;
    }
    // Refusal shows in the status of 1, although the message itself has only the level of a
    // warning.
    EXPECT_EQ(status, 1) << expected.reason;
    // Exactly one reason is expected for each change. The assertion also stops the test before an
    // empty list is indexed.
    ASSERT_EQ(errors.size(), 1) << expected.reason;
    EXPECT_EQ(errors[0].msg, std::string("QUORLOptionValidateEx: ") + expected.reason);
    EXPECT_EQ(errors[0].level, kQuorlWarning);
  }
}

TEST(OlderOptions, GiveFiltersAsBitsToo) {
  const char* const texts[] = {"", "D;", "S;", "D;S;"};
  // Bit 0 stands for D and bit 1 for S, so 3 gives both, with D first and a semicolon after each.
  for (int32_t bits = 0; bits < 4; ++bits) EXPECT_EQ(QuorlConstructFilterString(bits), texts[bits]);
}

TEST(OlderOptions, WithoutStatisticsForTheirGapCostsAreFreed) {
  const CollectedPosts posts;
  // Held by a raw pointer because QUORLOptionValidate frees options it refuses and returns null;
  // an owning wrapper would free them a second time. They must not be touched after that call.
  QUORL_OptionsBlk* options = QUORLOptionNew("quorlp", true);
  // Together with the default extension cost of 1, this makes the pair 1 and 1 named in the
  // expected message.
  options->gap_open_cost = 1;
  EXPECT_EQ(QUORLOptionValidate(options, "quorlp"), nullptr);
  EXPECT_NE(posts.lines().find("Gap existence and extension values of 1 and 1 not supported"),
            std::string::npos);
}

}  // namespace
}  // namespace quorl
