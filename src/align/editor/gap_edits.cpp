/*
 * Opens and closes gaps in single lines and moves lines against the blocks, whose columns stay
 * marked where they are. A step takes one gap out of a line and puts one in elsewhere, so that the
 * line keeps its length; each row has to stay as long as `aligned`. When a line has no gap to
 * give, all rows first get a column at one end. The searches for gaps at the ends of blocks need
 * an unaligned neighbour, so whole-line moves add a column on both sides beforehand and drop it
 * afterwards if it is still empty.
 */
#include "align/editor/gap_edits.h"

#include <algorithm>
#include <cstdlib>

#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

// The first column of an aligned gap at the start of a block, with unaligned columns before it.
int32_t gap_at_start(const PLAXOR_Model& model, const EditedRow& row) {
  for (int32_t column = 1; column < model.columns(); ++column) {
    const bool begins = model.aligned[column] && !model.aligned[column - 1];
    if (begins && row.is_gap(column)) return column;
  }
  return kNone;
}

// The last column of an aligned gap at the end of a block, with unaligned columns behind it.
int32_t gap_at_end(const PLAXOR_Model& model, const EditedRow& row, int32_t from) {
  for (int32_t column = from; column + 1 < model.columns(); ++column) {
    const bool ends = model.aligned[column] && !model.aligned[column + 1];
    if (ends && row.is_gap(column)) return column;
  }
  return kNone;
}

// Only what lies behind the gap moves. With columns 1 to 3 aligned, the row 0 - 1 2 becomes 0 1 2
// -, and residue 0 stays in place. Without such a gap the whole line moves into column 0, which
// has to be a gap by then.
void PLAXOR_ShiftRowLeft1(PLAXOR_Model* model, EditedRow* row) {
  int32_t gap = gap_at_start(*model, *row);
  if (gap == kNone) {
    if (!row->is_gap(0)) PLAXOR_AddGapToStartOfAllRows(model);
    gap = 0;
  }
  std::vector<int32_t>& positions = row->edit();
  positions.erase(positions.begin() + gap);
  positions.push_back(kNone);
}

// What lies from the column on; a gap stands there afterwards. The room comes from behind `from`.
void PLAXOR_ShiftRowRight1(PLAXOR_Model* model, EditedRow* row, int32_t column, int32_t from) {
  int32_t gap = gap_at_end(*model, *row, from);
  if (gap == kNone) {
    if (!row->is_gap(model->columns() - 1)) PLAXOR_AddGapToEndOfAllRows(model);
    gap = model->columns() - 1;
  }
  // `column` must not lie behind the gap. With columns 0 to 2 aligned, the row 0 1 - 2 and column
  // 1, the gap in column 2 goes out and one comes in at 1: 0 - 1 2. Residue 2, outside the block,
  // doesn't move.
  std::vector<int32_t>& positions = row->edit();
  positions.erase(positions.begin() + gap);
  positions.insert(positions.begin() + column, kNone);
}

// Moves the line back until no block ends, or begins, with one of its gaps. Gaps that no residue
// can fill stay.
void fill_gaps_at_ends(PLAXOR_Model* model, EditedRow* row) {
  const auto is_residue = [](int32_t position) { return position != kNone; };
  // Each pass takes a gap from behind the first residue and puts it before it, so the loop ends. A
  // line without residues has nothing to search and returns at once.
  while (true) {
    const std::vector<int32_t>& positions = row->positions();
    const int32_t first = int32_t(std::ranges::find_if(positions, is_residue) - positions.begin());
    if (gap_at_end(*model, *row, first) == kNone) return;
    PLAXOR_ShiftRowRight1(model, row, 0, first);
  }
}
void fill_gaps_at_starts(PLAXOR_Model* model, EditedRow* row) {
  while (true) {
    const std::vector<int32_t>& positions = row->positions();
    int32_t last = model->columns() - 1;
    while (last >= 0 && positions[last] == kNone) --last;
    const int32_t gap = gap_at_start(*model, *row);
    // A gap behind the last residue can't be filled by a move to the left. For a line without
    // residues `last` is -1, which stops here too.
    if (gap == kNone || gap > last) return;
    PLAXOR_ShiftRowLeft1(model, row);
  }
}

// An aligned column never counts, even if all rows have gaps there, so trimming the ends can't
// shorten a block.
bool has_gaps_only(const PLAXOR_Model& model, int32_t column) {
  return !model.aligned[column] &&
         std::ranges::all_of(model.rows, [&](const EditedRow& row) { return row.is_gap(column); });
}

void erase_columns(PLAXOR_Model* model, int32_t first, int32_t end) {
  if (first == end) return;
  model->aligned.erase(model->aligned.begin() + first, model->aligned.begin() + end);
  for (EditedRow& row : model->rows) {
    std::vector<int32_t>& positions = row.edit();
    positions.erase(positions.begin() + first, positions.begin() + end);
  }
}

