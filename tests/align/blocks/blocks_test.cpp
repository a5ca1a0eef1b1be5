/*
 * Turns alignments into lists of blocks, edits or merges the lists, and checks the result either
 * as a short text or column by column. Hand-made cases show exact positions, gaps and error posts.
 * Random cases compare the blocks with a segment table that went through the corresponding steps,
 * and their generators have fixed seeds, so a failure comes back on the next run. Blocks have the
 * first row forwards, and tables must be turned the same way before columns are compared.
 */
#include "align/blocks/blocks.h"

#include <gtest/gtest.h>

#include <set>

#include "align/alignment_edits.h"
#include "align/blocks/conversion.h"
#include "align/blocks/edits.h"
#include "align/blocks/merge.h"
#include "align/blocks/merged_columns.h"
#include "tests/align/random_alignments.h"
#include "tests/collected_posts.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// The columns of each block, and what its rows have: "0-9: 5-14 g4 .; " is residues, a gap behind
// residue 4, and a row that takes no part.
std::string text_of(const BlockList& blocks) {
  const auto range = [](int32_t from, int32_t to) {
    return std::to_string(from) + "-" + std::to_string(to);
  };
  std::string text;
  for (const AlignBlock& block : blocks) {
    text += range(block.start, block.stop) + ":";
    for (const BlockSegment& segment : block.segments) {
      switch (segment.kind) {
        case SegmentKind::kAligned:
          text += " " + range(segment.start, segment.stop);
          break;
        case SegmentKind::kGap:
          text += " g" + std::to_string(segment.start);
          break;
        case SegmentKind::kEmpty:
          text += " .";
          break;
      }
    }
    text += "; ";
  }
  return text;
}

// The names come in the order of the rows, each with a blank behind it, so a test sees both which
// rows are left and how they were moved.
std::string names_of(const BlockList& blocks) {
  std::string names;
  const Owned<SeqId, SeqIdSetFree> ids(GetSeqIdList(blocks));
  for (const SeqId& id : each(ids.get())) names += seqid_text(&id, SEQID_TEXT_FASTA_SHORT) + " ";
  return names;
}

// Goes by way of an alignment, so a comparison of columns tests DeBlockify along with the blocks.
// Where no alignment can be made there are no columns.
Columns columns_of(const BlockList& blocks) {
  const OwnedAlign align(DeBlockify(blocks));
  return align ? columns_of(align.get()) : Columns();
}

// The table comes by value, so that the caller's own keeps its direction.
SegmentTable with_first_row_forwards(SegmentTable table) {
  if (table.is_minus(0)) table.reverse();
  return table;
}

// Starts and strands have one value for each name. The diagonal takes over `next`, so nested calls
// build a chain that is freed as one.
DenseDiag* diagonal(std::initializer_list<const char*> names, std::vector<int32_t> starts,
                    int32_t length, std::vector<uint8_t> strands, DenseDiag* next = nullptr) {
  DenseDiag* diagonal = DenseDiagNew();
  diagonal->dim = int16_t(names.size());
  diagonal->id = ids_of(names);
  diagonal->starts = array_of(starts);
  diagonal->len = length;
  diagonal->strands = array_of(strands);
  diagonal->next = next;
  return diagonal;
}

// Cutting blocks and joining them again changes how the columns are divided, but never what they
// hold, so the columns are compared after each step.
TEST(BlockLists, SurviveCutsAndTheWayBack) {
  std::mt19937 random(7);
  for (int round = 0; round < 200; ++round) {
    const SegmentTable table = random_table(random, 2 + up_to(random, 2), 8);
    const OwnedAlign align(align_of(table));
    const Columns columns = columns_of(with_first_row_forwards(table));
    BlockList blocks = Blockify(align.get());
    EXPECT_EQ(blocks.size(), table.size());
    EXPECT_EQ(columns_of(blocks), columns);
    const int32_t from = up_to(random, int32_t(columns.size()) - 1);
    // May lie behind the last column, which the cut has to bear.
    const int32_t to = from + up_to(random, 20);
    TeenyBlock(&blocks, from, to);
    EXPECT_EQ(columns_of(blocks), columns);
    for (const AlignBlock& block : blocks) {
      // Inside the range each block has one column. A longer block must lie wholly outside, which
      // shows that the cut was also made at both edges.
      EXPECT_TRUE(block.length() == 1 || block.stop < from || block.start > to);
    }
    SquishBlocks(&blocks);
    EXPECT_EQ(columns_of(blocks), columns);
    SegmentTable fused = with_first_row_forwards(table);
    // Joining also unites neighbours that were separate in the table from the start, so the table
    // is fused before the numbers are compared.
    fused.fuse();
    EXPECT_EQ(blocks.size(), fused.size());
  }
}

