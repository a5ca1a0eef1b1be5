/*
 * Checks how chains of alignments are sorted, grouped, measured and merged. Sorting relinks the
 * alignments and returns a new head, so the old pointer must be given up without freeing it.
 * Merging changes the first alignment or list in place, and for lists leaves in the second what
 * could not be joined. Expected values are mostly lengths, chosen so that they tell the alignments
 * apart.
 */
#include <gtest/gtest.h>

#include "align/alignment_access.h"
#include "align/measure/identity.h"
#include "align/measure/pair_merge.h"
#include "align/measure/selection.h"
#include "align/measure/sorting.h"
#include "align/measure/summary.h"
#include "align/scores.h"
#include "tests/align/random_alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// A score of 0 means that the alignment gets no scores at all, so the e-value is ignored too.
SeqAlign* pair(int32_t a, int32_t b, int32_t length, int32_t score = 0, double evalue = 0) {
  SeqAlign* align = make_dense({"q", "s"}, {a, b}, {length}, {1, 1});
  if (score == 0) return align;
  align->score = make_score("score", score, make_score("e_value", 0));
  // The e-value is made as a whole number and then changed to a real one. Its choice has to change
  // along with the value, as it tells which member is valid.
  align->score->next->choice = SCORE_REAL;
  align->score->next->value.real_value = evalue;
  return align;
}
std::vector<int32_t> lengths_of(const SeqAlign* aligns) {
  std::vector<int32_t> lengths;
  for (const SeqAlign& align : each(aligns)) lengths.push_back(SeqAlignLength(&align));
  return lengths;
}

TEST(SortedLists, ComeInEachOrder) {
  OwnedAlign list = list_of({pair(50, 0, 10, 70, 1e-5), pair(0, 0, 30, 90, 1e-20),
                             pair(20, 0, 20, 10, 0.1), pair(30, 0, 5)});
  // The sorted chain consists of the same alignments, so the owner has to let go before it takes
  // the new head. A reset alone would free what was just sorted.
  const auto order = [&](SeqAlign* sorted) {
    list.release();
    list.reset(sorted);
    return lengths_of(sorted);
  };
  using Lengths = std::vector<int32_t>;
  EXPECT_EQ(order(SeqAlignSortByLength(list.get())), (Lengths{30, 20, 10, 5}));
  // The starts on the first sequence are 0, 20, 30 and 50.
  EXPECT_EQ(order(SeqAlignSortByStart(list.get(), 0)), (Lengths{30, 20, 5, 10}));
  // The alignment without scores comes last. In the order by e-value, too, a missing value is not
  // taken for a perfect 0.
  EXPECT_EQ(order(SeqAlignSortByScore(list.get())), (Lengths{30, 10, 20, 5}));
  EXPECT_EQ(order(SeqAlignSortByEvalue(list.get())), (Lengths{30, 10, 20, 5}));
  EXPECT_EQ(order(SeqAlignSortByRegion(list.get(), 0)), (Lengths{30, 20, 5, 10}));
  int32_t score;
  EXPECT_EQ(SeqAlignLength(find_best_align(list.get(), &score)), 30);
  EXPECT_EQ(score, 90);
  EXPECT_EQ(find_best_align(nullptr, &score), nullptr);
  // The owner has already let go of the old chain, so the three that were not chosen are left to
  // the function.
  EXPECT_EQ(order(SelectLongestSeqAlign(list.get())), (Lengths{30}));
}

TEST(AlignmentSets, HoldRunsOfTheSamePair) {
  const auto named = [](const char* a, const char* b) { return make_dense({a, b}, {0, 0}, {4}); };
  // The merge takes over the list, hence the release. The sets own the alignments from then on.
  const OwnedAlign sets(SeqAlignSameIdMerge(
      list_of({named("x", "y"), named("x", "y"), named("x", "z"), named("w", "y")}).release()));
  std::vector<int32_t> sizes;
  for (const SeqAlign& set : each(sets.get())) {
    sizes.push_back(SeqAlignCount(static_cast<const SeqAlign*>(set.segs)));
  }
  EXPECT_EQ(sizes, (std::vector<int32_t>{2, 1, 1}));
}

TEST(LongestSegments, AreTheFirstOfOneAndTheLastOfMany) {
  const OwnedAlign list = list_of({make_dense({"q", "s"}, {0, 0, 9, 7, 20, -1}, {5, 5, 9}),
                                   make_dense({"q", "s"}, {30, 40}, {5})});
  // The segment of 9 doesn't count, as the second row has a gap there. Of the two segments of 5
  // the first is taken; over the whole list, the last of equal length.
  EXPECT_EQ(SeqAlignLongestSegment(list.get())->start1, 0);
  EXPECT_EQ(SeqAlignListLongestSegment(list.get())->start1, 30);
  const OwnedAlign gaps(make_dense({"q", "s"}, {0, -1}, {5}));
  EXPECT_FALSE(SeqAlignLongestSegment(gaps.get()));
  // Counts the residues beside the gap, not the number of gaps.
  EXPECT_EQ(SeqAlignGapCount(list.get()), 9);
}