void insert_column(PLAXOR_Model* model, int32_t column) {
  model->aligned.insert(model->aligned.begin() + column, false);
  for (EditedRow& row : model->rows) {
    std::vector<int32_t>& positions = row.edit();
    positions.insert(positions.begin() + column, kNone);
  }
}

}  // namespace

bool PLAXOR_InsertGap(PLAXOR_Model* model, int32_t line, int32_t column) {
  EditedRow* row = row_on(model, line);
  if (!row || column < 0 || column >= model->columns() || !model->aligned[column]) return false;
  int32_t behind_gap = column;  // a gap that is there already only grows
  while (behind_gap < model->columns() && model->aligned[behind_gap] && row->is_gap(behind_gap)) {
    ++behind_gap;
  }
  // At the end of a block it also takes up what moves.
  const bool ends_block = behind_gap == model->columns() || !model->aligned[behind_gap];
  // From here to the end of the block there are only gaps, so one more would change nothing in it.
  if (behind_gap > column && ends_block) return false;
  PLAXOR_ShiftRowRight1(model, row, column, behind_gap);
  return true;
}

bool PLAXOR_RemoveGap(PLAXOR_Model* model, int32_t line, int32_t column) {
  EditedRow* row = row_on(model, line);
  if (!row || column < 0 || column >= model->columns()) return false;
  if (!model->aligned[column] || !row->is_gap(column)) return false;
  std::vector<int32_t>& positions = row->edit();
  positions.erase(positions.begin() + column);
  // Everything behind the gap moves one to the left, in later blocks too; the new gap at the end
  // keeps the row's length.
  positions.push_back(kNone);
  PLAXOR_CleanEnds(model);
  return true;
}

bool PLAXOR_ShiftRow(PLAXOR_Model* model, int32_t line, int32_t amount, bool clean) {
  EditedRow* row = row_on(model, line);
  if (!row || amount == 0 || model->columns() == 0) return false;
  // Gaps at the ends are at the ends of a block only when there is a column outside.
  PLAXOR_AddGapToStartOfAllRows(model);
  PLAXOR_AddGapToEndOfAllRows(model);
  for (int32_t i = 0; i < std::abs(amount); ++i) {
    if (amount < 0) {
      PLAXOR_ShiftRowLeft1(model, row);
    } else {
      PLAXOR_ShiftRowRight1(model, row, 0, 0);
    }
  }
  // A spare column that has received a residue is no longer empty and stays.
  PLAXOR_RemoveGapFromStartOfAllRows(model);
  PLAXOR_RemoveGapFromEndOfAllRows(model);
  // A move to the left opens gaps at the ends of blocks, one to the right at their starts; that is
  // the side to be filled.
  if (clean && !keeps_end_gaps()) PLAXOR_RemoveAlignedGapsFromEndOfRow(model, line, amount < 0);
  if (clean) PLAXOR_CleanEnds(model);
  return true;
}

void PLAXOR_RemoveAlignedGapsFromEndOfRow(PLAXOR_Model* model, int32_t line, bool at_ends) {
  EditedRow* row = row_on(model, line);
  if (!row || model->columns() == 0) return;
  PLAXOR_AddGapToStartOfAllRows(model);
  PLAXOR_AddGapToEndOfAllRows(model);
  (at_ends ? fill_gaps_at_ends : fill_gaps_at_starts)(model, row);
  PLAXOR_RemoveGapFromStartOfAllRows(model);
  PLAXOR_RemoveGapFromEndOfAllRows(model);
}

void PLAXOR_AddGapToStartOfAllRows(PLAXOR_Model* model) { insert_column(model, 0); }

void PLAXOR_AddGapToEndOfAllRows(PLAXOR_Model* model) { insert_column(model, model->columns()); }

bool PLAXOR_RemoveGapFromStartOfAllRows(PLAXOR_Model* model) {
  if (model->columns() == 0 || !has_gaps_only(*model, 0)) return false;
  erase_columns(model, 0, 1);
  return true;
}

bool PLAXOR_RemoveGapFromEndOfAllRows(PLAXOR_Model* model) {
  const int32_t columns = model->columns();
  if (columns == 0 || !has_gaps_only(*model, columns - 1)) return false;
  erase_columns(model, columns - 1, columns);
  return true;
}

bool PLAXOR_CleanEnds(PLAXOR_Model* model) {
  const int32_t columns = model->columns();
  // If all columns are empty and unaligned, `end` reaches 0 and `first` stays there, so none is
  // counted twice. The end is erased first, because erasing the start would shift its indices.
  int32_t end = columns, first = 0;
  while (end > 0 && has_gaps_only(*model, end - 1)) --end;
  while (first < end && has_gaps_only(*model, first)) ++first;
  erase_columns(model, end, columns);
  erase_columns(model, 0, first);
  return first > 0 || end < columns;
}

bool keeps_end_gaps() {
  // A property that isn't set gives false, so PLAXOR_ShiftRow with `clean` fills the gaps then.
  const auto* setting = static_cast<const char*>(Qel_GetAppProperty("plaxor_nogaps"));
  return setting && *setting == 0;
}

}  // namespace quorl