TEST(BlockLists, KnowTheirColumnsAndRows) {
  const OwnedAlign align(
      make_dense({"a", "b"}, {5, 100, -1, 110, 15, -1}, {10, 4, 6}, {1, 2, 1, 2, 1, 2}));
  BlockList blocks = Blockify(align.get());
  // A gap names the residue that was passed last in the row's direction. Row a runs up and its gap
  // is behind 14; row b runs down through 110-113 and its gap is behind 110.
  EXPECT_EQ(text_of(blocks), "0-9: 5-14 100-109; 10-13: g14 110-113; 14-19: 15-20 g110; ");
  const BlockInfo info = GetBlockInfo(blocks);
  EXPECT_EQ(info.length, 20);
  EXPECT_EQ(info.rows, 2);
  EXPECT_EQ(info.blocks, 3);
  EXPECT_EQ(info.inconsistent, 0);
  // Column 10 is the first of the second block. The columns are 0 to 19, so 20 has no block, and a
  // third row has no segment.
  EXPECT_EQ(SAReturnBlock(blocks, 10), &blocks[1]);
  EXPECT_EQ(SAReturnBlock(blocks, 20), nullptr);
  EXPECT_EQ(SAReturnSegment(blocks, 19, 0), &blocks[2].segments[0]);
  EXPECT_EQ(SAReturnSegment(blocks, 19, 2), nullptr);
  int32_t highest = 0;
  EXPECT_TRUE(
      SATraverseBlock(&blocks, [&](AlignBlock& block) { SARegionBounds(block, &highest); }));
  // Blocks are numbered from 1, so the highest number is also their count.
  EXPECT_EQ(highest, 3);
}

TEST(BlockLists, OfNothingAreAnError) {
  // Gathers the posts made from here on; the texts below must come in the order of the calls.
  const CollectedPosts posts;
  BlockList none;
  EXPECT_FALSE(SATraverse(&none, SAClearMove));
  EXPECT_FALSE(SATraverseBlock(&none, [](AlignBlock&) {}));
  EXPECT_EQ(SAReturnBlock(none, 0), nullptr);
  EXPECT_EQ(SAReturnSegment(none, 0, 0), nullptr);
  EXPECT_EQ(posts.lines(),
            "Invalid call on SATraverse\nInvalid call on SABlockTraverse\n"
            "Invalid call on SAReturnBlock\nInvalid call on SAReturnSegment\n");
  EXPECT_EQ(DeBlockify(none), nullptr);
}

