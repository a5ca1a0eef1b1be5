/*
 * Checks queries on indexed alignments against small hand-built ones whose answers can be worked
 * out on paper. A dense alignment lists its starts segment by segment, one per row, with -1 where
 * a row has a gap; segment lengths and strands follow. Rows are numbered from 1, residues and
 * columns from 0. An alignment has to be indexed before it is queried: single ones mostly pass
 * through indexed(), while sets are indexed as a whole and then split into pairs, merged, fused or
 * copied. Anchoring on a row changes the columns that later queries see, so the order of calls
 * within a test matters.
 */
#include <gtest/gtest.h>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/edit/diagonals.h"
#include "align/index/index_build.h"
#include "align/index/index_queries.h"
#include "align/index/index_walk.h"
#include "align/index/mapping.h"
#include "align/index/merged_index.h"
#include "align/index/sub_align.h"
#include "align/index/whole_edits.h"
#include "tests/align/random_alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Uses EXPECT because ASSERT can't be used in a function that returns a value. If indexing fails,
// the test is marked as failed but goes on with the alignment as it is. The result owns the
// alignment.
OwnedAlign indexed(SeqAlign* align) {
  EXPECT_TRUE(AlnMgr2IndexSingleChildSeqAlign(align));
  return OwnedAlign(align);
}
// Takes the lowest position that each alignment has in the 1-based row, in the order of the list.
std::vector<int32_t> starts_of(const std::vector<SeqAlign*>& aligns, int32_t row) {
  std::vector<int32_t> starts;
  for (const SeqAlign* align : aligns) starts.push_back(AlnMgr2GetNthSeqRangeInSA(align, row).from);
  return starts;
}

// Three segments of 5; the second row goes on elsewhere behind the second one.
OwnedAlign two_blocks() {
  // Row a runs unbroken from 0 to 14. Row b covers 100 to 109 in the first two segments and starts
  // again at 120, so 110 to 119 belong to no column.
  return indexed(make_dense({"a", "b"}, {0, 100, 5, 105, 10, 120}, {5, 5, 5}, {1, 1, 1, 1, 1, 1}));
}

TEST(IndexedBlocks, EndWhereARowGoesOnElsewhere) {
  const OwnedAlign align = two_blocks();
  // The 15 columns split into 0 to 9 and 10 to 14. The border between the first two segments makes
  // no block, as both rows continue there.
  EXPECT_EQ(AlnMgr2GetNumAlnBlocks(align.get()), 2);
  EXPECT_TRUE(AlnMgr2IsSAPDiscAli(align.get()));
  EXPECT_EQ(AlnMgr2GetNthBlockRange(align.get(), 0), (Span{0, 9}));
  EXPECT_EQ(AlnMgr2GetNthBlockRange(align.get(), 1), (Span{10, 14}));
  // Blocks count from 0 here, so 2 is one too many and gives an empty range.
  EXPECT_TRUE(AlnMgr2GetNthBlockRange(align.get(), 2).empty());
  std::vector<int32_t> lengths;
  // The state carries the place in the alignment from one call to the next and has to be 0 before
  // the first.
  int32_t length, state = 0;
  while (AlnMgr2GetNextLengthBit(align.get(), &length, &state)) lengths.push_back(length);
  // A negative length stands for residues between two blocks that are in no column, here the ten
  // of row b.
  EXPECT_EQ(lengths, (std::vector<int32_t>{10, -10, 5}));
  // Row 2 leaves the first block at 109 and enters the next at 120. Row 1 goes straight from 9 to
  // 10, so it has nothing in between.
  EXPECT_EQ(AlnMgr2GetNthUnalignedForNthRow(align.get(), 1, 2), (Span{110, 119}));
  EXPECT_TRUE(AlnMgr2GetNthUnalignedForNthRow(align.get(), 1, 1).empty());
  // 15 columns and the 10 unaligned residues of row b.
  EXPECT_EQ(length_with_unaligned(align.get()), 25);
  // Row 1 has no gaps, so anchoring on it drops no column and the block ranges stay.
  AlnMgr2AnchorSeqAlign(align.get(), 1);
  EXPECT_EQ(AlnMgr2GetNthBlockRange(align.get(), 1), (Span{10, 14}));

  const OwnedAlign whole = indexed(make_dense({"a", "b"}, {0, 0}, {5}));
  EXPECT_EQ(AlnMgr2GetNumAlnBlocks(whole.get()), 1);
  // The state still holds the end of the other alignment, so it has to start over.
  state = 0;
  EXPECT_TRUE(AlnMgr2GetNextLengthBit(whole.get(), &length, &state));
  EXPECT_EQ(length, 5);
  EXPECT_FALSE(AlnMgr2GetNextLengthBit(whole.get(), &length, &state));
}

