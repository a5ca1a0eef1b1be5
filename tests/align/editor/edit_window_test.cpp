/*
 * Checks how an editing window maps sequence positions to lines and columns on screen, and how
 * typed letters reach the sequence at the caret. The window is filled by hand, so positions and
 * columns of the alignment are equal.
 */
#include "align/editor/edit_window.h"

#include <gtest/gtest.h>

#include <numeric>

#include "align/editor/coordinates.h"
#include "align/row_letters.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// 25 columns, ten on a line, with a blank behind five letters. Each block shows the same sequence.
EditWindow window_of_three_lines() {
  EditWindow window;
  window.length = 25;
  window.line_length = 10;
  window.spacing = 5;
  window.positions.resize(25);
  std::iota(window.positions.begin(), window.positions.end(), 0);
  for (const int32_t block : {0, 1, 2}) window.lines.push_back({1, OBJ_BIOSEQ, 7, block});
  return window;
}

TEST(EditWindow, FindsTheLineAndColumnOfAPosition) {
  const EditWindow window = window_of_three_lines();
  const struct {
    int32_t position, line, column;
  } cases[] = {{0, 0, 0}, {4, 0, 4}, {5, 0, 6}, {16, 1, 7}, {24, 2, 4}};
  for (const auto& test : cases) {
    const auto place = SeqPosToLineColumn(window, 1, 7, OBJ_BIOSEQ, test.position, 0);
    ASSERT_TRUE(place) << test.position;
    EXPECT_EQ(place->line, test.line) << test.position;
    EXPECT_EQ(place->column, test.column) << test.position;
  }
  EXPECT_FALSE(SeqPosToLineColumn(window, 1, 7, OBJ_BIOSEQ, 25, 0));
  EXPECT_FALSE(SeqPosToLineColumn(window, 1, 8, OBJ_BIOSEQ, 3, 0));
  EXPECT_EQ(SeqPosInLineColumn(window, 1, 9, 0), COORD_BEFORE);
  EXPECT_EQ(SeqPosInLineColumn(window, 1, 20, 0), COORD_BEHIND);
}

TEST(EditWindow, TypesLettersAtTheCaret) {
  const OwnedEntry entry = make_sequence("lcl|typed", "ACGTACGTACGTACGTACGTACGTA");
  EditWindow window = window_of_three_lines();
  window.mol_type = MOL_DNA;
  EXPECT_FALSE(insertchar_atcaret("gg", window));
  window.caret.reset(interval("lcl|typed", 2, 2));
  EXPECT_TRUE(insertchar_atcaret("tt", window));
  // The sequence has 27 letters by now, but the caret counts the 25 columns of the window. Letters
  // typed there go behind the whole sequence.
  window.caret.reset(interval("lcl|typed", 25, 25));  // behind the last column
  EXPECT_TRUE(insertchar_atcaret("cc", window));
  EXPECT_EQ(read_letters(sequence_of(entry), 0, 28, STRAND_PLUS), "ACTTGTACGTACGTACGTACGTACGTACC");
}

}  // namespace
}  // namespace quorl