// Each diagonal has a row, on either strand, and what the first sequence has between them is there.
TEST(BlockLists, OfDiagonalsLieOverTheFirstSequence) {
  // Sequence a has 20-29 with b, 15-24 with c on minus, and 40-44 on minus with d. The pair of x
  // and c does not have the first sequence and adds nothing.
  const OwnedAlign align(
      make_align(SEGS_DENDIAG, 2,
                 diagonal({"a", "b"}, {20, 100}, 10, {1, 1},
                          diagonal({"a", "c"}, {15, 200}, 10, {1, 2},
                                   diagonal({"x", "c"}, {0, 0}, 10, {1, 1},
                                            diagonal({"a", "d"}, {40, 300}, 5, {2, 1}))))));
  const BlockList blocks = Blockify(align.get());
  EXPECT_EQ(names_of(blocks), "lcl|a lcl|b lcl|c lcl|d ");
  // The overlap of two diagonals, 20-24, becomes a block with both b and c. As c runs down, 15-19
  // of a lies over 205-209. What a has between the diagonals, 30-39, stands alone.
  EXPECT_EQ(text_of(blocks),
            "0-4: 15-19 . 205-209 .; 5-9: 20-24 100-104 200-204 .; 10-14: 25-29 105-109 . .; "
            "15-24: 30-39 . . .; 25-29: 40-44 . . 300-304; ");
  EXPECT_FALSE(blocks[3].is_aligned);
  // This diagonal had a on minus and d on plus. It was turned to bring a forwards, which puts d on
  // minus.
  EXPECT_EQ(blocks[4].segments[3].strand, STRAND_MINUS);

  const CollectedPosts posts;
  // Diagonals of three rows are refused with a post and an empty list.
  const OwnedAlign three(
      make_align(SEGS_DENDIAG, 3, diagonal({"a", "b", "c"}, {0, 0, 0}, 5, {1, 1, 1})));
  EXPECT_TRUE(Blockify(three.get()).empty());
  EXPECT_EQ(posts.lines(), "Need pairwise alignment as input\n\n");
}

TEST(BlockLists, OfStandardSegmentsHaveTheirLocations) {
  const auto interval = [](int32_t from, int32_t to, const char* name) {
    const Owned<SeqId, SeqIdFree> id(local_id_make(name));
    return SeqLocIntNew(from, to, STRAND_PLUS, id.get());
  };
  const OwnedAlign align(make_standard({{interval(0, 9, "a"), interval(30, 39, "b")},
                                        {interval(10, 14, "a"), interval(0, 4, "c")}}));
  const BlockList blocks = Blockify(align.get());
  // The second row is b in one block and c in the other; both keep their place, and the count of
  // inconsistencies shows it.
  EXPECT_EQ(text_of(blocks), "0-9: 0-9 30-39; 10-14: 10-14 0-4; ");
  EXPECT_EQ(GetBlockInfo(blocks).inconsistent, 2);

  // A location that begins at 9 and ends at 0 makes the whole alignment unusable, not just its
  // segment.
  const OwnedAlign damaged(make_standard({{interval(9, 0, "a"), interval(30, 39, "b")}}));
  EXPECT_TRUE(Blockify(damaged.get()).empty());
}

// Three rows in two blocks of 10 columns: a runs 0-19, b runs down from 119 to 100, and c has
// 50-59 and then a gap. `align_` must be declared before `blocks_`, which is made from it.
class BlockEdits : public ::testing::Test {
 protected:
  const OwnedAlign align_{
      make_dense({"a", "b", "c"}, {0, 110, 50, 10, 100, -1}, {10, 10}, {1, 2, 1, 1, 2, 1})};
  BlockList blocks_ = Blockify(align_.get());
};

TEST_F(BlockEdits, SplitOnlyInside) {
  // Cutting at 0 or at 10 would leave one side without columns. Blocks count from 0 here, so block
  // 2 does not exist.
  EXPECT_FALSE(SASplitBlock(&blocks_, 0, 0));
  EXPECT_FALSE(SASplitBlock(&blocks_, 0, 10));
  EXPECT_FALSE(SASplitBlock(&blocks_, 2, 10));
  EXPECT_TRUE(SASplitBlock(&blocks_, 0, 3));
  // Row b runs down, so its first 3 columns are the upper residues, 117-119, and the other 7 are
  // 110-116.
  EXPECT_EQ(text_of(blocks_),
            "0-2: 0-2 117-119 50-52; 3-9: 3-9 110-116 53-59; "
            "10-19: 10-19 100-109 g59; ");
}

