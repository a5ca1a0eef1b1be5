/*
 * Checks the conversion between sequence positions and alignment columns, both counted from 0, on
 * alignments small enough to work out by hand. Tests build a dense alignment and query the compact
 * form made from it; the clean-up test stays with the dense form. A position or column outside a
 * row or location gives -1, a COORD_ code or an empty result, so callers must test for these
 * before using the number.
 */
#include "align/editor/coordinates.h"

#include <gtest/gtest.h>

#include "align/editor/edited_items.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using OwnedCompact = Owned<SeqAlign, CompSeqAlignFree>;

// Segments of 5, 3 and 4 columns. "a" has residues in the first and the last, from 100 on; "b" in
// all of them, on the minus strand, below 200.
OwnedCompact three_segments() {
  // Starts are listed segment by segment, one per row. On the minus strand, columns run down
  // through the positions: b covers 195 to 199, then 192 to 194, then 188 to 191, so column 0
  // holds 199 and column 11 holds 188.
  const OwnedAlign align(make_dense(
      {"a", "b"}, {100, 195, -1, 192, 105, 188}, {5, 3, 4},
      {STRAND_PLUS, STRAND_MINUS, STRAND_PLUS, STRAND_MINUS, STRAND_PLUS, STRAND_MINUS}));
  return OwnedCompact(SeqAlignDenseSegToBoolSeg(align.get()));
}

TEST(EditorCoordinates, PositionsAndColumnsBelongTogether) {
  const OwnedCompact align = three_segments();
  ASSERT_NE(align, nullptr);
  const OwnedId a = parse_id("lcl|a"), b = parse_id("lcl|b"), c = parse_id("lcl|c");
  // Row a fills columns 0 to 4 with 100 to 104 and columns 8 to 11 with 105 to 108, so 106 is
  // column 8 + 1 = 9. Position 109 is one past the end and has no column unless the last argument
  // allows it.
  for (const auto& [position, column] : {std::pair(102, 2), {106, 9}, {104, 4}, {109, -1}}) {
    EXPECT_EQ(SeqCoordToAlignCoord(position, a.get(), align.get()), column) << position;
  }
  EXPECT_EQ(SeqCoordToAlignCoord(109, a.get(), align.get(), 0, true), 12);
  const OwnedAlign late(make_dense({"a", "b"}, {-1, 8, 9, 4}, {3, 4},
                                   {STRAND_PLUS, STRAND_MINUS, STRAND_PLUS, STRAND_MINUS}));
  const OwnedCompact compact(SeqAlignDenseSegToBoolSeg(late.get()));
  EXPECT_EQ(first_column(a.get(), compact.get()), 3);
  EXPECT_EQ(first_column(b.get(), compact.get()), 0);
  EXPECT_EQ(first_column(c.get(), compact.get()), -1);
  EXPECT_EQ(AlignCoordToSeqCoord(6, a.get(), align.get(), nullptr), 105);  // behind the gap
  EXPECT_EQ(AlignCoordToSeqCoord(12, a.get(), align.get(), nullptr), 109);
  EXPECT_EQ(AlignCoordToSeqCoord2(9, a.get(), align.get(), nullptr), 106);
  // In a gap the two functions differ: column 6 gives COORD_BEFORE here, while the other moves on
  // to the next residue, 105.
  EXPECT_EQ(AlignCoordToSeqCoord2(6, a.get(), align.get(), nullptr), COORD_BEFORE);
  EXPECT_EQ(AlignCoordToSeqCoord2(12, a.get(), align.get(), nullptr), COORD_BEHIND);
  EXPECT_EQ(AlignCoordToSeqCoord(3, c.get(), align.get(), nullptr), -1);
  const OwnedLocation narrow(interval("lcl|a", 101, 103));
  EXPECT_EQ(AlignCoordToSeqCoord(0, a.get(), align.get(), narrow.get()), COORD_BEFORE);
  EXPECT_EQ(AlignCoordToSeqCoord(2, a.get(), align.get(), narrow.get()), 102);
  EXPECT_EQ(AlignCoordToSeqCoord(9, a.get(), align.get(), narrow.get()), COORD_BEHIND);
  for (int32_t column = 0; column < 12; ++column) {
    const int32_t position = AlignCoordToSeqCoord(column, b.get(), align.get(), nullptr);
    EXPECT_EQ(position, 199 - column);
    EXPECT_EQ(SeqCoordToAlignCoord(position, b.get(), align.get()), column);
  }
}

