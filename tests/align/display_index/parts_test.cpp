/*
 * Checks operations that cut, copy, filter or shrink alignments, and that what remains is intact
 * and still answers queries. Random tables serve for cutting out columns and deleting rows, while
 * the fixture collects scored pairs of "a" and "b" and hands them to a parent. A parent is then
 * indexed or filtered by score, which may give back rejected pairs that have to be freed. Other
 * tests change the list of children that an index uses and have the rest deleted, or compare
 * copies with their source after that has changed.
 */
#include <gtest/gtest.h>

#include "align/display_index/build.h"
#include "align/display_index/copies.h"
#include "align/display_index/gapped_diagonals.h"
#include "align/display_index/index_dump.h"
#include "align/display_index/pairwise_sets.h"
#include "align/display_index/sub_alignment.h"
#include "align/scores.h"
#include "tests/align/display_index/indexed_sets.h"

namespace quorl {
namespace {

TEST(DisplayIndexParts, KeepTheirColumnsAndLoseOnlyTheDeletedRow) {
  std::mt19937 random(11);
  for (int round = 0; round < 200; ++round) {
    const SegmentTable table = random_table(random, 3, 1 + up_to(random, 9));
    Columns columns = columns_of(table);
    const OwnedAlign align(align_of(table));
    ASSERT_TRUE(AlnMgrIndexSingleChildSeqAlign(align.get()));
    const int32_t last = int32_t(columns.size()) - 1;
    const int32_t from = up_to(random, last), to = from + up_to(random, last - from);
    const OwnedAlign part(AlnMgrGetSubAlign(align.get(), from, to));
    ASSERT_NE(part, nullptr);
    // Copied now, because the columns are cut down further below to follow the deleted row.
    const Columns expected(columns.begin() + from, columns.begin() + to + 1);
    EXPECT_EQ(columns_of(part.get()), expected);
    // The same range goes through diagonals and back into one dense segment list, and must not
    // lose or reorder columns. The alignment made here owns the diagonals.
    const OwnedAlign diagonals(
        make_align(SEGS_DENDIAG, 3, AlnMgrSeqAlignToDDP(align.get(), from, to)));
    const Owned<DenseSeg, DenseSegFree> dense(
        DenseDiagToGlobalDenseSeg(static_cast<const DenseDiag*>(diagonals->segs)));
    EXPECT_EQ(columns_of(SegmentTable(*dense)), expected);

    const int32_t row = 1 + up_to(random, 2);
    ASSERT_TRUE(AlnMgrDeleteNthRow(align.get(), row));
    for (auto& column : columns) column.erase(column.begin() + row - 1);
    // A column that only the deleted row had residues in would now be gaps throughout, so it has
    // to go: (gap, gap, 7) without row 3 leaves nothing.
    std::erase_if(columns,
                  [](const auto& column) { return column[0] == kGap && column[1] == kGap; });
    EXPECT_EQ(columns_of(align.get()), columns);
    EXPECT_FALSE(AlnMgrDeleteNthRow(align.get(), 1));  // two are the least
  }
  // Five columns end at 4, so a range up to 5 is refused, not cut short.
  EXPECT_EQ(AlnMgrGetSubAlign(OwnedAlign(make_dense({"a", "b"}, {0, 0}, {5})).get(), 3, 5),
            nullptr);
  const OwnedAlign damaged(make_dense({"a", "b", "c"}, {0, 0, 0, 5, 5, 5}, {5, -2}));
  EXPECT_FALSE(AlnMgrDeleteNthRow(damaged.get(), 1));
}

TEST(DisplayIndexParts, GoWithTheLastChild) {
  const OwnedAlign set = set_of({make_dense({"a", "b"}, {0, 0}, {5})});
  ASSERT_TRUE(AlnMgrIndexSeqAlign(set.get()));
  // A pair can't do without one of its two rows, so the child goes too. The set is then empty: it
  // can't be indexed again and has no number of rows.
  ASSERT_TRUE(AlnMgrDeleteNthRow(set.get(), 2));
  EXPECT_FALSE(AlnMgrReIndexSeqAlign(set.get()));
  EXPECT_EQ(AlnMgrGetNumRows(set.get()), kNone);
}

// Collects pairs of "a" and "b", each 20 columns long in one segment. Releasing the list passes
// them to a parent and leaves the builder ready for more.
class PairsWithScores : public ::testing::Test {
 protected:
  void add(int32_t a, int32_t b, int32_t score, uint8_t strand = STRAND_PLUS) {
    SeqAlign* pair = make_dense({"a", "b"}, {a, b}, {20}, {STRAND_PLUS, strand});
    pair->score = make_score("score", score);
    pairs_.append(pair);
  }
  ListBuilder<SeqAlignSetFree, SeqAlign> pairs_;
};

TEST_F(PairsWithScores, KeepTheBestAndWhatGoesWithIt) {
  add(200, 200, 50);
  add(100, 100, 90);
  add(110, 300, 40);  // over the best one on the first sequence
  add(300, 110, 30);  // crosses it
  add(400, 400, 80, STRAND_MINUS);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  // Only scores count here: 90 and 80 are taken, best first, although the second is on the other
  // strand. The result is a separate copy, so the parent still has all five pairs.
  const OwnedAlign best(AlnMgrDupTopNByScore(parent.get(), 2));
  ASSERT_NE(best, nullptr);
  EXPECT_EQ(SegmentTable(*dense_of(best.get())).cell(0, 0).start, 100);
  EXPECT_EQ(SegmentTable(*dense_of(best->next)).cell(0, 0).start, 400);
  EXPECT_EQ(best->next->next, nullptr);

  RejectedPairs rejected;
  // With an overlap of 2 allowed, the pair of score 90 decides. The minus strand pair doesn't go
  // with it, and two others share 10 residues with it, 110 to 119, one on "a" and one on "b". The
  // pair at 200 lies behind it on both and stays.
  ASSERT_TRUE(AlnMgrMakeMultipleByScore(parent.get(), 2, &rejected));
  EXPECT_EQ(rejected.on_other_strand.size(), 1u);
  EXPECT_EQ(rejected.over_master.size(), 1u);
  EXPECT_EQ(rejected.over_other.size(), 1u);
  // The counts are taken first, as this frees the rejected pairs. Those that the index uses aren't
  // among them.
  rejected.free();
  const AMAlignIndex* index = parent_index(parent.get());
  ASSERT_NE(index, nullptr);
  ASSERT_EQ(index->saps.size(), 2u);
  EXPECT_EQ(SegmentTable(*dense_of(index->saps[0])).cell(0, 0).start, 100);
  EXPECT_EQ(SegmentTable(*dense_of(index->saps[1])).cell(0, 0).start, 200);
}

TEST_F(PairsWithScores, StandForThemselvesWhenTheyAreLeftAlone) {
  add(100, 100, 90);
  add(110, 110, 50);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  RejectedPairs rejected;
  // The pairs share 110 to 119 and no overlap is allowed, so only the better one stays. The parent
  // then no longer counts as a set of parts, but still has both rows.
  ASSERT_TRUE(AlnMgrMakeMultipleByScore(parent.get(), 0, &rejected));
  rejected.free();
  EXPECT_FALSE(AlnMgrIsSAPDiscAli(parent.get()));
  EXPECT_EQ(AlnMgrGetNumRows(parent.get()), 2);
}

// The columns that one pair needs for its insertion go with it.
TEST_F(PairsWithScores, TakeNoColumnsOfOthersWithThem) {
  const auto indexed = [this] {
    add(100, 100, 90);
    // Has the same 20 residues of "a" as the first pair, with 3 more of "b" after the tenth.
    // Merged on "a", that makes 23 columns.
    SeqAlign* other = make_dense({"a", "b"}, {100, 300, -1, 310, 110, 313}, {10, 3, 10});
    other->score = make_score("score", 50);
    pairs_.append(other);
    OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
    // The lambda returns a value, which rules out ASSERT macros in it.
    EXPECT_TRUE(AlnMgrIndexSeqAlign(parent.get()));
    EXPECT_EQ(AlnMgrGetAlnLength(parent.get(), false), 23);
    return parent;
  };
  // One segment of 20 columns means that nothing is left of the 3 that the other pair inserted.
  const auto is_whole = [](const SeqAlign* pair) {
    return pair && dense_of(pair)->numseg == 1 && dense_of(pair)->lens[0] == 20;
  };
  OwnedAlign parent = indexed();
  EXPECT_TRUE(is_whole(OwnedAlign(AlnMgrDupTopNByScore(parent.get(), 1)).get()));
  EXPECT_TRUE(
      is_whole(OwnedAlign(AlnMgrCopyAndIndexSingleAlignment(children_of(parent.get()))).get()));
  RejectedPairs rejected;
  ASSERT_TRUE(AlnMgrMakeMultipleByScore(parent.get(), 0, &rejected));
  rejected.free();
  EXPECT_TRUE(is_whole(children_of(parent.get())));

  // Each operation changes the parent, so each gets a fresh one; assigning it frees the one
  // before.
  parent = indexed();
  AMFreeAllIndexes(parent.get());
  EXPECT_TRUE(is_whole(children_of(parent.get())));
  parent = indexed();
  ASSERT_TRUE(AlnMgrDeleteNthRow(parent.get(), 3));
  EXPECT_TRUE(is_whole(children_of(parent.get())));
  parent = indexed();
  // A child that the index no longer lists is hidden. Here it is the pair with the insertion, and
  // deleting it must take its 3 columns along.
  parent_index(parent.get())->saps.pop_back();
  ASSERT_TRUE(AlnMgrDeleteHidden(parent.get()));
  EXPECT_TRUE(is_whole(children_of(parent.get())));
}

TEST(DisplayIndexParts, OfDiagonalsHaveTheirOwnScores) {
  DenseDiag* first = nullptr;
  // Start and score are the same number, so the start tells which diagonal was chosen. Each is put
  // in front, which leaves 50 in the middle of the chain.
  for (const int32_t score : {20, 50, 30}) {
    DenseDiag* diagonal = DenseDiagNew();
    diagonal->dim = 2;
    diagonal->id = ids_of({"a", "b"});
    diagonal->starts = array_of<int32_t>({score, score});
    diagonal->len = 5;
    diagonal->scores = make_score("score", score);
    diagonal->next = first;
    first = diagonal;
  }
  const OwnedAlign align(make_align(SEGS_DENDIAG, 2, first));
  // A score for the whole alignment, higher than any of its diagonals; it must not stand in for
  // theirs.
  align->score = make_score("score", 100);
  const OwnedAlign best(AlnMgrDupTopNByScore(align.get(), 1));
  ASSERT_NE(best, nullptr);
  EXPECT_EQ(dense_of(best.get())->starts[0], 50);
}

// With an overlap that is allowed, the pairs still have one row for each sequence.
TEST_F(PairsWithScores, FollowEachOtherAlongTheMaster) {
  add(100, 100, 90);
  add(115, 118, 50);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  RejectedPairs rejected;
  // The pairs share 115 to 119 on "a", exactly the 5 allowed, and 118 to 119 on "b".
  ASSERT_TRUE(AlnMgrMakeMultipleByScore(parent.get(), 5, &rejected));
  EXPECT_EQ(AlnMgrGetNumRows(parent.get()), 2);
  EXPECT_EQ(AlnMgrGetNumAlnBlocks(parent.get()), 2);
  // Position 117 is in both blocks. From the start it is found in column 17; when the search
  // begins at column 18, it is found in the second block, at 20 + 117 - 115.
  EXPECT_EQ(AlnMgrMapBioseqToSeqAlign(parent.get(), 117, 1), 17);
  EXPECT_EQ(AlnMgrMapBioseqToSeqAlign(parent.get(), 117, 1, 18), 22);
}

TEST_F(PairsWithScores, LoseWhatContradictsTheBest) {
  add(100, 100, 90);
  add(200, 200, 50);
  add(300, 50, 40);
  add(400, 400, 30, STRAND_MINUS);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  RejectedPairs rejected;
  // The pair at 300 overlaps nothing, but on "b" its 50 to 69 lie before the best pair while on
  // "a" it comes after. The order contradicts, and it is rejected for the other sequence.
  ASSERT_TRUE(AlnMgrRemoveInconsistentFromPairwiseSet(parent.get(), 0, &rejected));
  EXPECT_EQ(rejected.on_other_strand.size(), 1u);
  EXPECT_EQ(rejected.over_other.size(), 1u);
  rejected.free();
  EXPECT_EQ(AlnMgrGetNumAlnBlocks(parent.get()), 2);
}

TEST_F(PairsWithScores, CopiesOfParentsAnswerLikeThem) {
  add(100, 100, 90);
  add(200, 200, 50);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  ASSERT_TRUE(AlnMgrIndexSeqAlign(parent.get()));
  const AMAlignIndex& index = *parent_index(parent.get());
  const Owned<SeqId, SeqIdFree> b(local_id_make("b"));
  // Places in the index count from 1. "b" has a single row through both pairs, so asking for a
  // second one gives kNone.
  EXPECT_EQ(AlnMgrGetNForSap(index, children_of(parent.get())->next), 2);
  EXPECT_EQ(AlnMgrGetSapForSip(index, b.get(), 1), 1);
  EXPECT_EQ(AlnMgrGetSapForSip(index, b.get(), 2), kNone);
  const OwnedAlign copy(AlnMgrCopyIndexedParentSeqAlign(parent.get()));
  ASSERT_NE(copy, nullptr);
  // Two linked alignments of other sequences, which are to become the copied parent.
  const OwnedAlign target(make_dense({"x", "y"}, {0, 0}, {5}));
  target->next = make_dense({"x", "y"}, {0, 0}, {5});
  ASSERT_TRUE(AlnMgrCopyIndexedParentIntoSap(parent.get(), target.get()));
  // Deleted before the copies are asked, so anything they still shared with the source would show.
  ASSERT_TRUE(AlnMgrDeleteChildByPointer(parent.get(), children_of(parent.get())));
  for (SeqAlign* one : {copy.get(), target.get()}) {
    EXPECT_EQ(AlnMgrGetNumRows(one), 2);
    EXPECT_EQ(AlnMgrGetNthSeqRangeInSA(one, 2), (Span{100, 219}));
    // The first block has 20 columns, so column 25 is 5 into the second, which starts at 200.
    EXPECT_EQ(AlnMgrMapToBsqCoords(one, 25, nullptr), 205);
    // The children of a copy must lead to that copy, not to the parent they were copied from.
    EXPECT_EQ(AlnMgrGetParent(children_of(one)), one);
  }
  // A child copied alone belongs to no parent and counts its columns from 0 again.
  const OwnedAlign child(AlnMgrCopyAndIndexSingleAlignment(children_of(copy.get())));
  EXPECT_EQ(AlnMgrGetParent(child.get()), nullptr);
  EXPECT_EQ(AlnMgrMapRowCoords(child.get(), 5, 2), 105);
}

TEST_F(PairsWithScores, AreDumpedWithTheirIndex) {
  add(100, 100, 90);
  add(200, 205, 50);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  ASSERT_TRUE(AlnMgrIndexSeqAlign(parent.get()));
  // Capturing starts right before the dump, so that nothing else gets into the compared text.
  testing::internal::CaptureStdout();
  am_print_seqalign_indexes(parent.get());
  // Two blocks of 20 give 40 columns that begin at 0 and 20; the 80 and 85 residues between them
  // don't count. After the parent come the indexes of both children, each with its own columns
  // from 0.
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "SAT_MASTERSLAVE\nParent info:\nnumbsqs = 2\nnumsaps = 2\nalnsaps = 2\nnumseg = 2\n"
            "Sequence 0: 2 saps\nSequence 1: 2 saps\nStarts: Segmented\n"
            "\nTotal Length: 0 \nAlignment Length: 40\n"
            "lens: 20 20 \naligncoords: 0 20 \nSegments: 0 1 \nSegments: 0 1 \n"
            "Rowsource arrays:\nrow 1  1: 1   2: 1   \nrow 2  1: 2   2: 2   \n"
            "\naligncoords: 0 \nSequence 0:0 \nSequence 1:0 "
            "\naligncoords: 0 \nSequence 0:0 \nSequence 1:0 ");
}

TEST_F(PairsWithScores, AreFreedWhenTheIndexDoesWithoutThem) {
  for (const int32_t start : {0, 100, 200}) add(start, start, 50);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  ASSERT_TRUE(AlnMgrIndexSeqAlign(parent.get()));
  auto& used = parent_index(parent.get())->saps;
  // Leaves the middle pair in the parent but out of the index, which makes it hidden.
  used.erase(used.begin() + 1);
  ASSERT_TRUE(AlnMgrDeleteHidden(parent.get()));
  EXPECT_EQ(SeqAlignCount(children_of(parent.get())), 2);
  EXPECT_EQ(AlnMgrGetNumAlnBlocks(parent.get()), 2);
  // With the middle pair gone, the block at 200 moves up from column 40 to column 20.
  EXPECT_EQ(AlnMgrMapRowCoords(parent.get(), 20, 2), 200);
}

TEST(DisplayIndexParts, AreDiagonalsOfOneRowWithTheOthers) {
  const OwnedAlign align(make_dense({"a", "b", "c"},
                                    {0, 50, 9,    //
                                     5, -1, 14,   //
                                     8, 55, -1},  //
                                    {5, 3, 4}));
  ASSERT_TRUE(AlnMgrIndexSingleChildSeqAlign(align.get()));
  // Row 2 is paired with each other row from column 1 on; -1 stands for the last column.
  const OwnedAlign pairs(AlnMgrGetSubAlignSpecial(align.get(), 2, 1, -1));
  ASSERT_EQ(SeqAlignCount(pairs.get()), 2);
  const auto* diagonal = static_cast<const DenseDiag*>(pairs->segs);
  EXPECT_TRUE(SeqIdMatch(diagonal->id, Owned<SeqId, SeqIdFree>(local_id_make("b")).get()));
  // Column 0 is cut off, so the first diagonal starts one further, at 51 and 1, and has 4 columns.
  // The gap in "b" separates it from the second.
  EXPECT_EQ(std::pair(diagonal->starts[0], diagonal->starts[1]), std::pair(51, 1));
  EXPECT_EQ(diagonal->len, 4);
  ASSERT_NE(diagonal->next, nullptr);
  EXPECT_EQ(std::pair(diagonal->next->starts[0], diagonal->next->starts[1]), std::pair(55, 8));
  // "c" has a gap in the last segment, so its pair with "b" has one diagonal only.
  EXPECT_EQ(static_cast<const DenseDiag*>(pairs->next->segs)->next, nullptr);
}

TEST(DisplayIndexParts, OfAChainGetOneParent) {
  OwnedAlign chain =
      list_of({make_dense({"a", "b"}, {0, 0}, {5}), make_dense({"a", "b"}, {10, 10}, {5})});
  EXPECT_EQ(AlnMgrIndexIndexedChain(chain.get()), nullptr);  // not indexed yet
  // Each alignment of the chain gets its own index first; the parent is built upon these.
  ASSERT_TRUE(AlnMgrIndexLinkedSegs(chain.get()));
  const OwnedAlign parent(AlnMgrIndexIndexedChain(chain.get()));
  ASSERT_NE(parent, nullptr);
  // The parent owns the chain from here on, so the chain's own holder has to let go, or both would
  // free it.
  EXPECT_EQ(AlnMgrGetParent(chain.release()->next), parent.get());
  EXPECT_EQ(AlnMgrGetAlnLength(parent.get(), false), 10);
}

}  // namespace
}  // namespace quorl
