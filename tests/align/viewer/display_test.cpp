/*
 * Checks how aligned rows are laid out in paragraphs, turned into text, colored and dumped. A
 * layout comes through the index of an alignment, straight from a pair, or from runs written by
 * hand, and is held against the sequence behind it, against another layout or against a fixed
 * answer. The random tests use fixed seeds, so a failing round comes back on the next run. Where a
 * test prints or colors a whole display, it first fills the letters of the display, one entry for
 * each row and in the order of the rows.
 */
#include <gtest/gtest.h>

#include "align/alignment_edits.h"
#include "align/display_index/build.h"
#include "align/viewer/display_dump.h"
#include "align/viewer/display_text.h"
#include "align/viewer/pair_display.h"
#include "align/viewer/paragraphs.h"
#include "tests/align/random_alignments.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// Gives the opposite strand in its own reading direction: "AACG" is reversed to "GCAA" and then
// becomes "CGTT". The table is indexed from 'A', so the input has to be upper case letters; other
// characters would read outside it.
std::string complement(std::string letters) {
  std::ranges::reverse(letters);
  for (char& letter : letters) letter = "TVGH  CD  M KN   YSAABW R "[letter - 'A'];
  return letters;
}

// Parts of one alignment with something left out between them; null for none with residues.
OwnedAlign random_parts(std::mt19937& random) {
  SegmentTable table = random_table(random, 2, 9, false);
  if (table.is_minus(0)) table.reverse();
  ListBuilder<SeqAlignSetFree, SeqAlign> parts;
  for (const size_t first : {0, 3, 6}) {
    SegmentTable part = table;
    // The tail is erased before the front, because erasing the front first would shift the
    // indexes. With first at 3 and a draw of 0, segments 3 and 4 stay and segment 5 is left out
    // before the next part; with a draw of 1 it stays too.
    part.erase(first + 2 + size_t(up_to(random, 1)), part.size());
    part.erase(0, first);
    // A part in which one of the rows has nothing but gaps is dropped, so a set can end up with
    // fewer than three parts.
    if (part.range(0).empty() || part.range(1).empty()) continue;
    parts.append(align_of(part));
  }
  return OwnedAlign(parts.empty() ? nullptr : make_align(SEGS_DISC, 2, parts.release()));
}

// Rows from one end of their sequences to the other show every letter, however they are laid out.
TEST(Display, ShowsEveryLetterOfEveryRow) {
  std::mt19937 random(6);
  testing::RandomSequences sequences;
  const std::string letters = sequences.dna(4000);
  const OwnedEntry entry = make_sequence("lcl|letters", letters);
  for (int round = 0; round < 100; ++round) {
    const OwnedAlign set = random_parts(random);
    if (!set) continue;
    if (!AlnMgrIndexSingleSeqAlign(set.get())) continue;

    for (const OvrDispStyles& styles :
         {OVR_InitDefSAPdispStyles_QUORL, OVR_InitTessvueSAPdispStyles}) {
      OvrDisplayList display;
      ASSERT_TRUE(OVR_CreateDisplayFromIndex(set.get(), &display, 60, styles));
      for (const DisplayRow& row : display.rows) {
        const Span range = ZENTIK_GetBspRangeinPGPList(row.paragraphs);
        const RowLetters read(sequence_of(entry), range.from, range.to);
        std::string shown;
        int32_t columns = 0;
        for (const ParaG& paragraph : row.paragraphs) {
          const std::string text = OVR_GetSequenceFromParaG(paragraph, read);
          // Paragraphs have to join without a hole: each starts at the column where those before
          // it ended. Gaps count as columns here, while only letters go into the string compared
          // at the end.
          EXPECT_EQ(paragraph.first_letter, columns);
          EXPECT_LE(text.size(), 60u);
          columns += int32_t(text.size());
          for (const char letter : text) {
            if (is_letter(letter)) shown += letter;
          }
        }
        EXPECT_EQ(columns, display.aln_length);
        const std::string expected = letters.substr(range.from, range.length());
        // The range is in positions of the plus strand for both directions, so a row on the minus
        // strand has to show the complement of the same stretch.
        const bool minus = ZENTIK_GetStrandinPGPList(row.paragraphs) == STRAND_MINUS;
        EXPECT_EQ(shown, minus ? complement(expected) : expected);
      }
    }
  }
}

