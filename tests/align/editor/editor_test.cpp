/*
 * Checks the block editor from an indexed alignment through its display to the edited model and
 * back to a display. PLAXOR_New turns a display into a model of rows and aligned columns, edits
 * change that model in place, and PLAXOR_PopListNew makes a display from it again. Small models
 * are written as texts and compared as texts. Two randomised tests with fixed seeds check rules
 * that hold across many edits: residues keep their order, and a long move equals its single steps.
 */
#include <gtest/gtest.h>

#include "align/display_index/build.h"
#include "align/editor/block_display.h"
#include "align/editor/blocks.h"
#include "align/editor/gap_edits.h"
#include "align/editor/undo_stack.h"
#include "align/viewer/display_fasta.h"
#include "objmgr/registry.h"
#include "tests/align/random_alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Rows as texts: letters of a row in order, "-" for gaps. "=" marks aligned columns.
OvrDisplayList display_of(const std::string& columns, const std::vector<std::string>& rows) {
  // Each character becomes a run of one column. Residues are numbered from 100 whatever their
  // letter, so \"ab-c\" gives 100, 101, a gap and 102. A gap run carries its column instead of a
  // position.
  OvrDisplayList display;
  display.aln_length = int32_t(columns.size());
  for (const std::string& text : rows) {
    ParaG paragraph{.last_letter = int32_t(text.size()) - 1};
    int32_t position = 100;
    for (size_t i = 0; i < text.size(); ++i) {
      const bool is_gap = text[i] == '-';
      const int32_t place = is_gap ? int32_t(i) : position++;
      paragraph.run_list.push_back({.from = place,
                                    .to = place,
                                    .is_unaligned = columns[i] != '=',
                                    .text_style = is_gap ? TextStyle::kGap : TextStyle::kResidues,
                                    .strand = STRAND_PLUS});
    }
    display.rows.emplace_back().paragraphs.push_back(std::move(paragraph));
  }
  return display;
}

std::string columns_of(const PLAXOR_Model& model) {
  std::string text;
  for (const bool aligned : model.aligned) text += aligned ? '=' : '.';
  return text;
}
// Letters come from positions, 100 being 'a', and not from the text the row was made of. A lost,
// doubled or swapped residue therefore shows in the result.
std::string row_of(const PLAXOR_Model& model, size_t row) {
  std::string text;
  for (const int32_t position : model.rows[row].positions()) {
    text += position == kNone ? '-' : char('a' + position - 100);
  }
  return text;
}

TEST(AlignmentEditor, ShowsHidesAndMovesRows) {
  PLAXOR_Model model = PLAXOR_New(display_of("==", {"ab", "ab", "ab"}));
  EXPECT_TRUE(PLAXOR_HideRow(&model, 0));
  EXPECT_FALSE(PLAXOR_HideRow(&model, 0));
  EXPECT_EQ(rows_by_line(model), (std::vector<int32_t>{1, 2}));
  EXPECT_TRUE(PLAXOR_MoveRow(&model, 1, 0));
  EXPECT_EQ(PLAXOR_GetInsertRow(model, 0), 0);
  EXPECT_TRUE(PLAXOR_ShowRow(&model, 0));
  EXPECT_EQ(rows_by_line(model), (std::vector<int32_t>{0, 2, 1}));
  EXPECT_FALSE(PLAXOR_MoveRow(&model, 0, 3));
  PLAXOR_RestoreRowOrder(&model);
  EXPECT_EQ(rows_by_line(model), (std::vector<int32_t>{0, 1, 2}));
}

TEST(AlignmentEditor, GapsPushAndPullTheRestOfTheirRow) {
  PLAXOR_Model model = PLAXOR_New(display_of("======", {"abcdef", "abcde-"}));
  EXPECT_TRUE(PLAXOR_InsertGap(&model, 1, 2));
  EXPECT_EQ(row_of(model, 1), "ab-cde");
  // Row 1 could absorb its gap in the free column at its end, but row 0 is full. The new column at
  // the end is not aligned, and f moves into it.
  EXPECT_TRUE(PLAXOR_InsertGap(&model, 0, 2));  // needs a new column
  EXPECT_EQ(row_of(model, 0), "ab-cdef");
  EXPECT_EQ(columns_of(model), "======.");
  EXPECT_FALSE(PLAXOR_InsertGap(&model, 0, 6));  // not aligned
  EXPECT_FALSE(PLAXOR_RemoveGap(&model, 0, 0));  // a residue
  EXPECT_TRUE(PLAXOR_RemoveGap(&model, 0, 2));
  EXPECT_EQ(row_of(model, 0), "abcdef");
  // Column 6 holds only gaps once f is back, so it is dropped again.
  EXPECT_EQ(columns_of(model), "======");
}