// A gap between two blocks belongs to the second one.
TEST(IndexedBlocks, BecomeAlignmentsOfTheirOwn) {
  // Row b has a gap in columns 5 to 9 and also jumps from 104 to 120, so the block border could
  // lie on either side of the gap.
  const OwnedAlign align =
      indexed(make_dense({"a", "b"}, {0, 100, 5, -1, 10, 120}, {5, 5, 5}, {1, 1, 1, 1, 1, 1}));
  // Columns 2 to 12 cut both blocks. The first one ends at column 4 and gives 3 columns; the
  // second gives 8, five of the gap and columns 10 to 12.
  const OwnedAlign parts(AlnMgr2GetSubAlign(align.get(), {2, 12}, false));
  ASSERT_EQ(parts->segtype, SEGS_DISC);
  std::vector<int32_t> lengths;
  for (const SeqAlign& part : each(static_cast<const SeqAlign*>(parts->segs))) {
    lengths.push_back(SeqAlignLength(&part));
  }
  EXPECT_EQ(lengths, (std::vector<int32_t>{3, 8}));
  EXPECT_EQ(AlnMgr2GetNthBlockRange(align.get(), 0), (Span{0, 4}));
  // Columns 0 to 4 exist, but asked for with a row of -1 they give null.
  EXPECT_EQ(AlnMgr2GetSubAlign(align.get(), {.from = 0, .to = 4, .row = -1}, false), nullptr);
}

// Segment numbers start at 1 when a range is asked for, but the first segment reported for a range
// of columns is counted from 0.
TEST(IndexedSegments, AreFoundByColumns) {
  const OwnedAlign align = two_blocks();
  EXPECT_EQ(AlnMgr2GetNthSegmentRange(align.get(), 2), (Span{5, 9}));
  // Columns 5 to 10 touch the second and third segments, hence a first of 1 and a count of 2.
  const SegmentsInRange some = AlnMgr2GetNumSegsInRange(align.get(), 5, 10);
  EXPECT_EQ(std::pair(some.first, some.count), std::pair(1, 2));
  // The last column is 14. A range that reaches past it gives a count of -1 and is not cut to fit.
  EXPECT_EQ(AlnMgr2GetNumSegsInRange(align.get(), 0, 15).count, -1);
  // Position 11 of row 1 is the second one of the last segment, which puts row 2 at 120 + 1.
  EXPECT_EQ(AlnMgr2MapRowToRow(align.get(), 11, 1, 2), 121);
  // Position 112 lies in the unaligned stretch of row 2. The two calls report this with different
  // values, kNone for a row and kNotInRow for a column.
  EXPECT_EQ(AlnMgr2MapRowToRow(align.get(), 112, 2, 1), kNone);
  EXPECT_EQ(AlnMgr2MapBioseqToSeqAlign(align.get(), 112, 2), kNotInRow);
}