TEST(Alignabilities, AreSharesOfTheOverlap) {
  const OwnedEntry q = make_sequence("lcl|q", "ACGTACGTAC"),
                   s = make_sequence("lcl|s", "GTACGTACGA");
  const OwnedAlign align(pair(2, 0, 8));
  // From position 2 on, q reads GTACGTAC, just like the first eight letters of s. The last two of
  // s lie beyond the end of q and don't belong to the overlap.
  const Alignability whole = SeqAlignAlignability(align.get(), sequence_of(q), sequence_of(s));
  EXPECT_EQ(whole.overlap_len, 8);
  EXPECT_EQ(whole.counts.matches, 8);
  EXPECT_EQ(whole.percent, 100);
  const OwnedLocation first(interval("lcl|q", 0, 9)), second(interval("lcl|s", 4, 9));
  // The alignment covers 0 to 7 of s, of which the second location leaves 4 to 7.
  EXPECT_EQ(AlignabilityByLoc(align.get(), first.get(), second.get()).overlap_len, 4);
  // The two short ones have no matches, as ACG faces GTA. The best alignment and the whole list
  // therefore both give 8.
  const OwnedAlign list = list_of({pair(0, 0, 3), pair(2, 0, 8), pair(0, 0, 2)});
  EXPECT_EQ(BestSeqAlignStats(list.get(), sequence_of(q), sequence_of(s))->matches, 8);
  const SalpStatsResults summary =
      SeqAlignListGlobalStats(list.get(), {.count_mismatches = true}, nullptr, nullptr);
  EXPECT_EQ(summary.identity.matches, 8);
}

TEST(PairMerge, JoinsListsWhereTheyShareMost) {
  const OwnedAlign first = list_of({pair(100, 100, 100)});
  SeqAlign* second = list_of({pair(500, 100, 30), pair(150, 150, 150)}).release();
  // Both lists cover 180 to 199 of the first sequence, but these 20 residues are too few to join
  // them.
  EXPECT_FALSE(MergeTwoAlignList(first.get(), &second, {180, 199}, 0));  // 20 residues
  // The second alignment shares 150 to 199 with the first list and extends it to 299, which makes
  // 200. The one at 500 remains in the second list, and the caller has to free it.
  EXPECT_TRUE(MergeTwoAlignList(first.get(), &second, {0, 999}, 0));
  EXPECT_EQ(lengths_of(first.get()), std::vector<int32_t>{200});
  EXPECT_EQ(lengths_of(second), std::vector<int32_t>{30});
  SeqAlignSetFree(second);
  const OwnedAlign minus(make_dense({"q", "s"}, {10, 50}, {10}, {1, 2}));
  const auto& dense = *static_cast<const DenseSeg*>(minus->segs);
  // On the minus strand the second row runs down from 59, so position 12, two behind the start,
  // meets 59 - 2. The last argument names the row that the position is on.
  EXPECT_EQ(find_matching_position(dense, 12, 0), 57);
  EXPECT_EQ(find_matching_position(dense, 57, 1), 12);
  EXPECT_EQ(find_matching_position(dense, 20, 0), kNone);
}

TEST(PairMerge, GoesOnWithTheOneThatReachesFurtherOnTheFirstSequence) {
  // The first has 30 columns but ends at 9 on q; the second has only 16 and reaches 15. Reach on q
  // decides, not length.
  const OwnedAlign first(make_dense({"q", "s"}, {0, 0, -1, 10}, {10, 20}, {1, 1, 1, 1})),
      second(make_dense({"q", "s"}, {0, 0, 10, -1}, {10, 6}, {1, 1, 1, 1}));
  ASSERT_TRUE(merge_two_align(first.get(), second.get(), {0, 99}, 0));
  EXPECT_EQ(lengths_of(first.get()), std::vector<int32_t>{16});
  // Covers 2 to 6 of q, inside what is already aligned, so the merge succeeds and changes nothing.
  const OwnedAlign inner(pair(2, 2, 5));
  ASSERT_TRUE(merge_two_align(first.get(), inner.get(), {0, 99}, 0));
  EXPECT_EQ(lengths_of(first.get()), std::vector<int32_t>{16});
}

TEST(ScoreChains, AreCopiedWhole) {
  Owned<Score, ScoreSetFree> scores(make_score("score", 5));
  const Owned<Score, ScoreSetFree> other(make_score("bits", 6));
  Score* chain = scores.get();
  // The addition goes to the end, so the head stays the one that `scores` owns and the whole chain
  // is freed with it.
  ScoreDupAdd(&chain, other.get());
  const Owned<Score, ScoreSetFree> copy(ScoreListDup(chain));
  ASSERT_NE(copy->next, nullptr);
  EXPECT_STREQ(copy->next->id->str, "bits");
  EXPECT_EQ(copy->next->value.int_value, 6);
  EXPECT_EQ(copy->next->next, nullptr);
}

}  // namespace
}  // namespace quorl