TEST(EditorCoordinates, ASegmentIsFoundByItsColumn) {
  const OwnedCompact align = three_segments();
  const auto place = LocateInSeqAlign(7, *static_cast<BoolSeg*>(align->segs), 0);
  ASSERT_TRUE(place);
  EXPECT_EQ(place->segment, 1);
  EXPECT_EQ(place->offset, 2);
  EXPECT_EQ(place->residues_before, 5);
  EXPECT_FALSE(LocateInSeqAlign(12, *static_cast<BoolSeg*>(align->segs), 0));
}

TEST(EditorCoordinates, LocationsLimitPositions) {
  SeqLoc* chain = interval("lcl|a", 10, 19);
  chain->next = interval("lcl|a", 30, 39);
  const Owned<SeqLoc, SeqLocSetFree> locations(chain);
  const OwnedId a = parse_id("lcl|a"), b = parse_id("lcl|b");
  // Position 25 lies between the intervals but counts as behind the first. The nearest place is
  // then 20, its stop plus one, and not 30.
  const struct {
    int32_t position, place, nearest;
  } cases[] = {{15, 0, 15}, {5, COORD_BEFORE, 10}, {25, COORD_BEHIND, 20}, {-2, COORD_BEHIND, 20}};
  for (const auto& test : cases) {
    int32_t nearest;
    EXPECT_EQ(chkloc(a.get(), test.position, locations.get(), &nearest), test.place);
    EXPECT_EQ(nearest, test.nearest);
  }
  int32_t nearest;
  EXPECT_EQ(chkloc(b.get(), 15, locations.get(), &nearest), COORD_NO_LOCATION);
}

TEST(EditorCoordinates, LocationsAndColumnsOfPiecesBelongTogether) {
  const OwnedCompact align = three_segments();
  const OwnedLocation location(interval("lcl|b", 190, 198, STRAND_MINUS));
  const auto columns = GetAlignCoordFromSeqLoc(location.get(), align.get());
  ASSERT_TRUE(columns);
  // Column is 199 - position, so 190 gives 9 and 198 gives 1. On the minus strand first is thus
  // the larger one.
  EXPECT_EQ(std::pair(columns->first, columns->last), std::pair(9, 1));
  const OwnedLocation outside(interval("lcl|b", 190, 300));
  EXPECT_FALSE(GetAlignCoordFromSeqLoc(outside.get(), align.get()));

  std::vector<SelEdStruct> pieces(2);
  // These regions hold columns, although they name a sequence. Columns 8 to 10 become 105 to 107,
  // and on the minus strand that piece comes first.
  pieces[0].region.reset(interval("lcl|a", 0, 2, STRAND_MINUS));
  pieces[1].region.reset(interval("lcl|a", 8, 10, STRAND_MINUS));
  const OwnedLocation whole(sesp_to_slp(pieces, align.get(), nullptr, false));
  ASSERT_NE(whole, nullptr);
  EXPECT_EQ(whole->choice, SEQLOC_MIX);
  const auto* first = static_cast<const SeqLoc*>(whole->data.pointer_value);
  EXPECT_EQ(std::pair(SeqLocStart(first), SeqLocStop(first)), std::pair(105, 107));
  EXPECT_EQ(std::pair(SeqLocStart(first->next), SeqLocStop(first->next)), std::pair(100, 102));
}

TEST(EditorCoordinates, SegmentsWithoutAnyRowGo) {
  // Only the middle segment is a gap in both rows. Starts and lengths must close up together,
  // which brings length 4 to index 1.
  const OwnedAlign align(make_dense({"a", "b"}, {0, 9, -1, -1, 5, -1}, {5, 3, 4}));
  CleanUpSegGap(align.get());
  const auto* dense = static_cast<const DenseSeg*>(align->segs);
  ASSERT_EQ(dense->numseg, 2);
  EXPECT_EQ(std::vector<int32_t>(dense->starts, dense->starts + 4),
            (std::vector<int32_t>{0, 9, 5, -1}));
  EXPECT_EQ(dense->lens[1], 4);
}

}  // namespace
}  // namespace quorl