// Tails are the parts of a sequence outside its aligned range, and their ends follow the direction
// of the row. Row 2 covers 8 to 17 of 20 residues on the minus strand, so its beginning lies at
// the high positions, 18 and 19, and its end at 0 to 7.
TEST(IndexedRows, HaveTails) {
  const OwnedEntry a = make_sequence("lcl|a", std::string(30, 'A'));
  const OwnedEntry b = make_sequence("lcl|b", std::string(20, 'A'));
  const OwnedAlign align = indexed(make_dense({"a", "b"}, {5, 8}, {10}, {1, 2}));
  EXPECT_EQ(AlnMgr2GetNthRowTail(align.get(), 1, RowEnd::kBegin), (Span{0, 4}));
  EXPECT_EQ(AlnMgr2GetNthRowTail(align.get(), 1, RowEnd::kEnd), (Span{15, 29}));
  EXPECT_EQ(AlnMgr2GetNthRowTail(align.get(), 2, RowEnd::kBegin), (Span{18, 19}));
  EXPECT_EQ(AlnMgr2GetNthRowTail(align.get(), 2, RowEnd::kEnd), (Span{0, 7}));
  // The longer of 15 residues in row 1 and 8 in row 2.
  EXPECT_EQ(AlnMgr2GetMaxTailLength(align.get(), RowEnd::kEnd), 15);
}

TEST(AnchoredAlignments, CountAndReadOnlyWhatTheAnchorHas) {
  const OwnedEntry a = make_sequence("lcl|a", "ACGT");
  const OwnedEntry b = make_sequence("lcl|b", "AAAAA"), c = make_sequence("lcl|c", "CCCC");
  // The second row has residues only beside the gap of the first one, and runs backwards.
  const OwnedAlign align = indexed(make_dense({"a", "b", "c"}, {0, -1, 0, -1, 0, -1, 2, -1, 2},
                                              {2, 5, 2}, {1, 1, 1, 1, 2, 1, 1, 1, 1}));
  // Removes the five columns where row 1 has a gap. Four columns are left, and row 2 has no
  // residue in them.
  AlnMgr2AnchorSeqAlign(align.get(), 1);
  // The first segment gives row 2 a plus strand, but it has a gap there. The strand comes from the
  // segment that holds residues, even though the anchor hides it.
  EXPECT_EQ(AlnMgr2GetNthStrand(align.get(), 2), STRAND_MINUS);
  const AMFreq counts = AlnMgr2ComputeFreqMatrix(align.get(), {});
  ASSERT_EQ(counts.size(), 6u);
  EXPECT_EQ(counts[0], (std::vector<int32_t>{1, 1, 1, 1}));
  EXPECT_EQ(counts[2], (std::vector<int32_t>{1, 2, 1, 1}));
}

// The two pairs share row a, so the merged alignment has three rows, a, b and c.
TEST(ParentIndexes, AreCopiedWithTheirChildren) {
  const OwnedAlign set = set_of({make_dense({"a", "b"}, {0, 0}, {20}, {1, 1}),
                                 make_dense({"a", "c"}, {10, 0}, {20}, {1, 1})});
  const OwnedEntry sequences[] = {make_sequence("lcl|a", std::string(30, 'A')),
                                  make_sequence("lcl|b", std::string(30, 'A')),
                                  make_sequence("lcl|c", std::string(30, 'A'))};
  ASSERT_TRUE(AlnMgr2IndexSeqAlign(set.get()));
  const OwnedAlign copy(AlnMgr2DupAlnAndIndexes(set.get()));
  ASSERT_NE(parent_index2(copy.get()), nullptr);
  EXPECT_EQ(AlnMgr2GetNumRows(copy.get()), 3);
  // The children of the copy have to name the copy as their parent. A link back to the original
  // would dangle once that is freed.
  for (SeqAlign* child : parent_index2(copy.get())->saps) {
    EXPECT_EQ(AlnMgr2GetParent(child), copy.get());
  }
  EXPECT_EQ(columns_of(parent_index2(copy.get())->sharedaln),
            columns_of(parent_index2(set.get())->sharedaln));
}