TEST(AlignmentEditor, GapsAtTheEndOfABlockStayAsTheyAre) {
  PLAXOR_Model model = PLAXOR_New(display_of("====..===", {"abc-defg-"}));
  EXPECT_FALSE(PLAXOR_InsertGap(&model, 0, 3));
  EXPECT_FALSE(PLAXOR_InsertGap(&model, 0, 8));
  EXPECT_EQ(row_of(model, 0), "abc-defg-");
  // The b and c move one column right into the gap at column 3. Nothing behind the block shifts.
  EXPECT_TRUE(PLAXOR_InsertGap(&model, 0, 1));  // but they take up what moves
  EXPECT_EQ(row_of(model, 0), "a-bcdefg-");
}

TEST(AlignmentEditor, BoundariesKeepResiduesNextToTheirBlock) {
  PLAXOR_Model model = PLAXOR_New(display_of("..====..", {"abcdefgh", "-ab-cde-"}));
  // The block shrinks from columns 2 to 5 down to 4 and 5. In the second row a and b, now in front
  // of the block, are pushed right against it, and the gap between them and c moves to the
  // outside.
  EXPECT_TRUE(PLAXOR_ShiftLeftBoundary(&model, 0, 2));  // one column more than it has to
  EXPECT_EQ(columns_of(model), "....==..");
  EXPECT_EQ(row_of(model, 1), "--abcde-");
  EXPECT_TRUE(PLAXOR_ShiftRightBoundary(&model, 0, 1));
  EXPECT_EQ(columns_of(model), "....===.");
  // The block is three columns wide, so -3 uses it up. The call returns false, yet no block
  // remains. The justifying calls below depend on that: they work on whole rows and refuse once a
  // block exists again.
  EXPECT_FALSE(PLAXOR_ShiftRightBoundary(&model, 0, -3));
  EXPECT_EQ(PLAXOR_GetNumBlocks(model), 0);
  EXPECT_TRUE(PLAXOR_RightJustify(&model));
  EXPECT_EQ(row_of(model, 1), "---abcde");
  EXPECT_TRUE(PLAXOR_LeftJustify(&model));
  EXPECT_EQ(row_of(model, 1), "abcde---");
  // Three gaps are shared out as one in front and two behind; the odd one goes behind.
  EXPECT_TRUE(PLAXOR_CenterJustify(&model));
  EXPECT_EQ(row_of(model, 1), "-abcde--");
  EXPECT_EQ(PLAXOR_GetNumTrailingUnAlignedGaps(model, 1), 2);
  // Column 0 is asked for but is a gap in the second row, so the block starts at column 1.
  EXPECT_TRUE(PLAXOR_CreateBlock(&model, 0, 5));
  EXPECT_EQ(columns_of(model), ".=====..");  // the second row begins there
  EXPECT_EQ(PLAXOR_GetNumLeadingUnAlignedGaps(model, 1), 1);
  EXPECT_FALSE(PLAXOR_LeftJustify(&model));
}

TEST(AlignmentEditor, BlocksShrinkFromBothEnds) {
  PLAXOR_Model model = PLAXOR_New(display_of("..====..", {"ab-cd-ef", "abc--def"}));
  // A column at an end of the block goes if either row has a gap in it. Columns 2 and 5 go for the
  // first row, then 3 and 4 for the second, which leaves no block. The residues close up towards
  // the middle and the gaps move outside.
  PLAXOR_RemoveAlignedGapsFromEnds(&model);
  EXPECT_EQ(columns_of(model), "........");
  EXPECT_EQ(row_of(model, 0), "-abcdef-");
  EXPECT_EQ(row_of(model, 1), "-abcdef-");
}

