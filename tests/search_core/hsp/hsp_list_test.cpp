/*
 * Sends small handmade HSPs through the operations on a list, then whole lists through those on a
 * hit list, and compares the scores or ordinal ids that remain, in order. Positions and e-values
 * are chosen so that one rule alone decides the outcome. A list that has been merged into another
 * or inserted into results belongs to its receiver, so the tests free only the combined list or
 * the results.
 */
#include "search_core/hsp/hsp_list.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <span>

#include "runtime/threads/workers.h"
#include "search_core/engine/options.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/stats/score_block.h"
#include "tests/search_core/hsp/hsp_fixture.h"

namespace quorl {
namespace {

using testing::Box;
using testing::new_hsp;
using testing::new_list;
using testing::scores;
using Scores = std::vector<int32_t>;

TEST(HspListTest, AFullListKeepsItsBest) {
  Quorl_HSPList* list =
      new_list(1, {{5, 0, 1, 0, 1}, {9, 0, 1, 0, 1}, {7, 0, 1, 0, 1}, {8, 0, 1, 0, 1}}, 3);
  // The same again takes the place of the one that is there.
  Quorl_HSP* seven = new_hsp({7, 0, 1, 0, 1});
  // The limit of 3 has already pushed out the 5, which leaves 9, 8 and 7.
  Quorl_HSPListSaveHSP(list, seven);
  Quorl_HSPListSortByScore(list);
  EXPECT_EQ(scores(list), (Scores{9, 8, 7}));
  // Old and new have the same score, so only the pointer tells which of the two stayed.
  EXPECT_EQ(list->hsps[2], seven);
  // After sorting the worst one is still the first to go.
  Quorl_HSPListSaveHSP(list, new_hsp({10, 0, 1, 0, 1}));
  Quorl_HSPListSortByScore(list);
  EXPECT_EQ(scores(list), (Scores{10, 9, 8}));
  Quorl_HSPListFree(list);
}

TEST(HspListTest, EvaluesThatAreNearlyEqualLeaveTheOrderToTheScore) {
  Quorl_HSPList* list = new_list(1, {{5, 0, 1, 0, 1}, {9, 0, 1, 0, 1}, {7, 0, 1, 0, 1}});
  // The e-values of 5 and 9 differ by one part in two million, which sorting treats as equal, so
  // the higher score goes first. The 7 leads with a clearly lower e-value.
  list->hsps[0]->evalue = 1e-10;
  list->hsps[1]->evalue = 1.0000005e-10;
  list->hsps[2]->evalue = 1e-11;
  Quorl_HSPListSortByEvalue(list);
  EXPECT_EQ(scores(list), (Scores{7, 9, 5}));

  QuorlHitSavingOptions options{};
  // The limit lies between those two. Reaping tells apart what sorting does not: 1.0000005e-10
  // goes and 1e-10 stays.
  options.expect_value = 1.00000001e-10;
  Quorl_HSPListReapByEvalue(list, &options);
  EXPECT_EQ(scores(list), (Scores{7, 5}));
  Quorl_HSPListFree(list);
}

TEST(HspListTest, EqualHspsKeepTheirOrderWhenThreadsSortTogether) {
  start_workers(4);
  Quorl_HSPList* list = new_list(1, {});
  for (int32_t i = 0; i < 20001; ++i) {
    // The scores repeat after 101 HSPs, so about 198 share each value. Numbers 0 and 101 both
    // score 0, for example, and have to come out in that order.
    Quorl_HSPListSaveHSP(list, new_hsp({i * 7919 % 101, 0, 1, 0, 1}));
    // Records the order of saving, which the check below needs to recognise equal HSPs that
    // changed places.
    list->hsps[i]->identities = i;
  }
  Quorl_HSPListSortByScore(list);
  const std::span hsps(list->hsps, static_cast<size_t>(list->hsp_count));
  // Looks for a neighbouring pair in which the score rises, or stays equal while the saving number
  // does not grow. Finding none proves the whole order.
  EXPECT_EQ(
      std::ranges::adjacent_find(hsps,
                                 [](const Quorl_HSP* a, const Quorl_HSP* b) {
                                   return a->score < b->score ||
                                          (a->score == b->score && a->identities >= b->identities);
                                 }),
      hsps.end());
  Quorl_HSPListFree(list);
}

TEST(HspListTest, OneHspRemainsAtEachEndpoint) {
  Quorl_HSPList* list = new_list(1, {{50, 10, 60, 10, 60},
                                     {40, 10, 50, 10, 50},           // starts like the first
                                     {30, 20, 60, 20, 60},           // ends like the first
                                     {20, 10, 60, 12, 62},           // neither
                                     {45, 10, 60, 10, 60, 1},        // another context
                                     {35, 10, 60, 10, 60, 0, -1}});  // the subject's minus strand
  // This call has to come first: for a pattern search nothing is removed, so the six are still
  // there for the next one. The result is the number of HSPs left.
  EXPECT_EQ(Quorl_HSPListPurgeHSPsWithCommonEndpoints(kPhiQuorlp, list), 6);
  // The 40 and the 30 give way to the 50. The 20 shares only its query positions with it, and that
  // is not enough.
  EXPECT_EQ(Quorl_HSPListPurgeHSPsWithCommonEndpoints(kQuorlp, list), 4);
  Quorl_HSPListSortByScore(list);
  EXPECT_EQ(scores(list), (Scores{50, 45, 35, 20}));
  Quorl_HSPListFree(list);
}

TEST(HspListTest, AppendingKeepsTheBestOfBoth) {
  Quorl_HSPList* combined = nullptr;
  Quorl_HSPList* list = new_list(1, {{5, 0, 1, 0, 1}, {9, 0, 1, 0, 1}});
  // With nothing combined so far, the list is taken over and the caller's pointer cleared.
  Quorl_HSPListAppend(&list, &combined, 3);
  EXPECT_EQ(list, nullptr);
  list = new_list(1, {{7, 0, 1, 0, 1}, {6, 0, 1, 0, 1}});
  Quorl_HSPListAppend(&list, &combined, 3);
  EXPECT_EQ(list, nullptr);
  EXPECT_EQ(scores(combined), (Scores{9, 7, 6}));
  list = new_list(1, {});
  Quorl_HSPListAppend(&list, &combined, 3);
  // An empty list is not taken over, so it is still the caller's to free.
  EXPECT_NE(list, nullptr);
  Quorl_HSPListFree(list);
  Quorl_HSPListFree(combined);
}

// An HSP that was cut by the end of a chunk continues in the next one.
TEST(HspListTest, ChunksJoinWithinTenDiagonals) {
  for (const int32_t distance : {9, 10}) {
    // The 50 lies on diagonal 1900 - 100 = 1800 and ends at 2000, where the overlap of 100 after
    // chunk_start ends. The 70 starts on 1950 - 150 - distance, which is 1791 or 1790.
    Quorl_HSPList* combined = new_list(1, {{50, 100, 200, 1900, 2000}, {60, 0, 50, 100, 150}});
    Quorl_HSPList* next =
        new_list(1, {{70, 150 + distance, 300, 1950, 2090 + distance}, {20, 0, 50, 5000, 5050}});
    const int32_t chunk_start = 1900;
    Quorl_HSPListsMerge(&next, &combined, INT32_MAX, &chunk_start, INT32_MIN, 100);
    if (distance == 9) {
      // The joined HSP spans both parts but has the higher of their scores, not the sum of 120,
      // and keeps the seed of the part that scored it.
      EXPECT_EQ(scores(combined), (Scores{70, 60, 20}));
      EXPECT_EQ(combined->hsps[0]->query.offset, 100);
      EXPECT_EQ(combined->hsps[0]->query.end, 300);
      EXPECT_EQ(combined->hsps[0]->subject.offset, 1900);
      EXPECT_EQ(combined->hsps[0]->subject.seed, 1950);
    } else {
      EXPECT_EQ(scores(combined), (Scores{70, 60, 50, 20}));
    }
    Quorl_HSPListFree(combined);
  }
}

// Where a frame shift lies in the overlap, the frames before and after it have the same positions.
TEST(HspListTest, ChunksJoinOnlyWithinAFrameOfTheSubject) {
  Quorl_HSPList* combined = new_list(1, {{50, 100, 200, 100, 200, 0, 1}});
  // Both new HSPs lie on the diagonal of the old one, so only the frame decides which of them may
  // join it.
  Quorl_HSPList* next =
      new_list(1, {{70, 150, 300, 150, 300, 0, 2}, {60, 150, 300, 150, 300, 0, 1}});
  const int32_t chunk_start = 150;
  Quorl_HSPListsMerge(&next, &combined, INT32_MAX, &chunk_start, 1, 100);
  EXPECT_EQ(scores(combined), (Scores{70, 60}));
  // The start at 100 shows that the 60 has absorbed the 50; the 70 in frame 2 stands alone.
  EXPECT_EQ(combined->hsps[1]->query.offset, 100);
  Quorl_HSPListFree(combined);
}

// The second one goes on in the next chunk, and begins where the first one ends.
TEST(HspListTest, NeighboursWithoutGapsStayApart) {
  Quorl_HSPList* combined = new_list(1, {{50, 50, 100, 1904, 1954}, {47, 100, 147, 1953, 2000}});
  // The 400 starts where the 47 does and replaces it, and the two equal 50s become one. The 50 is
  // only one diagonal away from the 400, but ends at query position 100 where the other begins.
  Quorl_HSPList* next = new_list(1, {{400, 100, 500, 1953, 2353}, {50, 50, 100, 1904, 1954}});
  const int32_t chunk_start = 1900;
  Quorl_HSPListsMerge(&next, &combined, INT32_MAX, &chunk_start, INT32_MIN, 100);
  EXPECT_EQ(scores(combined), (Scores{400, 50}));
  // Had the 50 been joined as well, this would be 50.
  EXPECT_EQ(combined->hsps[0]->query.offset, 100);
  EXPECT_EQ(combined->hsps[0]->query.end, 500);
  Quorl_HSPListFree(combined);
}

TEST(HspListTest, ScalingLeavesTheSharedStatisticsAlone) {
  QuorlScoreBlk sbp(11, 1);
  sbp.kbp_gap_std.assign(1, {0.267, 0.041, std::log(0.041), 0.14, 0});
  sbp.kbp_gap = sbp.kbp_gap_std;
  QuorlQueryInfo* info = QuorlQueryInfoNew(kQuorlp, 1);
  info->contexts[0].search_space = 1000000;
  Quorl_HSPList* list = new_list(1, {{60, 0, 1, 0, 1}});
  Quorl_HSPListGetEvalues(info, list, true, &sbp, 0, 1);
  const double evalue = list->hsps[0]->evalue;
  // The e-value is K times the search space times exp(-Lambda * score), here about 0.0045.
  EXPECT_NEAR(evalue, 0.041 * 1000000 * std::exp(-0.267 * 60), 1e-9);
  list->hsps[0]->score *= 32;
  // With the score at 60 * 32 = 1920 and Lambda divided by 32, the exponent is again 16.02, so the
  // e-value must not change.
  Quorl_HSPListGetEvalues(info, list, true, &sbp, 0, 32);
  EXPECT_DOUBLE_EQ(list->lowest_evalue, evalue);
  // The block is shared, so a divided Lambda left behind would spoil later calculations.
  EXPECT_EQ(sbp.kbp_gap[0].Lambda, 0.267);
  Quorl_HSPListFree(list);
  QuorlQueryInfoFree(info);
}

TEST(HspListTest, RoundedScoresAreSortedAnew) {
  QuorlScoreBlk sbp(11, 1);
  sbp.round_down = true;
  Quorl_HSPList* list =
      new_list(1, {{61, 0, 30, 500, 530}, {60, 0, 30, 100, 130}, {71, 0, 40, 900, 940}});
  // Odd scores go down to the next even one: 61 becomes 60 and 71 becomes 70. The former 61 now
  // ties with the 60.
  Quorl_HSPListAdjustOddQuorlnScores(list, true, &sbp);
  EXPECT_EQ(scores(list), (Scores{70, 60, 60}));
  // Among equal scores the lower subject offset goes first, so the HSP at 100 overtakes the one at
  // 500 that used to be ahead.
  EXPECT_EQ(list->hsps[1]->subject.offset, 100);
  Quorl_HSPListFree(list);
}

// Sets the e-value on the HSP only, not the lowest_evalue of the list.
Quorl_HSPList* subject_with_evalue(int32_t oid, double evalue, int32_t score) {
  Quorl_HSPList* list = new_list(oid, {{score, 0, 1, 0, 1}});
  list->hsps[0]->evalue = evalue;
  return list;
}

std::vector<int32_t> subjects(const Quorl_HitList* hit_list) {
  std::vector<int32_t> oids;
  for (int32_t i = 0; i < hit_list->list_count; ++i) oids.push_back(hit_list->lists[i]->oid);
  return oids;
}

// Threads deliver their subjects in any order.
TEST(HitListTest, WhatAFullHitListKeepsDoesNotDependOnTheOrderOfArrival) {
  // Has to start out sorted, as std::next_permutation stops after the last order in sequence; only
  // so are all 5,040 tried.
  std::vector<int32_t> order{0, 1, 2, 3, 4, 5, 6};
  do {
    Quorl_HSPResults* results = Quorl_HSPResultsNew(1);
    for (const int32_t oid : order) {
      // Subjects 4 and 0 win by e-value and 3 by its score of 51. Subjects 1, 2 and 5 tie in both,
      // and the last of the four places goes to the highest ordinal id.
      const double evalues[] = {1e-5, 1e-3, 1e-3, 1e-3, 1e-9, 1e-3, 5};
      const int32_t of_score[] = {40, 50, 50, 51, 90, 50, 20};
      Quorl_HSPResultsInsertHSPList(results, subject_with_evalue(oid, evalues[oid], of_score[oid]),
                                    4);
    }
    Quorl_HSPResultsSortByEvalue(results);
    ASSERT_EQ(subjects(results->hit_lists[0]), (std::vector<int32_t>{4, 0, 3, 5}));
    Quorl_HSPResultsFree(results);
  } while (std::next_permutation(order.begin(), order.end()));
}

TEST(HitListTest, CullingDropsWhatABetterHspCovers) {
  QuorlQueryInfo* info = QuorlQueryInfoNew(kQuorlp, 2);
  Quorl_HSPResults* results = Quorl_HSPResultsNew(2);
  // Both queries get the same hits, so culling has to work on each by itself to give the same
  // answer twice.
  for (const int32_t query : {0, 1}) {
    const auto add = [&](int32_t oid, double evalue, const Box& box) {
      Quorl_HSPList* list = new_list(oid, {box});
      list->query_index = query;
      list->hsps[0]->evalue = evalue;
      Quorl_HSPResultsInsertHSPList(results, list, 100);
    };
    add(2, 1e-5, {60, 20, 80, 0, 60});  // inside the next
    add(1, 1e-9, {90, 10, 90, 0, 80});
    add(3, 1e-4, {50, 5, 80, 0, 75});  // reaches out of it
  }
  // With a limit of 1, a single better HSP around the query range is enough to drop a hit, even
  // from another subject. Subject 2 at 20 to 80 lies within 10 to 90; subject 3 starts at 5 and
  // stays.
  Quorl_HSPResultsPerformCulling(results, info, 1, 100);
  for (const int32_t query : {0, 1}) {
    EXPECT_EQ(subjects(results->hit_lists[query]), (std::vector<int32_t>{1, 3}));
  }
  Quorl_HSPResultsFree(results);
  QuorlQueryInfoFree(info);
}

TEST(HitListTest, PatternHitsAreSplitByOccurrence) {
  SPHIQueryInfo* pattern = SPHIQueryInfoNew();
  pattern->count = 2;
  Quorl_HSPResults* results = Quorl_HSPResultsNew(1);
  Quorl_HSPList* list = new_list(3, {{9, 0, 1, 0, 1}, {8, 0, 1, 0, 1}, {7, 0, 1, 0, 1}});
  for (int32_t i = 0; i < 3; ++i) {
    // Belongs to the HSP from here on, as the test does not free it.
    list->hsps[i]->pattern_info =
        static_cast<QuorlHSPPatternInfo*>(std::calloc(1, sizeof(QuorlHSPPatternInfo)));
    // The first and third HSP belong to occurrence 0, the second to occurrence 1.
    list->hsps[i]->pattern_info->index = i % 2;
  }
  Quorl_HSPResultsInsertHSPList(results, list, 10);
  Quorl_HSPResults** split = PHIQuorl_HSPResultsSplit(results, pattern);
  EXPECT_EQ(scores(split[0]->hit_lists[0]->lists[0]), (Scores{9, 7}));
  EXPECT_EQ(scores(split[1]->hit_lists[0]->lists[0]), (Scores{8}));
  EXPECT_EQ(split[1]->hit_lists[0]->lists[0]->oid, 3);
  // The parts, the array that holds them and the original results are released separately.
  Quorl_HSPResultsFree(split[0]);
  Quorl_HSPResultsFree(split[1]);
  std::free(split);
  Quorl_HSPResultsFree(results);
  SPHIQueryInfoFree(pattern);
}

}  // namespace
}  // namespace quorl