TEST(ParentIndexes, SplitRowsIntoPairsAndHideTheWorse) {
  const OwnedEntry sequences[] = {make_sequence("lcl|a", std::string(99, 'A')),
                                  make_sequence("lcl|b", std::string(99, 'A')),
                                  make_sequence("lcl|c", std::string(99, 'A'))};
  // The last one lies within the first, on the other diagonal.
  const OwnedAlign set = set_of(
      {make_dense({"a", "b", "c"}, {10, 10, 10}, {30}), make_dense({"a", "b"}, {15, 60}, {5})});
  ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
  // The alignment of three rows becomes the pairs a-b and a-c. With the short pair that makes
  // three children.
  ASSERT_TRUE(AlnMgr2DecomposeToPairwise(set.get()));
  AMAlignIndex2* index = parent_index2(set.get());
  ASSERT_EQ(index->saps.size(), 3u);
  EXPECT_EQ(child_index2(index->saps[1])->pairnum, 2);
  AlnMgr2HidePairwiseConflicts(set.get());
  for (size_t i = 0; i < 3; ++i) {
    // The short pair covers 15 to 19 of a, which the long one already aligns with 15 to 19 of b.
    // It puts them at 60 to 64 instead, so it loses its mark.
    EXPECT_EQ(index->aligned[i], AlnMgr2GetAlnLength(index->saps[i]) == 30);
  }
  // Marks follow their children when these are sorted.
  AlnMgr2SortAlnSetByNthRowPos(set.get(), 2);
  EXPECT_EQ(starts_of(index->saps, 2), (std::vector<int32_t>{10, 10, 60}));
  EXPECT_EQ(index->aligned, (std::vector<bool>{true, true, false}));
}

TEST(ParentIndexes, KeepTheColumnsOfTheirPairs) {
  // The first two rows have a gap where the third goes on.
  const OwnedAlign set =
      set_of({make_dense({"a", "b", "c"}, {0, 0, 0, -1, -1, 5, 5, 5, 9}, {5, 4, 5}),
              make_dense({"a", "b"}, {40, 40, 45, -1}, {5, 5})});
  ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
  // Row 2 of this child has a gap in its second segment, so the anchor would leave 5 of its 10
  // columns. The pair made from it has all 10 again and no anchor.
  AlnMgr2AnchorSeqAlign(parent_index2(set.get())->saps[1], 2);
  ASSERT_TRUE(AlnMgr2DecomposeToPairwise(set.get()));
  std::vector<int32_t> lengths;
  for (const SeqAlign* pair : parent_index2(set.get())->saps) {
    lengths.push_back(AlnMgr2GetAlnLength(pair));
    EXPECT_EQ(AlnMgr2FindAnchor(pair), kNone);
  }
  // The a-b pair keeps the four columns in which both of its rows have gaps, hence 14 and not 10.
  EXPECT_EQ(lengths, (std::vector<int32_t>{14, 14, 10}));
}

// New insertions come behind those that are there, and stay apart until all pairs are merged.
TEST(ParentIndexes, InsertInTheOrderOfTheirPairs) {
  // In the first two pairs an insertion of 3 follows position 4 of a. The third pair starts with
  // an insertion of 4 and meets a only at 5.
  const OwnedAlign set = set_of({make_dense({"a", "b"}, {0, 0, -1, 5, 5, 8}, {5, 3, 5}),
                                 make_dense({"a", "c"}, {0, 0, -1, 5, 5, 8}, {5, 3, 5}),
                                 make_dense({"a", "d"}, {-1, 0, 5, 4}, {4, 5})});
  ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
  // Walks a copy of the list, so the loop stays valid even if a call changes the one in the index.
  for (SeqAlign* pair : std::vector(parent_index2(set.get())->saps)) {
    ASSERT_TRUE(AlnMgr2AddInNewPairwiseSA(set.get(), pair));
  }
  const auto& merged = *static_cast<const DenseSeg*>(parent_index2(set.get())->sharedaln->segs);
  // The insertion of d comes before all else, then a from 0 to 4, the insertions of b and c in a
  // segment each, and last the stretch that all four rows share. In the second segment d has a
  // gap.
  EXPECT_EQ(std::vector(merged.lens, merged.lens + merged.numseg),
            (std::vector<int32_t>{4, 5, 3, 3, 5}));
  EXPECT_EQ(
      std::vector(merged.starts, merged.starts + 4 * merged.numseg),
      (std::vector<int32_t>{-1, -1, -1, 0, 0, 0, 0, -1, -1, 5, -1, -1, -1, -1, 5, -1, 5, 8, 8, 4}));
}

