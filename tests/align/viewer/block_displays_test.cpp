/*
 * Checks the displays that are built from alignment blocks. Blockify turns an alignment into
 * blocks, OVR_PopDisplay lays the visible ones out as rows of paragraphs, and OVR_ShowSeqAlign
 * prints an alignment as text. The random test compares block displays with those made from an
 * index, using contents() to flatten both into plain numbers; the others compare with layouts and
 * pages written out by hand.
 */
#include "align/viewer/block_displays.h"

#include <gtest/gtest.h>

#include "align/alignment_edits.h"
#include "align/blocks/conversion.h"
#include "align/viewer/display_text.h"
#include "align/viewer/paragraphs.h"
#include "tests/align/random_alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Columns and positions of all paragraphs, row by row.
std::vector<std::vector<int32_t>> contents(const OvrDisplayList& display) {
  // Each paragraph gives its first and last column and then its positions, so a difference in line
  // breaks shows up as well as one in residues.
  std::vector<std::vector<int32_t>> rows;
  for (const DisplayRow& row : display.rows) {
    rows.emplace_back();
    for (const ParaG& paragraph : row.paragraphs) {
      rows.back().push_back(paragraph.first_letter);
      rows.back().push_back(paragraph.last_letter);
      const std::vector<int32_t> positions = positions_of(paragraph);
      rows.back().insert(rows.back().end(), positions.begin(), positions.end());
    }
  }
  return rows;
}

TEST(BlockDisplays, ShowWhatAnIndexShows) {
  std::mt19937 random(11);
  for (int round = 0; round < 200; ++round) {
    SegmentTable table = random_table(random, 3, 6, false);
    // The first row has to run forwards; reversing the table turns all rows together and keeps the
    // alignment the same.
    if (table.is_minus(0)) table.reverse();
    const OwnedAlign align(align_of(table));
    const BlockList blocks = Blockify(align.get());  // an index turns the alignment into a set
    OvrDisplayList by_blocks, by_index;
    ASSERT_TRUE(OVR_CreateDisplay(align.get(), &by_blocks));
    ASSERT_TRUE(OVR_CreateDisplayFromIndex(align.get(), &by_index, 70, {}));
    EXPECT_EQ(contents(by_blocks), contents(by_index));
    EXPECT_EQ(by_blocks.aln_length, by_index.aln_length);

    // Both ends are included and last is never before first, so the range has at least one column.
    const int32_t first = up_to(random, by_index.aln_length - 1);
    const int32_t last = first + up_to(random, by_index.aln_length - 1 - first);
    ASSERT_TRUE(OVR_PopDisplay(blocks, {.columns = {first, last}}, &by_blocks));
    ASSERT_TRUE(
        OVR_CreateDisplayFromIndex(align.get(), &by_index, 70, {}, {.first = first, .last = last}));
    EXPECT_EQ(contents(by_blocks), contents(by_index)) << first << " " << last;
  }
}

TEST(BlockDisplays, LeaveOutHiddenBlocksAndRows) {
  SegmentTable table(3);
  for (int32_t i = 0; i < 3; ++i) {
    const SegmentTable::Cell cells[] = {
        {i * 4, STRAND_PLUS}, {10 + i * 4, STRAND_PLUS}, {20 + i * 4, STRAND_PLUS}};
    table.append(4, cells);
  }
  const OwnedAlign align(align_of(table));
  BlockList blocks = Blockify(align.get());
  // Hiding the second block takes away columns 4-7, and hiding segment 1 of each block takes away
  // the second row.
  blocks[1].is_visible = false;
  for (AlignBlock& block : blocks) block.segments[1].is_visible = false;
  OvrDisplayList display;
  ASSERT_TRUE(OVR_PopDisplay(blocks, {.format = kTwoLines, .line_width = 5}, &display));
  // Eight columns are left, in lines of five. In the first row position 8 follows 3 directly, and
  // the columns are counted on without a hole: 0-4, then 5-7.
  EXPECT_EQ(contents(display),
            (std::vector<std::vector<int32_t>>{{0, 4, 0, 1, 2, 3, 8, 5, 7, 9, 10, 11},
                                               {0, 4, 20, 21, 22, 23, 28, 5, 7, 29, 30, 31}}));
  EXPECT_EQ(display.rows[1].paragraphs[0].first_line, 3);

  display.rows[0].paragraphs[0].first_letter = 50;
  display.rows[0].paragraphs[0].last_letter = 54;
  // The columns are counted again from the line width and the letters of each paragraph, so the
  // wrong values set above disappear.
  OVR_ResetParaGSeqAlignCoord(&display, 5);
  EXPECT_EQ(contents(display)[0], (std::vector<int32_t>{0, 4, 0, 1, 2, 3, 8, 5, 7, 9, 10, 11}));

  // The segment now spans 0-9 while its block has 4 columns, and a display of blocks that
  // contradict themselves is refused.
  blocks[0].segments[0].stop = 9;
  EXPECT_FALSE(OVR_PopDisplay(blocks, {}, &display));
}

TEST(BlockDisplays, ArePrintedInPages) {
  const OwnedEntry first = make_sequence("lcl|row1", std::string(150, 'A')),
                   second = make_sequence("lcl|row2", std::string(150, 'C'));
  SegmentTable table(2);
  const SegmentTable::Cell cells[] = {{0, STRAND_PLUS}, {0, STRAND_PLUS}};
  table.append(150, cells);
  const OwnedAlign align(align_of(table));
  const auto shown = [&](int32_t from, int32_t to, uint32_t flags, bool expected = true) {
    ::testing::internal::CaptureStdout();
    EXPECT_EQ(OVR_ShowSeqAlign(align.get(), 0, from, to, flags), expected);
    return ::testing::internal::GetCapturedStdout();
  };
  // Columns are shown in whole lines of 70, so 77-139 grows to 70-139, printed as 71 to 140. The
  // other pages, 1..70 and 141..150, are only named.
  const std::string page = shown(77, 139, kPlainLetters | kPositions | kHtmlDisplay | kPlainNames);
  EXPECT_NE(page.find("[1..70]"), page.npos) << page;
  EXPECT_NE(page.find("[141..150]"), page.npos) << page;
  EXPECT_NE(page.find("row2    71   " + std::string(70, 'c') + "  140\n"), page.npos) << page;
  // An end of 0 stands for the last column. The start goes back from 145 to 140, where its line
  // begins, which leaves 10 letters.
  EXPECT_EQ(shown(145, 0, kGappedFasta),
            ">lcl|row1 No definition line found\nAAAAAAAAAA\n"
            ">lcl|row2 No definition line found\nCCCCCCCCCC\n\n");
  const std::string whole = shown(0, 0, kWholeSequences);
  EXPECT_EQ(std::ranges::count(whole, 'A'), 150);
  EXPECT_EQ(shown(-5, 100, 0, false), "");
  // The columns are 0-149, so a start of 150 is refused, like a negative one, and nothing is
  // printed.
  EXPECT_EQ(shown(150, 0, 0, false), "");
}

}  // namespace
}  // namespace quorl