TEST(AlignmentEditor, ABlockMovesAsInSingleSteps) {
  std::mt19937 random(9);
  int moved = 0;
  for (int round = 0; round < 500; ++round) {
    std::string columns(30, '.');
    std::vector<std::string> rows(3, std::string(30, 'x'));
    // The first block stays within columns 3 to 13 and the second within 16 to 26. They never
    // touch, and both have free columns on either side to move into.
    std::fill_n(columns.begin() + 3 + up_to(random, 4), 1 + up_to(random, 6), '=');
    std::fill_n(columns.begin() + 16 + up_to(random, 4), 1 + up_to(random, 6), '=');
    for (std::string& row : rows) {
      for (int i = 0; i < 2; ++i)
        std::fill_n(row.begin() + up_to(random, 24), up_to(random, 5), '-');
    }
    PLAXOR_Model at_once = PLAXOR_New(display_of(columns, rows)), in_steps = at_once;
    const int32_t block = up_to(random, 1), amount = up_to(random, 16) - 8;
    // A move by 0 counts as refused. Otherwise the steps stop at the first refusal and keep what
    // was done, so a long move that returns false must also have gone as far as it could.
    bool stays = amount != 0;
    for (int32_t i = 0; i < std::abs(amount) && stays; ++i) {
      stays = PLAXOR_ShiftBlock(&in_steps, block, amount < 0 ? -1 : 1);
    }
    EXPECT_EQ(PLAXOR_ShiftBlock(&at_once, block, amount), stays);
    ASSERT_EQ(columns_of(at_once), columns_of(in_steps));
    for (size_t row = 0; row < rows.size(); ++row) {
      ASSERT_EQ(row_of(at_once, row), row_of(in_steps, row));
    }
    moved += stays;
  }
  // Guards against a run in which nearly every move is refused and the comparison proves little.
  EXPECT_GT(moved, 50);
}

TEST(AlignmentEditor, BlocksBecomeSegments) {
  const PLAXOR_Model model = PLAXOR_New(display_of(".======.", {"abcdefgh", "abcd--ef"}));
  // The block covers columns 1 to 6. The second row has residues in 1 to 3, a gap in 4 and 5 and e
  // in 6, which gives lengths 3, 2 and 1. The last segment starts at 104 there.
  const SegmentTable table = PLAXOR_CreateArraysForDenseSeg(model, 0);
  ASSERT_EQ(table.size(), 3u);
  EXPECT_EQ(table.length(0), 3);
  EXPECT_EQ(table.length(1), 2);
  EXPECT_EQ(table.cell(2, 1).start, 104);
  EXPECT_TRUE(PLAXOR_CreateArraysForDenseSeg(model, 1).empty());
}

TEST(AlignmentEditor, UndoesAndRedoes) {
  PLAXOR_Stack stack(display_of("===", {"abc", "abc"}));
  EXPECT_FALSE(PLAXOR_Prev(&stack));
  for (int i = 0; i < 2; ++i) {
    // Edits go straight to the current model, and PLAXOR_Add then records the state they led to.
    // One call per edit makes each a step of its own.
    PLAXOR_InsertGap(&stack.current, 0, 0);
    EXPECT_FALSE(PLAXOR_Add(&stack));
  }
  EXPECT_TRUE(PLAXOR_Prev(&stack));
  EXPECT_EQ(row_of(stack.current, 0), "-abc");
  EXPECT_TRUE(PLAXOR_Next(&stack));
  EXPECT_EQ(row_of(stack.current, 0), "--abc");
  EXPECT_TRUE(PLAXOR_Prev(&stack));
  EXPECT_TRUE(PLAXOR_Prev(&stack));
  EXPECT_EQ(row_of(stack.current, 0), "abc");
  PLAXOR_HideRow(&stack.current, 1);
  PLAXOR_Add(&stack);
  EXPECT_FALSE(PLAXOR_Next(&stack));  // another way was taken
  for (int i = 0; i < 400; ++i) PLAXOR_Add(&stack);
  // The number of snapshots is capped at 300. PLAXOR_Add returned false while there was room and
  // returns true once the cap is reached.
  EXPECT_TRUE(PLAXOR_Add(&stack));
  EXPECT_EQ(stack.snapshots.size(), 300u);
}