TEST_F(BlockEdits, RemoveAndMoveRows) {
  // Rows and places count from 1: a goes from the first place to the third.
  RearrangeSegments(&blocks_, 1, 3);
  EXPECT_EQ(names_of(blocks_), "lcl|b lcl|c lcl|a ");
  RearrangeSegments(&blocks_, 1, 1);  // its number is still the old one
  EXPECT_EQ(names_of(blocks_), "lcl|a lcl|b lcl|c ");
  // There is no fourth place, and the order stays.
  RearrangeSegments(&blocks_, 1, 4);
  EXPECT_EQ(names_of(blocks_), "lcl|a lcl|b lcl|c ");
  const Owned<SeqId, SeqIdFree> c(local_id_make("c"));
  SARemoveSequence(&blocks_, c.get());
  // Only c had kept the two blocks apart. Without it a and b run on through all 20 columns, and
  // the blocks are joined.
  EXPECT_EQ(text_of(blocks_), "0-19: 0-19 100-119; ");
  SARemoveSequence(&blocks_, 1);
  EXPECT_EQ(names_of(blocks_), "lcl|b ");
}

TEST_F(BlockEdits, AddColumnsAtBothEnds) {
  EXPECT_TRUE(AddEmptyBlocks(&blocks_, 2, true, false));
  EXPECT_TRUE(AddEmptyBlocks(&blocks_, 1, false, true));
  // Adding no columns is not an error.
  EXPECT_TRUE(AddEmptyBlocks(&blocks_, 0, true, true));
  // New columns in front count down from the old first one, to -1 and -2, so existing columns keep
  // their numbers. Their gaps name the first residue in each row's direction, 119 for b, and those
  // behind name the last, 100.
  EXPECT_EQ(text_of(blocks_),
            "-2--2: g0 g119 g50; -1--1: g0 g119 g50; 0-9: 0-9 110-119 50-59; "
            "10-19: 10-19 100-109 g59; 20-20: g19 g100 g59; ");
  // Block numbers go down in the same way: two blocks before number 1 are 0 and -1.
  EXPECT_EQ(blocks_[0].number, -1);
  EXPECT_TRUE(blocks_[4].segments[0].is_added);
  BlockList none;
  EXPECT_FALSE(AddEmptyBlocks(&none, 1, true, true));
}

TEST_F(BlockEdits, FlipARow) {
  const Span bounds = CalcMinusBounds(blocks_, 2);
  EXPECT_EQ(bounds, (Span{100, 119}));
  // Each position becomes the sum of the bounds less itself. With 100 + 119 = 219, the residues
  // 110-119 become 100-109, and the other block changes the opposite way.
  FlipSequence(&blocks_, 2, bounds.from + bounds.to);
  EXPECT_EQ(text_of(blocks_), "0-9: 0-9 100-109 50-59; 10-19: 10-19 110-119 g59; ");
}

