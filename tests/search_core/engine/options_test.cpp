/*
 * Checks the defaults that each program starts with, how the fill functions change them, and how
 * messages and diagnostics collect. The fill functions work on options that already hold defaults,
 * so an argument can replace a value, leave it alone or be held to a limit. Messages form a linked
 * list that grows at its end, and the statistics of one search part are added to a shared total.
 */
#include <gtest/gtest.h>

#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using testing::SearchOptions;

TEST(Options, HaveTheDefaultsOfEachProgram) {
  const SearchOptions n(kPhiQuorln);
  EXPECT_EQ(1, n.score->reward);
  EXPECT_EQ(-3, n.score->penalty);
  EXPECT_EQ(5, n.score->gap_open);
  EXPECT_EQ(0, n.word->window);
  EXPECT_EQ(100.0, n.ext->gap_xdrop_final);
  const SearchOptions p(kQuorlp);
  EXPECT_STREQ("BLOSUM62", p.score->matrix);
  EXPECT_EQ(11.0, p.lookup->threshold);
  EXPECT_EQ(40, p.word->window);
  EXPECT_FALSE(p.hit->sum_statistics);
  const SearchOptions t(kTquorlx);
  EXPECT_FALSE(t.score->gapped);
  EXPECT_TRUE(t.hit->sum_statistics);
  EXPECT_EQ(1, SearchOptions(kPsiQuorl).ext->composition_mode);
}

TEST(Options, FillRaisesTheFinalXdropAndPicksTheWordTable) {
  const SearchOptions p(kQuorlp);
  // The final drop-off is passed as 0 but ends at 40, because it is not left below the preliminary
  // one.
  QUORL_FillExtensionOptions(p.ext, kQuorlp, false, 40, 0);
  EXPECT_EQ(40.0, p.ext->gap_xdrop_final);
  QUORL_FillLookupTableOptions(p.lookup, kQuorlp, false, -1, 6);
  EXPECT_EQ(eCompressedProteinTable, p.lookup->table_kind);
  EXPECT_EQ(0.0, p.lookup->threshold);
  // The matrix name is stored in upper case. A gap cost of 0 is taken as given, while -1 leaves
  // gap_extend at 1.
  QUORL_FillScoringOptions(p.score, kQuorlp, false, 0, 0, "pam30", 0, -1);
  EXPECT_STREQ("PAM30", p.score->matrix);
  EXPECT_EQ(0, p.score->gap_open);
  EXPECT_EQ(1, p.score->gap_extend);
}

TEST(Options, ScoresBeyondTheirRangeDoNotWrapRound) {
  const SearchOptions n(kQuorln);
  // Cut to 16 bits, these would become -3 and 1, which look like ordinary scores and would go
  // unnoticed. They have to stop at the limits of the type instead.
  QUORL_FillScoringOptions(n.score, kQuorln, false, -65539, 65537, nullptr, -1, -1);
  EXPECT_EQ(INT16_MIN, n.score->penalty);  // not -3
  EXPECT_EQ(INT16_MAX, n.score->reward);
}

TEST(Options, LengthsBeyondAllSequencesStayWhereSumsHold) {
  const SearchOptions n(kQuorln);
  // Both lengths are cut to a limit rather than refused, so that later sums with offsets stay
  // within 32 bits.
  QUORL_FillLookupTableOptions(n.lookup, kQuorln, false, 0, 1 << 30);
  EXPECT_EQ(n.lookup->word_size, kLongestWord);
  QUORL_FillInitialWordOptions(n.word, kQuorln, INT32_MAX, 0);
  EXPECT_EQ(n.word->window, kWidestWindow);
}

TEST(Options, SuggestionsDependOnMatrixAndTranslation) {
  const struct {
    QuorlProgramNumber program;
    const char* matrix;
    double threshold;
  } cases[] = {{kTquorln, "BLOSUM62", 13},
               {kQuorlx, "BLOSUM62", 12},
               {kQuorlp, "blosum45", 14},
               {kQuorlp, "OTHER", 11}};
  // Translation raises the threshold: from 11 for proteins to 12 for kQuorlx and 13 for kTquorln.
  // Matrix names match in either case, and an unknown matrix gets 11 with status 0.
  for (const auto& [program, matrix, expected] : cases) {
    double threshold = 0;
    EXPECT_EQ(0, QUORL_GetSuggestedThreshold(program, matrix, &threshold));
    EXPECT_EQ(expected, threshold) << matrix;
  }
}

TEST(Messages, KeepTheirOrderAndNameStatusCodes) {
  Quorl_Message* list = nullptr;
  Quorl_MessageWrite(&list, kMessageInfo, 3, "first");
  // Status 0 means success and adds nothing, so the list ends up with three messages: "first", 42
  // and 102.
  Quorl_Perror(&list, 0, -1);
  Quorl_PerrorEx(&list, 42, "file", 7, -1);
  Quorl_Perror(&list, 102, -1);
  EXPECT_STREQ("first", list->message);
  EXPECT_STREQ("Unknown error code 42", list->next->message);
  EXPECT_EQ(7, list->next->origin->lineno);
  EXPECT_EQ(kMessageFatal, list->next->next->severity);
  EXPECT_EQ(nullptr, list->next->next->next);
  Quorl_MessageFree(list);
}

TEST(Diagnostics, AddUpAcrossThreads) {
  Quorl_Diagnostics* total = Quorl_DiagnosticsInitMT(testing::new_lock());
  Quorl_Diagnostics* part = Quorl_DiagnosticsInit();
  Quorl_UngappedStatsUpdate(part->ungapped_stats, 0, 5, 5);  // no hits: not counted
  Quorl_UngappedStatsUpdate(part->ungapped_stats, INT32_MAX, 3, 0);
  Quorl_UngappedStatsUpdate(part->ungapped_stats, INT32_MAX, 3, 2);
  part->cutoffs->gapped_cutoff = 41;
  // Adding the same part twice doubles its counts: 2 * INT32_MAX lookup hits, 6 extensions and 1
  // passed subject become 4 * INT32_MAX, 12 and 2. The hits need 64 bits for this. The cutoff is
  // carried over, not summed, and stays 41.
  Quorl_DiagnosticsUpdate(total, part);
  Quorl_DiagnosticsUpdate(total, part);
  EXPECT_EQ(4 * static_cast<int64_t>(INT32_MAX), total->ungapped_stats->lookup_hits);
  EXPECT_EQ(12, total->ungapped_stats->extensions);
  EXPECT_EQ(2, total->ungapped_stats->subjects_passed);
  EXPECT_EQ(41, total->cutoffs->gapped_cutoff);
  Quorl_DiagnosticsFree(total);
  Quorl_DiagnosticsFree(part);
}

}  // namespace
}  // namespace quorl