// Whatever is done to the columns, each row keeps its residues in order, and all rows their length.
TEST(AlignmentEditor, NeverLosesResidues) {
  std::mt19937 random(5);
  for (int round = 0; round < 200; ++round) {
    std::string columns;
    std::vector<std::string> rows(3);
    // Blocks repeat every nine columns and are three to seven wide, depending on the round.
    for (int i = 0; i < 24; ++i) columns += i % 9 < 3 + round % 5 ? '=' : '.';
    for (std::string& row : rows) {
      for (int i = 0; i < 24; ++i) row += up_to(random, 3) ? 'x' : '-';
    }
    PLAXOR_Model model = PLAXOR_New(display_of(columns, rows));
    std::vector<std::string> before;
    for (size_t row = 0; row < 3; ++row) {
      before.push_back(row_of(model, row));
      std::erase(before.back(), '-');
    }
    for (int edit = 0; edit < 30; ++edit) {
      // The column count is read anew for each edit, since edits add and drop columns. Lines,
      // blocks and places may not exist, and results are ignored: a refused edit has to keep the
      // residues too.
      const int32_t line = up_to(random, 2), place = up_to(random, model.columns());
      const int32_t amount = up_to(random, 6) - 3, block = up_to(random, 2);
      switch (up_to(random, 8)) {
        case 0:
          PLAXOR_InsertGap(&model, line, place);
          break;
        case 1:
          PLAXOR_RemoveGap(&model, line, place);
          break;
        case 2:
          PLAXOR_ShiftRow(&model, line, amount, true);
          break;
        case 3:
          PLAXOR_ShiftRow(&model, line, amount, false);
          break;
        case 4:
          PLAXOR_ShiftLeftBoundary(&model, block, amount);
          break;
        case 5:
          PLAXOR_ShiftRightBoundary(&model, block, amount);
          break;
        case 6:
          PLAXOR_ShiftBlock(&model, block, amount);
          break;
        case 7:
          PLAXOR_DeleteBlock(&model, block);
          break;
        default:
          PLAXOR_CreateBlock(&model, place, place + 4);
          break;
      }
      for (size_t row = 0; row < 3; ++row) {
        std::string now = row_of(model, row);
        ASSERT_EQ(int32_t(now.size()), model.columns());
        std::erase(now, '-');
        ASSERT_EQ(now, before[row]);
      }
    }
  }
}

std::string fasta_of(const OvrDisplayList& display, int32_t line_width, bool gapped) {
  std::FILE* file = std::tmpfile();
  EXPECT_TRUE(OVR_DumpSAPInFastaFile(display, line_width, gapped, file));
  // A stream that was written to must be repositioned before it is read. The text is then cut to
  // the bytes read, and output beyond 1000 bytes would be lost.
  std::rewind(file);
  std::string text(1000, '\0');
  text.resize(std::fread(text.data(), 1, text.size(), file));
  std::fclose(file);
  return text;
}

// Two rows with two blocks.
class EditedDisplay : public ::testing::Test {
 protected:
  EditedDisplay() {
    // The first block aligns 2 to 6 of row1 with 4 to 8 of row2, the second 9 to 14 of both. Only
    // row1 has residues between them, 7 and 8. A constructor can't use ASSERT_TRUE, which returns
    // from the function, so the index is checked with EXPECT_TRUE.
    SegmentTable block(2), other(2);
    const SegmentTable::Cell cells[] = {{2, STRAND_PLUS}, {4, STRAND_PLUS}};
    block.append(5, cells);
    const SegmentTable::Cell later[] = {{9, STRAND_PLUS}, {9, STRAND_PLUS}};
    other.append(6, later);
    align_ = set_of({align_of(block), align_of(other)});
    EXPECT_TRUE(AlnMgrIndexSeqAlign(align_.get()));
  }
  const OwnedEntry first_ = make_sequence("lcl|row1", "ACGTACGTACGTACGTACGT");
  const OwnedEntry second_ = make_sequence("lcl|row2", "AACCGGTTAACCGGTTAACC");
  OwnedAlign align_;
};

TEST_F(EditedDisplay, ShowsABlockBetweenWhatIsNotAligned) {
  OvrDisplayList display;
  ASSERT_TRUE(PLAXOR_CreateDisplay(align_.get(), 0, false, &display));
  ASSERT_EQ(display.ruler.size(), 3u);
  EXPECT_EQ(display.ruler[1].align_start, 0);
  ASSERT_EQ(display.entities.size(), 2u);
  EXPECT_EQ(display.entities[1].entity_id, ObjMgrGetEntityIDForPointer(sequence_of(second_)));
  EXPECT_NE(display.entities[1].item_id, 0u);
  // The display has 4 + 5 + 2 = 11 columns: the longer front part, the block and the residues up
  // to the next block. Shorter parts are filled with \"~\" on the side away from the block. Width
  // 8 breaks the line; width 0 doesn't.
  EXPECT_EQ(fasta_of(display, 8, true),
            ">lcl|row1 No definition line found\n~~ACGTAC\nGTA\n"
            ">lcl|row2 No definition line found\nAACCGGTT\nA~~\n");
  EXPECT_EQ(fasta_of(display, 0, false),
            ">lcl|row1 No definition line found\nACGTACGTA\n"
            ">lcl|row2 No definition line found\nAACCGGTTA\n");

  ASSERT_TRUE(PLAXOR_CreateDisplayForUnAligned(align_.get(), 1, &display));
  EXPECT_EQ(display.aln_length, 2);
  EXPECT_FALSE(PLAXOR_CreateDisplayForBlock(align_.get(), 2, &display));
  EXPECT_TRUE(OVR_BuildDisp_BlockEditor(align_.get(), &display, 1));
  EXPECT_EQ(display.aln_length, 2 + 6 + 5);  // with the region in front and the longer tail
}

