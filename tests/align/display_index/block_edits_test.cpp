/*
 * Edits alignments made of gapless blocks, tells which alignments block editors can take, and
 * merges overlapping pieces into one. Edits need an index built first and keep the blocks in the
 * same order on all rows without overlap, so each edit in the first test depends on the ones
 * before it. The merge is checked on random tables, by cutting one alignment into windows and
 * comparing the columns of the result with those of the whole.
 */
#include "align/display_index/block_edits.h"

#include <gtest/gtest.h>

#include "align/display_index/build.h"
#include "align/edit/diagonals.h"
#include "tests/align/display_index/indexed_sets.h"
#include "tests/collected_posts.h"

namespace quorl {
namespace {

using OwnedBlock = Owned<DenseSeg, DenseSegFree>;

OwnedBlock block(int32_t a, int32_t b, int32_t length, uint8_t strand = STRAND_PLUS) {
  const OwnedAlign align(make_dense({"a", "b"}, {a, b}, {length}, {STRAND_PLUS, strand}));
  // Takes the segments out of the alignment, whose owner would otherwise free them on return.
  return OwnedBlock(static_cast<DenseSeg*>(std::exchange(align->segs, nullptr)));
}
TEST(Blocks, MustLieBetweenTheirNeighboursOnAllRows) {
  const OwnedAlign align =
      set_of({make_dense({"a", "b"}, {0, 100}, {5}), make_dense({"a", "b"}, {20, 120}, {5}),
              make_dense({"a", "b"}, {40, 140}, {5})});
  ASSERT_TRUE(AlnMgrIndexSeqAlign(align.get()));
  const auto add = [&](OwnedBlock added) {
    const bool done = AlnMgrAddBlock(align.get(), added.get());
    // An accepted block belongs to the alignment from then on; a refused one stays with the
    // caller, who frees it.
    if (done) added.release();
    return done;
  };
  EXPECT_FALSE(add(block(10, 122, 5)));  // over the next one in the second row
  EXPECT_FALSE(add(block(10, 110, 5, STRAND_MINUS)));
  EXPECT_TRUE(add(block(10, 110, 5)));
  EXPECT_TRUE(add(block(60, 160, 5)));
  EXPECT_EQ(AlnMgrGetNumAlnBlocks(align.get()), 5);
  // Columns count through the blocks without the space between them: 5 to 9 are the new block at
  // 110, so column 7 is 112.
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 7, 2), 112);
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 24, 1), 64);

  OwnedBlock replacing = block(8, 108, 40);
  // On the first row this covers 8 to 47, across the blocks at 20 and 40, so taking the place of
  // one still leaves it over the other.
  EXPECT_FALSE(AlnMgrReplaceBlock(align.get(), replacing.get(), 2));
  replacing = block(8, 108, 10);
  ASSERT_TRUE(AlnMgrReplaceBlock(align.get(), replacing.get(), 0));  // the second one
  replacing.release();
  // Column 7 is the third of the new block: 108 + 2.
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 7, 2), 110);
  // A null block removes the one with that number; the loop ends when the last block is refused.
  while (AlnMgrReplaceBlock(align.get(), nullptr, 1)) {
  }
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 0, 1), 60);  // one has to stay
  EXPECT_TRUE(add(block(0, 0, 5)));
  EXPECT_EQ(AlnMgrGetNumAlnBlocks(align.get()), 2);
}

TEST(Blocks, AreWellFormedWithoutHoles) {
  const auto is_ok = [](std::vector<int32_t> starts, std::vector<int32_t> lengths,
                        std::vector<uint8_t> strands) {
    const OwnedAlign align(make_dense({"a", "b"}, starts, lengths, strands));
    return am_is_ok_block(SegmentTable(*dense_of(align.get())));
  };
  // The minus row goes down from 9 to 13 to 4 to 8, which meet. With a start of 3 below, position
  // 8 would be left out.
  EXPECT_TRUE(is_ok({0, 9, 5, -1, 7, 4}, {5, 2, 5}, {1, 2, 1, 2, 1, 2}));
  EXPECT_FALSE(is_ok({0, 9, 5, -1, 7, 3}, {5, 2, 5}, {1, 2, 1, 2, 1, 2}));
  // A segment needs a residue in some row, and a row needs one in some segment.
  EXPECT_FALSE(is_ok({0, 9, -1, -1}, {5, 2}, {1, 2, 1, 2}));
  EXPECT_FALSE(is_ok({0, -1}, {5}, {1, 2}));
}