TEST(ParentIndexes, GrowWithNewChildren) {
  const OwnedEntry sequences[] = {make_sequence("lcl|a", std::string(99, 'A')),
                                  make_sequence("lcl|b", std::string(99, 'A'))};
  const OwnedAlign one = indexed(make_dense({"a", "b"}, {0, 0}, {10}, {1, 1}));
  EXPECT_TRUE(AlnMgr2ReIndexSeqAlign(one.get()));
  // The new alignment is chained behind an indexed one, and the call below turns the head of the
  // chain itself into the set. The owner therefore keeps a valid pointer.
  one->next = make_dense({"a", "b"}, {20, 30}, {10}, {1, 1});
  ASSERT_TRUE(AlnMgr2IndexIndexedChain(one.get()));
  EXPECT_EQ(one->segtype, SEGS_DISC);
  EXPECT_EQ(AlnMgr2GetNumRows(one.get()), 2);
  // Row 2 has 0 to 9 and 30 to 39. The range goes from the first to the last position and includes
  // what lies between.
  EXPECT_EQ(AlnMgr2GetNthSeqRangeInSA(one.get(), 2), (Span{0, 39}));
}

TEST(ParentIndexes, JoinWhatAbuts) {
  // The first three continue each other in both rows but are listed out of order, 20, 0, 10. The
  // last one lies apart from them. Each call builds a new set, so the second fusion doesn't start
  // from the result of the first.
  const auto set = [] {
    return set_of({make_dense({"a", "b"}, {20, 20}, {10}, {1, 1}),
                   make_dense({"a", "b"}, {0, 0}, {10}, {1, 1}),
                   make_dense({"a", "b"}, {10, 10}, {10}, {1, 1}),
                   make_dense({"a", "b"}, {50, 40}, {5}, {1, 1})});
  };
  const OwnedEntry sequences[] = {make_sequence("lcl|a", std::string(99, 'A')),
                                  make_sequence("lcl|b", std::string(99, 'A'))};
  OwnedAlign all = set();
  ASSERT_TRUE(AlnMgr2IndexLite(all.get()));
  // With true, the result stays with the set and goes when `all` is replaced below, so it is held
  // by a bare pointer. With false, the caller owns what comes back, and that is only the longest
  // one.
  const SeqAlign* fused = AlnMgr2FuseSet(all.get(), true);
  ASSERT_NE(fused, nullptr);
  EXPECT_EQ(AlnMgr2GetAlnLength(fused), 30);
  EXPECT_EQ(AlnMgr2GetAlnLength(fused->next), 5);
  all = set();
  ASSERT_TRUE(AlnMgr2IndexLite(all.get()));
  const OwnedAlign best(AlnMgr2FuseSet(all.get(), false));
  EXPECT_EQ(AlnMgr2GetAlnLength(best.get()), 30);
  EXPECT_EQ(best->next, nullptr);

  // Standard segments stay where they are.
  all = set_of({make_standard({{interval("lcl|a", 0, 9), interval("lcl|b", 0, 9)}})});
  ASSERT_TRUE(AlnMgr2IndexLite(all.get()));
  EXPECT_EQ(AlnMgr2FuseSet(all.get(), false), nullptr);
  EXPECT_NE(all->segs, nullptr);
}