// The rows of each alignment still say the same within the merged one, which runs like the first.
TEST(MergedBlocks, KeepWhatEachAlignmentAligns) {
  std::mt19937 random(12);
  for (int round = 0; round < 300; ++round) {
    // Turned forwards beforehand, as the merged alignment is expected to run like this one.
    const SegmentTable first = with_first_row_forwards(random_table(random, 2 + round % 2, 8));
    SegmentTable second = random_table(random, 2, 8);
    const int hook = up_to(random, 1);  // the row of the first that is the second of the other
    const OwnedAlign aligns(align_of(first));
    aligns->next = align_of(second);
    auto* dense = static_cast<DenseSeg*>(aligns->next->segs);
    // The generated names are dropped and one row gets a name from the first alignment; this
    // common sequence is what the two are merged by.
    SeqIdSetFree(dense->ids);
    dense->ids = ids_of({"other", hook == 0 ? "row1" : "row2"});
    const OwnedAlign merged(SeqAlignListMergeAll(aligns.get()));
    ASSERT_NE(merged, nullptr);
    const Columns all = columns_of(merged.get());
    const size_t rows = size_t(first.rows());
    // The common sequence counts once, so only one row is added.
    ASSERT_EQ(all[0].size(), rows + 1);

    // The columns in which one of them has something.
    const auto columns_like = [&](const Columns& own, size_t own_hook, auto rows_of_column) {
      // The residues of the common sequence that this alignment uses. A column with only another
      // residue of it belongs to the other alignment and must not be counted.
      const std::vector<Residue> residues = residues_of(own, own_hook);
      const std::set<Residue> shared(residues.begin(), residues.end());
      Columns found;
      for (const auto& column : all) {
        const std::vector<Residue> part = rows_of_column(column);
        bool is_own = shared.contains(part[own_hook]);
        for (size_t row = 0; row < part.size(); ++row) {
          is_own |= row != own_hook && part[row] != kGap;
        }
        if (is_own) found.push_back(part);
      }
      return found;
    };
    const Columns of_first = columns_of(first);
    // The added row is the last, so leaving it off gives the columns of the first alignment.
    EXPECT_EQ(columns_like(of_first, size_t(hook),
                           [&](const std::vector<Residue>& column) {
                             return std::vector(column.begin(), column.end() - 1);
                           }),
              of_first);
    // If the common sequence ran the other way here, the merge turned this alignment over, and the
    // expected columns must be turned too.
    if (second.is_minus(1) != first.is_minus(hook)) second.reverse();
    const Columns of_second = columns_of(second);
    EXPECT_EQ(columns_like(of_second, 1,
                           [&](const std::vector<Residue>& column) {
                             // Put in the order of the second alignment: its own sequence, then
                             // the common one.
                             return std::vector{column[rows], column[size_t(hook)]};
                           }),
              of_second);
  }
}

// Each alignment hangs on any sequence of those before it, on either strand.
TEST(MergedBlocks, OfManyAlignmentsAreThoseOfOneAfterTheOther) {
  std::mt19937 random(13);
  for (int round = 0; round < 200; ++round) {
    ListBuilder<SeqAlignSetFree, SeqAlign> aligns;
    int names = 1;
    for (int i = 0, count = 2 + up_to(random, 4); i < count; ++i) {
      SegmentTable table = random_table(random, 2 + up_to(random, 1), 1 + up_to(random, 7));
      // Every row has residues, or its strand has no meaning.
      const std::vector<SegmentTable::Cell> last(table.segment(0).begin(), table.segment(0).end());
      // The added segment comes first, so on a minus row, which runs down, it needs higher
      // residues than the rest, and on a plus row lower ones.
      std::vector<SegmentTable::Cell> all;
      for (const auto& cell : last) {
        all.push_back({cell.strand == STRAND_MINUS ? 2200 : 1900, cell.strand});
      }
      table.insert(0, 5, all);
      SeqAlign* align = aligns.append(align_of(table));
      // One name is taken from those already used and the others are new, so each alignment after
      // the first has exactly one sequence in common with those before. The shuffle lets it stand
      // in any row.
      std::vector<std::string> rows{"s" + std::to_string(up_to(random, names - 1))};
      while (int(rows.size()) < table.rows()) rows.push_back("s" + std::to_string(names++));
      std::ranges::shuffle(rows, random);
      ListBuilder<SeqIdSetFree> ids;
      for (const std::string& row : rows) ids.append(local_id_make(row.c_str()));
      auto* dense = static_cast<DenseSeg*>(align->segs);
      // The new list is put in first, and the old one that comes back is freed.
      SeqIdSetFree(std::exchange(dense->ids, ids.release()));
    }
    BlockList blocks;
    for (const SeqAlign& align : each(aligns.head())) {
      // The first round merges into an empty list, which gives the blocks of that alignment
      // unchanged.
      blocks = SAMergeBlocks(std::move(blocks), Blockify(&align));
    }
    const OwnedAlign merged(SeqAlignListMergeAll(aligns.head()));
    ASSERT_NE(merged, nullptr);
    EXPECT_EQ(columns_of(merged.get()), columns_of(blocks));
    const Owned<SeqId, SeqIdSetFree> ids(GetSeqIdList(blocks));
    // Equal columns would not show rows under wrong names, so the identifiers are compared in
    // order as well.
    EXPECT_TRUE(
        std::ranges::equal(each(static_cast<DenseSeg*>(merged->segs)->ids), each(ids.get()),
                           [](const SeqId& a, const SeqId& b) { return SeqIdMatch(&a, &b); }));
  }
}