TEST_F(EditedDisplay, IsRefusedToDamagedAlignments) {
  // The second segment claims far more residues than row1 has. Its end still fits into int32_t, so
  // overflow alone wouldn't reveal it.
  const OwnedAlign damaged(make_dense({"row1", "row2"}, {0, 0, 5, -1}, {5, 2'000'000'000}));
  OvrDisplayList display;
  EXPECT_FALSE(PLAXOR_CreateDisplay(damaged.get(), 0, false, &display));
}

TEST_F(EditedDisplay, ShowsWhatEditsMadeOfIt) {
  OvrDisplayList display;
  ASSERT_TRUE(PLAXOR_CreateDisplay(align_.get(), 0, false, &display));
  PLAXOR_Model model = PLAXOR_New(display);
  EXPECT_EQ(PLAXOR_GetAlignStart(model, 0), 4);
  EXPECT_EQ(PLAXOR_GetAlignStop(model, 0), 8);
  EXPECT_EQ(PLAXOR_GetBlockWidth(model, 0), 5);
  EXPECT_EQ(PLAXOR_GetAlignStart(model, 1), kNone);
  // The block is full in row2, so its last A moves to column 9, which was a gap. No column is
  // added, and the wider block then takes that A in.
  ASSERT_TRUE(PLAXOR_InsertGap(&model, 1, 6));
  ASSERT_TRUE(PLAXOR_ShiftRightBoundary(&model, 0, 1));
  ASSERT_TRUE(PLAXOR_MoveRow(&model, 1, 0));

  const OvrDisplayList edited = PLAXOR_PopListNew(model);
  EXPECT_EQ(fasta_of(edited, 0, true),
            ">lcl|row2 No definition line found\nAACCGG-TTA~\n"
            ">lcl|row1 No definition line found\n~~ACGTACGTA\n");
  ASSERT_EQ(edited.entities.size(), 2u);
  // Entities must follow their rows, or edits would be attributed to the wrong sequence after a
  // move.
  EXPECT_EQ(edited.entities[0].item_id, display.entities[1].item_id);
  EXPECT_EQ(edited.entities[0].entity_id, display.entities[1].entity_id);
  const auto place = PLAXOR_IsColValid(edited.ruler, 10);
  ASSERT_TRUE(place);
  EXPECT_TRUE(place->is_unaligned);
  EXPECT_EQ(place->blocks_before, 1);
  EXPECT_EQ(place->width, 1);
  // The block now covers columns 4 to 9, so column 9 has offset 5. Column 10 is all that is left
  // behind it.
  EXPECT_EQ(PLAXOR_IsColValid(edited.ruler, 9)->offset, 5);
  EXPECT_FALSE(PLAXOR_IsColValid(edited.ruler, 11));
}

TEST(AlignmentEditor, ComparesRulers) {
  const auto ruler_of = [](const std::string& columns) {
    // The text serves as its own row: neither \".\" nor \"=\" is a gap, so each column holds a
    // residue.
    return PLAXOR_ReMakeRuler(PLAXOR_New(display_of(columns, {columns})));
  };
  int32_t first, second;
  // Only the widths of the blocks count, here 2 and 2 in both, whatever lies between them.
  EXPECT_TRUE(PLAXOR_AreSimilarRulers(ruler_of("..==.=="), ruler_of("==...==."), &first, &second));
  EXPECT_EQ(std::pair(first, second), std::pair(kNone, kNone));
  EXPECT_FALSE(PLAXOR_AreSimilarRulers(ruler_of(".==.==="), ruler_of("==.=="), &first, &second));
  // The second blocks differ, 3 columns against 2, and the results are the columns where they
  // begin in each ruler.
  EXPECT_EQ(std::pair(first, second), std::pair(4, 3));
  EXPECT_FALSE(PLAXOR_AreSimilarRulers(ruler_of("==.=="), ruler_of("==."), &first, &second));
}

}  // namespace
}  // namespace quorl