// Pairs have a shorter way to their text than other alignments.
TEST(Display, ShowsAPairAsItsIndexAndColorsDo) {
  std::mt19937 random(7);
  testing::RandomSequences sequences;
  const OwnedEntry entry = make_sequence("lcl|letters", sequences.dna(4000));
  // Prints a display after giving its rows the letters of their ranges. The colors are passed on
  // as a bare pointer, so their owner has to live until the text is made.
  const auto text = [&](OvrDisplayList* display, uint32_t flags, bool has_colors) {
    for (const DisplayRow& row : display->rows) {
      const Span range = ZENTIK_GetBspRangeinPGPList(row.paragraphs);
      display->letters.emplace_back(sequence_of(entry), range.from, range.to);
    }
    const Owned<OVR_ColorGlobal, OVR_DeleteColorGlobal> colors(
        has_colors ? OVR_CreateColorGlobal(true, nullptr) : nullptr);
    if (colors) {
      mark_letters(*display, OVR_QuorlGetColorSchema(1), nullptr, nullptr, colors.get());
    }
    flags |= kPlainLetters | kPositions | kQueryAndSubject | kNameColumn;
    return OVR_AffichageParaG(*display, {.flags = flags, .colors = colors.get()});
  };
  int pairs = 0;
  for (int round = 0; round < 200; ++round) {
    const OwnedAlign set = random_parts(random);
    OvrDisplayList pair, indexed;
    // The pair is laid out before the set is indexed, so this way has to manage without the index
    // that the other one needs.
    if (!set || !lay_out_pair(*set, 60, &pair)) continue;
    ++pairs;
    ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(set.get()));
    ASSERT_TRUE(
        OVR_CreateDisplayFromIndex(set.get(), &indexed, 60, OVR_InitDefSAPdispStyles_QUORL));
    EXPECT_EQ(pair.aln_length, indexed.aln_length);
    // One side gets kLowerUnaligned and no colors, the other gets marked colors and no such flag.
    // The texts still have to be equal.
    EXPECT_EQ(text(&pair, kLowerUnaligned, false), text(&indexed, 0, true));
  }
  // Rounds without a pair layout are skipped, so this keeps the test from passing with next to
  // nothing compared.
  EXPECT_GT(pairs, 20);
}

TEST(Display, IsRefusedToPairsThatRunOverTheLastPosition) {
  // The first row starts five positions below the largest int32_t and is 200 long, so its end
  // can't be held in that type. The layout has to fail and leave the display without rows.
  const OwnedAlign pair(make_dense({"one", "other"}, {INT32_MAX - 5, 0}, {200}));
  OvrDisplayList display;
  EXPECT_FALSE(lay_out_pair(*pair, 60, &display));
  EXPECT_TRUE(display.rows.empty());
}

TEST(Display, ColorsBasesAsTheirStrandShowsThem) {
  const OwnedEntry entry = make_sequence("lcl|letters", "AACC");
  OvrDisplayList display;
  // Both rows show the same four bases, once from each strand, so a position has two colors:
  // position 0 is an A in the first row and a T in the second.
  for (const uint8_t strand : {STRAND_PLUS, STRAND_MINUS}) {
    display.rows.push_back({Owned<SeqId, SeqIdFree>(SeqIdParse("lcl|letters")),
                            cut_into_paragraphs({{.from = 0, .to = 3, .strand = strand}}, 60, 0)});
    display.letters.emplace_back(sequence_of(entry), 0, 3);
  }
  const Owned<OVR_ColorGlobal, OVR_DeleteColorGlobal> colors(OVR_CreateColorGlobal(true, nullptr));
  OVR_InitColour_When_Start(display, false, colors.get());
  const auto color_of = [&](int32_t row, int32_t position) {
    // Rows are counted from 1 here, and the position is one of the sequence, not a column.
    const OVR_ColorCell* cell = OVR_GetColor(colors.get(), nullptr, row, position);
    return cell->red << 16 | cell->green << 8 | cell->blue;
  };
  EXPECT_EQ(color_of(1, 0), 0x00c000);  // A
  EXPECT_EQ(color_of(2, 0), 0xff0000);  // T
  EXPECT_EQ(color_of(1, 3), 0x0000ff);  // C
  EXPECT_EQ(color_of(2, 3), 0x000000);  // G
}

TEST(Display, PlacesResiduesInTheirRegion) {
  // Draws runs as digits, one for each residue, so positions must stay below 10. A minus run
  // counts down from its end: 3 to 5 gives "543".
  const auto text = [](const std::vector<MsaTxtDisp>& runs) {
    std::string text;
    for (const MsaTxtDisp& run : runs) {
      for (int32_t i = 0; i < run.width(); ++i) {
        text += run.is_gap()                 ? '~'
                : run.strand == STRAND_MINUS ? char('0' + run.to - i)
                                             : char('0' + run.from + i);
      }
    }
    return text;
  };
  const Span residues{3, 5};
  EXPECT_EQ(text(UAMgrInitBitList(residues, STRAND_PLUS, 10, Justify::kLeft)), "345~~~~~~~");
  EXPECT_EQ(text(UAMgrInitBitList(residues, STRAND_MINUS, 10, Justify::kRight)), "~~~~~~~543");
  // Seven columns are left over beside the three residues. They can't be halved, and the odd one
  // goes in front: four before, three behind.
  EXPECT_EQ(text(UAMgrInitBitList(residues, STRAND_PLUS, 10, Justify::kCentred)), "~~~~345~~~");
  // Three residues can't be halved either: one stays at the left edge and two go to the right one.
  EXPECT_EQ(text(UAMgrInitBitList(residues, STRAND_MINUS, 10, Justify::kSplit)), "5~~~~~~~43");
  EXPECT_EQ(text(UAMgrInitBitList({}, STRAND_PLUS, 4, Justify::kSplit)), "~~~~");
}