TEST(AlignmentScores, CountPairsAndGaps) {
  const OwnedEntry a = make_sequence("lcl|a", "AAAAAA", false);
  const OwnedEntry b = make_sequence("lcl|b", "AAAA", false);
  const OwnedAlign align = indexed(make_dense({"a", "b"}, {0, 0, 4, -1}, {4, 2}));
  // Four pairs of A at 4 each, less 11 for the gap and 1 for each of its two columns, gives 3.
  EXPECT_EQ(AlnMgr2ComputeScoreForSeqAlign(align.get()), 4 * 4 - 11 - 2);
  // Column 3 has two A, column 4 one A and a gap. The counts start at place 0 for column 3, yet
  // each line keeps the full width of six columns, with zeros behind.
  const AMFreq counts = AlnMgr2ComputeFreqMatrix(align.get(), {.from = 3, .to = 4});
  ASSERT_EQ(counts.size(), 26u);
  EXPECT_EQ(counts[1], (std::vector<int32_t>{2, 1, 0, 0, 0, 0}));
  EXPECT_EQ(counts[0], (std::vector<int32_t>{0, 1, 0, 0, 0, 0}));
  // Gaps count also for a sequence that can't be had.
  const OwnedAlign lost = indexed(make_dense({"a", "lost"}, {0, 0, 4, -1}, {4, 2}));
  EXPECT_EQ(AlnMgr2ComputeScoreForSeqAlign(lost.get()), -11 - 2);

  const OwnedEntry c = make_sequence("lcl|c", "ACGT"), d = make_sequence("lcl|d", "ACGA");
  const OwnedAlign bases = indexed(make_dense({"c", "d"}, {0, 0}, {4}));
  // Three equal bases at 1 each, less 3 for the unequal one.
  EXPECT_EQ(AlnMgr2ComputeScoreForSeqAlign(bases.get()), 3 - 3);
}

TEST(IndexedRows, HaveAColumnSpan) {
  const OwnedAlign align = indexed(make_dense({"a", "b"}, {0, -1, 5, 7, 9, -1}, {5, 4, 3}));
  EXPECT_EQ(AlnMgr2GetNumSegs(align.get()), 3);
  EXPECT_EQ(AlnMgr2GetNthRowSpanInSA(align.get(), 1), (Span{0, 11}));
  // Row 2 has residues only in the middle segment, behind five columns and ahead of three.
  EXPECT_EQ(AlnMgr2GetNthRowSpanInSA(align.get(), 2), (Span{5, 8}));
  EXPECT_TRUE(AlnMgr2GetNthRowSpanInSA(align.get(), 3).empty());
  const OwnedId ids(ids_of({"x", "b", "a"})), others(ids_of({"x", "y"}));
  // The order of the list decides, not that of the rows: x is in no row, b comes next and is in
  // row 2, although a is in row 1.
  EXPECT_EQ(AlnMgr2GetFirstNForSipList(align.get(), ids.get()), 2);
  EXPECT_EQ(AlnMgr2GetFirstNForSipList(align.get(), others.get()), kNone);
  AlnMgr2AnchorSeqAlign(align.get(), 2);
  // Only the four columns of row 2 are left, and they are numbered from 0 again.
  EXPECT_EQ(AlnMgr2GetNthRowSpanInSA(align.get(), 2), (Span{0, 3}));
}

TEST(IndexedDiagonals, BecomeAnAlignmentEach) {
  ListBuilder<DenseDiagFree, DenseDiag> diagonals;
  const OwnedId ids(ids_of({"a", "b"}));
  for (const int32_t start : {0, 10, 30}) {
    diagonals.append(
        DenseDiagCreate(ids.get(), {start, start + 5}, 4, {STRAND_PLUS, STRAND_MINUS}));
  }
  const OwnedAlign align(make_align(SEGS_DENDIAG, 2, diagonals.release()));
  // A dense alignment behind the diagonals shows that the rest of the chain stays attached and
  // gets no index.
  align->next = make_dense({"x", "y"}, {7, 7}, {4});
  ASSERT_TRUE(AlnMgr2IndexSingleChildSeqAlign(align.get()));
  std::vector<int32_t> starts;
  for (const SeqAlign& one : each(align.get())) {
    EXPECT_EQ(one.segtype, SEGS_DENSEG);
    // The size is the number of alignments seen so far, so the first three must have an index and
    // the fourth must not.
    EXPECT_EQ(child_index2(&one) != nullptr, starts.size() < 3);
    starts.push_back(SeqAlignStart(&one, 0));
  }
  EXPECT_EQ(starts, (std::vector<int32_t>{0, 10, 30, 7}));
  EXPECT_EQ(AlnMgr2GetNthStrand(align->next, 2), STRAND_MINUS);
  // The head has become the first diagonal, so the next one is the second: row 2 starts at 10 + 5
  // and has 4 residues.
  EXPECT_EQ(AlnMgr2GetNthSeqRangeInSA(align->next, 2), (Span{15, 18}));
}

}  // namespace
}  // namespace quorl
