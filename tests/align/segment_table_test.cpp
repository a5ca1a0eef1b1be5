/*
 * Checks edits of segment tables and of the alignments made from them by comparing columns before
 * and after. columns_of writes out the residue of each row in each column, so however segments are
 * cut or joined, equal columns mean an equal alignment. The helpers part and reversed work out the
 * expected columns without the table's own code, and random tables supply the cases, with fixed
 * seeds so that a failure can be repeated.
 */
#include "align/segment_table.h"

#include <gtest/gtest.h>

#include "align/alignment_edits.h"
#include "tests/align/random_alignments.h"

namespace quorl {
namespace {

Columns part(const Columns& columns, size_t first, size_t end) {
  return {columns.begin() + ptrdiff_t(first), columns.begin() + ptrdiff_t(end)};
}

Columns reversed(Columns columns) {
  std::ranges::reverse(columns);
  for (auto& column : columns) {
    // The lowest bit of a residue is its strand: position 5 is 10 on the plus strand and 11 on the
    // minus strand. A gap is -1 and has to be left alone, since flipping its bit would give -2.
    for (Residue& residue : column) residue = residue == kGap ? kGap : residue ^ 1;
  }
  return columns;
}

// Whatever is done to a table, what stays keeps its residues.
TEST(SegmentTable, ResiduesKeepTheirColumns) {
  std::mt19937 random(1);
  for (int round = 0; round < 500; ++round) {
    const SegmentTable table = random_table(random, 1 + up_to(random, 4), 1 + up_to(random, 12));
    const Columns columns = columns_of(table);
    const int32_t count = table.columns();
    ASSERT_EQ(columns.size(), size_t(count));

    SegmentTable edited = table;
    // The cut may also fall at 0 or behind the last column; then one of the two halves below is
    // empty and appending still has to restore the table.
    const int32_t cut = up_to(random, count);
    const size_t segment = edited.split(cut);
    EXPECT_EQ(columns_of(edited), columns);
    EXPECT_EQ(edited.find(cut).segment, segment);
    SegmentTable tail = edited;
    edited.erase(segment, edited.size());
    tail.erase(0, segment);
    edited.append(tail);
    edited.fuse();
    EXPECT_EQ(columns_of(edited), columns);
    // Fusing undoes the split and may also join neighbours that were already separate in the
    // random table.
    EXPECT_LE(edited.size(), table.size());

    const int32_t first = up_to(random, count - 1), last = first + up_to(random, count - 1 - first);
    edited.keep(first, last);
    // keep() includes its last column while part() stops before its end, hence the + 1.
    EXPECT_EQ(columns_of(edited), part(columns, first, last + 1));

    const int row = up_to(random, table.rows() - 1);
    const Span range = table.range(row);
    if (!range.empty()) {
      const int32_t position = range.from + up_to(random, range.to - range.from);
      edited = table;
      edited.split_at_position(row, position);
      EXPECT_EQ(columns_of(edited), columns);
      const size_t holding = edited.holding(row, position);
      // Rows may jump over positions between segments, and no segment holds such a position.
      // Otherwise the split leaves it as the lowest one of its segment, on either strand.
      if (holding < edited.size()) {
        EXPECT_EQ(edited.cell(holding, row).start, position);
      }
    }

    const OwnedAlign align(align_of(table));
    SeqAlignListReverseStrand(align.get());
    EXPECT_EQ(columns_of(align.get()), reversed(columns));
  }
}

TEST(SegmentTable, SegmentsWithoutStrandsTurnToTheMinusStrand) {
  const OwnedAlign align(make_dense({"a", "b"}, {0, 10, 5, -1}, {5, 3}));
  SeqAlignListReverseStrand(align.get());
  // Position 7 of the first row now leads, as 2 x 7 + 1 = 15, and faces the gap that came last
  // before.
  EXPECT_EQ(columns_of(align.get()),
            (Columns{{15, -1}, {13, -1}, {11, -1}, {9, 29}, {7, 27}, {5, 25}, {3, 23}, {1, 21}}));
}

TEST(AlignmentEdits, TheSecondRowComesFirstAndForwards) {
  std::mt19937 random(2);
  for (int round = 0; round < 100; ++round) {
    const SegmentTable table = random_table(random, 2, 6);
    Columns expected = columns_of(table);
    // Turning the whole alignment when the second row is on the minus strand flips both rows, so
    // the pairs of residues stay together.
    if (table.is_minus(1)) expected = reversed(expected);
    for (auto& column : expected) std::swap(column[0], column[1]);
    const OwnedAlign align(align_of(table));
    SeqAlignSwapOrder(align.get());
    EXPECT_EQ(columns_of(align.get()), expected);
  }
}

TEST(AlignmentEdits, DeletesTheRowsOfASequence) {
  SeqAlign* three = make_dense({"a", "b", "c"}, {0, 10, 20, 5, -1, 25}, {5, 3}, {1, 2, 1, 1, 2, 1});
  SeqAlign* pair = make_dense({"b", "c"}, {0, 0}, {5});
  pair->next = three;
  const Owned<SeqId, SeqIdFree> b(local_id_make("b"));
  const OwnedAlign left(SeqAlignBioseqDeleteById(pair, b.get()));
  // Without b the pair has a single row left and is dropped, so the list now begins with the other
  // alignment. There c is the second row, with positions 20-27.
  ASSERT_EQ(left.get(), three);
  EXPECT_EQ(left->dim, 2);
  EXPECT_EQ(columns_of(left.get()).size(), 8u);
  EXPECT_EQ(residues_of(columns_of(left.get()), 1),
            (std::vector<Residue>{40, 42, 44, 46, 48, 50, 52, 54}));
}

}  // namespace
}  // namespace quorl
