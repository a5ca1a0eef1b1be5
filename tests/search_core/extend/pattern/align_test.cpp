/*
 * Aligns proteins around occurrences of a pattern, from one pair of occurrences up to a whole
 * stage of a search. Every test compiles its pattern before it hands blk on, because the aligners
 * divide the occurrences by it. The last test also keeps the order of a search: it finds the
 * occurrences in the query, runs the word finder over the subject and extends the pairs of both.
 */
#include "search_core/extend/pattern/align.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "search_core/engine/locations.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/extend/hits/pattern_hits.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/lookup/lookup_table.h"
#include "tests/search_core/pattern/pattern_fixture.h"

namespace quorl {
namespace {

using PatternAlignment = testing::PatternTest;

TEST_F(PatternAlignment, AlignmentsRunThroughBothOccurrences) {
  workspace->gap_x_dropoff = 40;
  struct Case {
    const char* pattern;
    const char* query;  // the occurrences, between equal flanks
    const char* subject;
  };
  for (const Case& c : {Case{"C-x(2)-H", "CAAH", "CDDH"},
                        {"C-x(2,6)-H", "CAAH", "CDDDDDH"},
                        {"C-x(0,20)-H-x(0,20)-C-x(0,20)-H", "CAAHCAAAAAH", "CDDDHHCDH"}}) {
    ASSERT_EQ(compile(c.pattern), 0);
    const std::string flank = "WWKLWYFWW";
    // The dashes only enclose the letters. The aligner starts behind the first one and gets a
    // length without either, 18 + 4 = 22 for CAAH, with the occurrence at 9, right after the first
    // flank.
    const testing::Letters query = encode("-" + flank + c.query + flank + "-");
    const testing::Letters subject = encode("-" + flank + c.subject + flank + "-");
    const auto q_size = static_cast<int32_t>(std::strlen(c.query));
    const auto s_size = static_cast<int32_t>(std::strlen(c.subject));
    PHIGappedAlignmentWithTraceback({query.data() + 1, 18 + q_size, 9, q_size},
                                    {subject.data() + 1, 18 + s_size, 9, s_size}, *blk,
                                    score_params, workspace);
    int32_t flank_score = 0;
    for (const uint8_t letter : encode(flank)) flank_score += proteins.matrix[letter][letter];
    // Only the flanks score. What happens between them is free, even the three letters that
    // CDDDDDH has more than CAAH.
    EXPECT_EQ(workspace->score, 2 * flank_score);
    EXPECT_EQ(workspace->query_start, 0);
    EXPECT_EQ(workspace->subject_stop, 18 + s_size);
    int32_t query_end, subject_end;
    // The script is walked from index 1, past the leading dash, and must use up both sequences:
    // for CAAH it stops at 1 + 18 + 4 = 23.
    script_score(*workspace->edit_script, query, 1, subject, 1, proteins, &query_end, &subject_end);
    EXPECT_EQ(query_end, 1 + 18 + q_size);
    EXPECT_EQ(subject_end, 1 + 18 + s_size);
  }
}

TEST_F(PatternAlignment, RegionsScoreTheirPairsAndGaps) {
  const auto score = [this](char a, char b) {
    return proteins.matrix[AMINOACID_TO_ZORVSTDAA[static_cast<uint8_t>(a)]]
                          [AMINOACID_TO_ZORVSTDAA[static_cast<uint8_t>(b)]];
  };
  const testing::Letters query = encode("WCAACW"), subject = encode("WWCAAACDDDC");
  const PatternOccurrence in_query{query.data(), 6, 1, 4};
  ASSERT_EQ(compile("C-x(2,4)-C"), 0);
  PatternRegion region =
      align_of_pattern(in_query, {subject.data(), 11, 2, 5}, *blk, workspace->scores, {11, 1});
  // In CAAC the x covers two letters and in CAAAC three, so one letter stays without a partner. A
  // gap of one letter costs 11 + 1 = 12.
  EXPECT_EQ(region.score, 2 * score('C', 'C') + 2 * score('A', 'A') - 12);
  EXPECT_TRUE(region.free_pairs.empty());

  // A U allows any letter, too, but belongs to the letters of the pattern.
  ASSERT_EQ(compile("C-U-x(1,2)-C"), 0);
  region = align_of_pattern(in_query, {subject.data(), 11, 6, 5}, *blk, workspace->scores, {11, 1});
  // The U falls on offset 2 of the query and 7 of the subject. The x covers offset 3 against 8 and
  // 9, so its pair is not reported, though it scores like the other one.
  ASSERT_EQ(region.free_pairs.size(), 1u);
  EXPECT_EQ(region.free_pairs[0].query, 2);
  EXPECT_EQ(region.free_pairs[0].subject, 7);
  EXPECT_EQ(region.score, 2 * score('C', 'C') + 2 * score('A', 'D') - 12);
}

TEST_F(PatternAlignment, EveryPairOfOccurrencesIsExtended) {
  workspace->gap_x_dropoff = 40;
  ASSERT_EQ(compile("C-x-H"), 0);
  testing::Letters query = encode("WWWWCAHWWWWKKKKKCDHKKKKK");
  testing::Letters subject = encode("DDDDWWWWCDHWWWWDDDD-");
  QuorlSequenceBlk query_blk{}, subject_blk{};
  query_blk.sequence = query.data();
  query_blk.length = static_cast<int32_t>(query.size());
  subject_blk.sequence = subject.data();
  // The closing dash does not belong to the subject: 20 letters are encoded, 19 are searched.
  subject_blk.length = static_cast<int32_t>(subject.size()) - 1;
  QuorlQueryInfo* info = QuorlQueryInfoNew(kPhiQuorlp, 1);
  info->contexts[0].query_length = query_blk.length;
  info->pattern_info = SPHIQueryInfoNew();
  QuorlSeqLoc* whole = QuorlSeqLocNew(nullptr, 0, query_blk.length - 1);
  ASSERT_EQ(PHIGetPatternOccurrences(blk, &query_blk, whole, false, info), 2);

  QuorlInitHitList hits;
  const LookupTableWrap lookup{eProteinPatternTable, blk, nullptr};
  PHIQuorlWordFinder({.lookup_wrap = &lookup}, &subject_blk, &hits, nullptr);
  // The hit stands for the occurrence in the subject alone. Pairing it with the two in the query
  // is left to the gapped stage.
  ASSERT_EQ(hits.hits.size(), 1u);
  QuorlHitSavingOptions hit_options{};
  QuorlHitSavingParameters hit_params{};
  hit_params.options = &hit_options;
  hit_params.cutoff_min = 50;
  QuorlGappedStats stats{};
  Quorl_HSPList* list = nullptr;
  const SearchStage stage{kPhiQuorlp, &query_blk, info, &score_params, &ext_params, &hit_params};
  PHIGetGappedScore(stage, &subject_blk, workspace, &hits, &list, &stats);
  EXPECT_EQ(stats.gapped_extensions, 2);
  // Both pairs are extended, but CDH at 16 of the query has K on either side where the subject has
  // W, and stays below the cutoff of 50. CAH at 4 matches eight W of 11 each, which gives 88.
  ASSERT_EQ(list->hsp_count, 1);
  EXPECT_EQ(list->hsps[0]->score, 8 * 11);
  EXPECT_EQ(list->hsps[0]->query.end, 11);
  EXPECT_EQ(list->hsps[0]->subject.offset, 4);
  EXPECT_EQ(list->hsps[0]->pattern_info->index, 0);
  EXPECT_EQ(list->hsps[0]->pattern_info->length, 3);
  Quorl_HSPListFree(list);
  QuorlSeqLocFree(whole);
  QuorlQueryInfoFree(info);
}

}  // namespace
}  // namespace quorl