TEST(Display, PositionsAndColumnsBelongTogether) {
  // Ten residues, three gap columns and five unaligned residues make 18 columns, cut into
  // paragraphs of 8, 8 and 2. Positions 95 to 99 are in none of the runs.
  const std::vector<ParaG> paragraphs =
      cut_into_paragraphs({{.from = 100, .to = 109, .strand = STRAND_MINUS},
                           {.from = 0, .to = 2, .text_style = TextStyle::kGap},
                           {.from = 90, .to = 94, .is_unaligned = true, .strand = STRAND_MINUS}},
                          8, 0);
  ASSERT_EQ(paragraphs.size(), 3u);
  for (int32_t column = 0; column < 18; ++column) {
    // Columns 0 to 9 show 109 down to 100, columns 10 to 12 are the gap, and column 13 starts
    // again at 94, which is 107 - 13.
    const int32_t position = column < 10 ? 109 - column : column < 13 ? kNoPosition : 107 - column;
    EXPECT_EQ(OVR_GetBspCoordGivenPgpList(paragraphs, column), position) << column;
    if (position == kNoPosition) continue;
    EXPECT_EQ(OVR_GetDispCoordGivenBspCoord(paragraphs, position), column) << position;
  }
  // Of the positions 95 to 101 only 100 and 101 are shown, in columns 9 and 8. On a minus row the
  // first position therefore has the higher column.
  EXPECT_EQ(OVR_GetFirstDispCoordGivenBspCoordRange(paragraphs, 101, 95), 9);
  EXPECT_EQ(OVR_GetLastDispCoordGivenBspCoordRange(paragraphs, 101, 95), 8);
  EXPECT_EQ(OVR_GetDispCoordGivenBspCoord(paragraphs, 95), kNoPosition);

  // The second paragraph holds columns 8 to 15. Column 11 is the second one of the gap that starts
  // at 10, hence the offset 1; columns 16 and 7 lie just outside and find no run.
  const auto [gap, offset] = PLAXOR_GetMsaTxtNode(paragraphs[1], 11);
  ASSERT_NE(gap, nullptr);
  EXPECT_TRUE(gap->is_gap());
  EXPECT_EQ(offset, 1);
  EXPECT_EQ(PLAXOR_GetMsaTxtNode(paragraphs[1], 16).run, nullptr);
  EXPECT_EQ(PLAXOR_GetMsaTxtNode(paragraphs[1], 7).run, nullptr);
  const MsaTxtDisp* run = PLAXOR_GetMsaTxtNodeGivenBioseqCoord(paragraphs, 93);
  ASSERT_NE(run, nullptr);
  EXPECT_TRUE(run->is_unaligned);
  EXPECT_EQ(PLAXOR_GetMsaTxtNodeGivenBioseqCoord(paragraphs, 95), nullptr);
}

class DisplayDump : public InTestDirectory {};

TEST_F(DisplayDump, ListsTheRunsOfEachRow) {
  const OwnedEntry entry = make_sequence("lcl|dumped", "ACGTACGT");
  OvrDisplayList display;
  display.rows.push_back({Owned<SeqId, SeqIdFree>(SeqIdParse("lcl|dumped")),
                          cut_into_paragraphs({{.from = 0, .to = 3, .strand = STRAND_PLUS},
                                               {.from = 0, .to = 1, .text_style = TextStyle::kGap}},
                                              5, 0)});
  // The gap of two is cut at the fifth column, so each paragraph lists one column of it. Gap runs
  // are listed by column, 4 and 5, not by the 0 to 1 they were made with.
  EXPECT_EQ(display_ParaG_content(display, 50), 70);
  EXPECT_EQ(read("zpgplist.txt"),
            "[    0] dumped , size: 8, IsAA :0 \n"
            "  ->ParaG[1] , range (      1..     70):\n"
            "    (   1): range(      0..      3) ( 4), Gap:  0, Strand(1)\n"
            "    (   2): range(      4..      4) ( 1), Gap:  1, Strand(0)\n"
            "            Total = 5.\n"
            "  ->ParaG[2] , range (     71..    140):\n"
            "    (   1): range(      5..      5) ( 1), Gap:  1, Strand(0)\n"
            "            Total = 1.\n\n");
}

}  // namespace
}  // namespace quorl