// What both put in at one place shares columns, and what the common sequence has between the blocks
// of different alignments gets a block of its own.
TEST(MergedBlocks, ShareInsertions) {
  const OwnedAlign first(make_dense({"a", "b"}, {0, 0, -1, 10, 10, 15}, {10, 5, 10}));
  const OwnedAlign second(make_dense({"c", "a"}, {0, 5, 5, -1, 8, 10, 13, 30}, {5, 3, 5, 5}));
  const BlockList merged = SAMergeBlocks(Blockify(first.get()), Blockify(second.get()));
  EXPECT_EQ(names_of(merged), "lcl|a lcl|b lcl|c ");
  // Behind residue 9 of a, b puts in 5 residues and c puts in 3. They share columns 10-12, and b
  // has 13-14 alone. Residues 20-29 of a lie behind the first alignment and before the last
  // segment of the second, and get their own block.
  EXPECT_EQ(text_of(merged),
            "0-4: 0-4 0-4 g-1; 5-9: 5-9 5-9 0-4; 10-12: g9 10-12 5-7; 13-14: g9 13-14 g7; "
            "15-19: 10-14 15-19 8-12; 20-24: 15-19 20-24 g12; 25-34: 20-29 g24 g12; "
            "35-39: 30-34 g24 13-17; ");
  // The segment of length 0 adds no columns, so 2 are left after a merge with itself.
  const OwnedAlign damaged(make_dense({"a", "d"}, {3, 5, 3, 5}, {0, 2}));
  EXPECT_EQ(columns_of(SAMergeBlocks(Blockify(damaged.get()), Blockify(damaged.get()))).size(), 2u);
  // Without a common sequence there is nothing to merge by, and the result is empty.
  const OwnedAlign other(make_dense({"x", "y"}, {0, 0}, {5}));
  EXPECT_TRUE(SAMergeBlocks(merged, Blockify(other.get())).empty());
  EXPECT_EQ(text_of(SAMergeBlocks({}, merged)), text_of(merged));
  // Insertions at different places make more columns than can be counted.
  constexpr int32_t kMany = 2'000'000'000;
  // Here b puts in two billion residues behind residue 4 of a, and the next alignment as many of c
  // behind residue 1. At one place they would share columns; apart they need over four billion,
  // more than an int32_t holds.
  const OwnedAlign one(make_dense({"a", "b"}, {0, 0, -1, 5}, {5, kMany}));
  const OwnedAlign another(make_dense({"a", "c"}, {0, 0, -1, 2, 2, kMany + 2}, {2, kMany, 3}));
  EXPECT_TRUE(SAMergeBlocks(Blockify(one.get()), Blockify(another.get())).empty());
}

class BlockDump : public InTestDirectory {};

TEST_F(BlockDump, ShowsBlocksAndRows) {
  const OwnedAlign align(make_dense({"a", "b"}, {0, 12, 10, -1}, {10, 5}, {1, 2, 1, 2}));
  ASSERT_TRUE(blk_PrintSABP(Blockify(align.get())));
  // Block and row numbers start at 1. In the second block b has a gap, marked (-) in place of (a),
  // and both its ends show 12, the last residue of a row that runs down from 21.
  EXPECT_EQ(read("zsabp.txt"),
            "{   1}[      0..      9]<-->{   2}[     10..     14]\n"
            "========================================================\n\n"
            "(   1)[      0..      9]<-->(   1)[     10..     14]\n"
            "      (a) (+) (1)                 (a) (+) (1)           \n"
            "--------------------------------------------------------\n"
            "(   2)[     12..     21]<-->(   2)[     12..     12]\n"
            "      (a) (-) (1)                 (-) (+) (1)           \n"
            "----------------------------\n\n\n");
}

}  // namespace
}  // namespace quorl