TEST(Blocks, SayWhatEditorsCanTake) {
  const OwnedAlign gapped(make_dense({"a", "b"}, {0, 0, 5, -1}, {5, 2}));
  EXPECT_EQ(AlnMgrIsIBMable(gapped.get()), BlockInput::kGapped);
  EXPECT_EQ(AlnMgrIsEditable(gapped.get()), EditorInput::kGapped);
  const OwnedAlign two =
      set_of({make_dense({"a", "b"}, {0, 0}, {5}), make_dense({"a", "b"}, {10, 10}, {5})});
  EXPECT_EQ(AlnMgrIsIBMable(two.get()), BlockInput::kBlocks);
  EXPECT_EQ(AlnMgrIsEditable(two.get()), EditorInput::kRepeated);

  const auto diagonals_at = [](const std::vector<int32_t>& starts) {
    const Owned<SeqId, SeqIdSetFree> ids(ids_of({"a", "b"}));
    ListBuilder<DenseDiagFree, DenseDiag> diagonals;
    for (const int32_t start : starts) {
      diagonals.append(DenseDiagCreate(ids.get(), {start, start}, 5, {1, 1}));
    }
    return OwnedAlign(make_align(SEGS_DENDIAG, 2, diagonals.release()));
  };
  EXPECT_EQ(AlnMgrIsIBMable(diagonals_at({0, 10}).get()), BlockInput::kBlocks);
  // Blocks of length 5 at 0 and 4 share position 4, so they do not pass as separate blocks.
  EXPECT_EQ(AlnMgrIsIBMable(diagonals_at({0, 4}).get()), BlockInput::kGapped);
  const OwnedAlign turned = diagonals_at({20, 10, 0});
  EXPECT_EQ(AlnMgrIsIBMable(turned.get()), BlockInput::kSorted);
  // Sorting relinks the list in place, so the head must be read after the call.
  const auto* first = static_cast<const DenseDiag*>(turned->segs);
  EXPECT_EQ(first->starts[0], 0);
  EXPECT_EQ(first->next->next->starts[0], 20);
  EXPECT_EQ(first->next->next->next, nullptr);
}

// Overlapping windows of an alignment make the whole again, without complaints about their gaps.
TEST(Blocks, ThreeOverlappingAlignmentsBecomeOne) {
  const CollectedPosts posts;
  std::mt19937 random(9);
  int merged = 0;
  for (int round = 0; round < 200; ++round) {
    const SegmentTable table = random_table(random, 2, 12, false);
    const Columns columns = columns_of(table);
    const int32_t last = int32_t(columns.size()) - 1;
    const auto window = [&](int32_t from, int32_t to) {
      SegmentTable part = table;
      part.keep(from, to);
      return OwnedAlign(align_of(part));
    };
    const int32_t third = last / 3;
    // With last = 30 the windows are columns 0 to 15, 10 to 25 and 20 to 30, and the cuts at 12
    // and 22 lie inside both overlaps.
    const OwnedAlign parts[] = {window(0, third + 5), window(third, 2 * third + 5),
                                window(2 * third, last)};
    const Residue first_end = columns[third + 2][0], third_start = columns[2 * third + 2][0];
    // A cut is given as a position on the first row, so a column with a gap there cannot serve;
    // halving a residue drops its strand bit.
    if (first_end == kGap || third_start == kGap) continue;
    const OwnedAlign whole(AlnMgrMerge3OverlappingSeqAligns(parts[0].get(), parts[1].get(),
                                                            parts[2].get(), int32_t(first_end / 2),
                                                            int32_t(third_start / 2)));
    ASSERT_NE(whole, nullptr);
    EXPECT_EQ(columns_of(whole.get()), columns);
    ++merged;
  }
  // Keeps the test from passing by skipping nearly all rounds.
  EXPECT_GT(merged, 50);
  EXPECT_EQ(posts.lines(), "");
}

}  // namespace
}  // namespace quorl
