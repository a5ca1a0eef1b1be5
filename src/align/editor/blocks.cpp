#include "align/editor/blocks.h"

#include <algorithm>
#include <cstdlib>

#include "align/editor/gap_edits.h"

namespace quorl {

namespace {

using Columns = std::vector<int32_t>::iterator;

bool PLAXOR_IsStartOfAlignment(const PLAXOR_Model& model, int32_t column) {
  return model.aligned[column] && (column == 0 || !model.aligned[column - 1]);
}

// Empty when there is no such block.
Span block_columns(const PLAXOR_Model& model, int32_t block) {
  for (int32_t column = 0; column < model.columns(); ++column) {
    if (!PLAXOR_IsStartOfAlignment(model, column) || block-- > 0) continue;
    Span columns{column, column};
    while (columns.to + 1 < model.columns() && model.aligned[columns.to + 1]) ++columns.to;
    return columns;
  }
  return {};
}

// Where the unaligned stretch before a column begins, and the one behind it ends.
int32_t stretch_before(const PLAXOR_Model& model, int32_t column) {
  while (column > 0 && !model.aligned[column - 1]) --column;
  return column;
}
int32_t stretch_behind(const PLAXOR_Model& model, int32_t column) {
  while (column + 1 < model.columns() && !model.aligned[column + 1]) ++column;
  return column + 1;
}

// One column less at either end, by its number. Gaps go to the far end of the unaligned stretch
// beside the block.
void PLAXOR_ShiftLeftBoundaryRight1(PLAXOR_Model* model, int32_t first, int32_t stretch) {
  for (EditedRow& row : model->rows) {
    if (!row.is_gap(first)) continue;
    const Columns columns = row.edit().begin();
    std::rotate(columns + stretch, columns + first, columns + first + 1);
  }
  model->aligned[first] = false;
}
void PLAXOR_ShiftRightBoundaryLeft1(PLAXOR_Model* model, int32_t last, int32_t stretch_end) {
  for (EditedRow& row : model->rows) {
    if (!row.is_gap(last)) continue;
    const Columns columns = row.edit().begin();
    std::rotate(columns + last, columns + last + 1, columns + stretch_end);
  }
  model->aligned[last] = false;
}

// One column more.
void PLAXOR_ShiftLeftBoundaryLeft1(PLAXOR_Model* model, Span* block) {
  if (block->from == 0) {
    PLAXOR_AddGapToStartOfAllRows(model);
    *block = {1, block->to + 1};
  }
  model->aligned[--block->from] = true;
}
void PLAXOR_ShiftRightBoundaryRight1(PLAXOR_Model* model, Span* block) {
  if (block->to + 1 == model->columns()) PLAXOR_AddGapToEndOfAllRows(model);
  model->aligned[++block->to] = true;
}

// Moves a boundary column by column, as long as there are as many blocks as before.
template <class Step>
bool shift_boundary(PLAXOR_Model* model, int32_t number, int32_t amount, Step step) {
  Span block = number < 0 ? Span{} : block_columns(*model, number);
  if (block.empty()) return false;
  const auto stands_alone = [&] {
    return !block.empty() && (block.from == 0 || !model->aligned[block.from - 1]) &&
           (block.to + 1 == model->columns() || !model->aligned[block.to + 1]);
  };
  const int32_t before = stretch_before(*model, block.from),
                behind = stretch_behind(*model, block.to);
  for (int32_t i = 0; i < std::abs(amount) && stands_alone(); ++i) {
    step(&block, amount > 0, before, behind);
  }
  const int32_t blocks = PLAXOR_GetNumBlocks(*model) + !stands_alone();
  if (!keeps_end_gaps()) PLAXOR_RemoveAlignedGapsFromEnds(model);
  PLAXOR_CleanEnds(model);
  return PLAXOR_GetNumBlocks(*model) == blocks;
}

bool is_padding(const PLAXOR_Model& model, const EditedRow& row, int32_t column) {
  return !model.aligned[column] && row.is_gap(column);
}
int32_t padding_before(const PLAXOR_Model& model, const EditedRow& row) {
  int32_t columns = 0;
  while (columns < model.columns() && is_padding(model, row, columns)) ++columns;
  return columns;
}
int32_t padding_behind(const PLAXOR_Model& model, const EditedRow& row) {
  int32_t columns = 0;
  while (columns < model.columns() && is_padding(model, row, model.columns() - 1 - columns)) {
    ++columns;
  }
  return columns;
}

// Moves the residues of each line by so many columns to the right.
template <class ShiftOf>
bool justify(PLAXOR_Model* model, ShiftOf shift_of) {
  if (PLAXOR_GetNumBlocks(*model) > 0) return false;
  for (const int32_t number : rows_by_line(*model)) {
    EditedRow& row = model->rows[number];
    const int32_t before = padding_before(*model, row), after = padding_behind(*model, row);
    if (before == model->columns()) continue;
    const int32_t shift = shift_of(before, after);
    std::vector<int32_t>& positions = row.edit();
    std::rotate(positions.begin(), shift < 0 ? positions.begin() - shift : positions.end() - shift,
                positions.end());
  }
  return true;
}

}  // namespace

int32_t PLAXOR_GetNumBlocks(const PLAXOR_Model& model) {
  int32_t blocks = 0;
  for (int32_t column = 0; column < model.columns(); ++column) {
    blocks += PLAXOR_IsStartOfAlignment(model, column);
  }
  return blocks;
}

int32_t PLAXOR_GetAlignStart(const PLAXOR_Model& model, int32_t block) {
  const Span columns = block_columns(model, block);
  return columns.empty() ? kNone : columns.from;
}

int32_t PLAXOR_GetAlignStop(const PLAXOR_Model& model, int32_t block) {
  const Span columns = block_columns(model, block);
  return columns.empty() ? kNone : columns.to;
}

int32_t PLAXOR_GetBlockWidth(const PLAXOR_Model& model, int32_t block) {
  const Span columns = block_columns(model, block);
  return columns.empty() ? kNone : columns.length();
}

SegmentTable PLAXOR_CreateArraysForDenseSeg(const PLAXOR_Model& model, int32_t block) {
  SegmentTable table(int(model.rows.size()));
  const Span columns = block_columns(model, block);
  std::vector<SegmentTable::Cell> cells(model.rows.size());
  for (int32_t column = columns.from; column <= columns.to; ++column) {
    for (size_t row = 0; row < cells.size(); ++row) {
      cells[row] = {model.rows[row].positions()[column], model.rows[row].strand()};
    }
    table.append(1, cells);
  }
  table.fuse();
  return table;
}

bool PLAXOR_ShiftLeftBoundary(PLAXOR_Model* model, int32_t block, int32_t amount) {
  return shift_boundary(model, block, amount, [&](Span* columns, bool right, int32_t before, int) {
    if (!right) return PLAXOR_ShiftLeftBoundaryLeft1(model, columns);
    PLAXOR_ShiftLeftBoundaryRight1(model, columns->from++, before);
  });
}

bool PLAXOR_ShiftRightBoundary(PLAXOR_Model* model, int32_t block, int32_t amount) {
  return shift_boundary(model, block, amount, [&](Span* columns, bool right, int, int32_t behind) {
    if (right) return PLAXOR_ShiftRightBoundaryRight1(model, columns);
    PLAXOR_ShiftRightBoundaryLeft1(model, columns->to--, behind);
  });
}

bool PLAXOR_ShiftBlock(PLAXOR_Model* model, int32_t block, int32_t amount) {
  const int32_t step = amount < 0 ? -1 : 1;
  const auto first = amount < 0 ? PLAXOR_ShiftLeftBoundary : PLAXOR_ShiftRightBoundary;
  const auto second = amount < 0 ? PLAXOR_ShiftRightBoundary : PLAXOR_ShiftLeftBoundary;
  for (int32_t i = 0; i < std::abs(amount); ++i) {
    if (!first(model, block, step) || !second(model, block, step)) return false;
  }
  return amount != 0;
}

int32_t PLAXOR_DeleteBlock(PLAXOR_Model* model, int32_t block) {
  const Span columns = block_columns(*model, block);
  const int32_t behind = columns.empty() ? 0 : stretch_behind(*model, columns.to);
  for (int32_t column = columns.to; column >= columns.from; --column) {
    PLAXOR_ShiftRightBoundaryLeft1(model, column, behind);
  }
  PLAXOR_CleanEnds(model);
  return columns.length();
}

bool PLAXOR_CreateBlock(PLAXOR_Model* model, int32_t first, int32_t last) {
  if (first < 0 || last < first || last >= model->columns()) return false;
  std::fill(model->aligned.begin() + first, model->aligned.begin() + last + 1, true);
  if (!keeps_end_gaps()) PLAXOR_RemoveAlignedGapsFromEnds(model);
  return true;
}

void PLAXOR_RemoveAlignedGapsFromEnds(PLAXOR_Model* model) {
  Span columns;
  for (int32_t block = 0; !(columns = block_columns(*model, block)).empty();) {
    std::vector<const EditedRow*> rows;
    for (const EditedRow& row : model->rows) {
      for (int32_t column = columns.from; column <= columns.to; ++column) {
        if (row.is_gap(column)) continue;
        rows.push_back(&row);
        break;
      }
    }
    const auto has_gap = [&](int32_t column) {
      return std::ranges::any_of(rows, [&](const EditedRow* row) { return row->is_gap(column); });
    };
    const int32_t before = stretch_before(*model, columns.from),
                  behind = stretch_behind(*model, columns.to);
    while (!columns.empty()) {  // from both ends, so that what is left meets in the middle
      const bool at_start = has_gap(columns.from), at_end = has_gap(columns.to);
      if (!at_start && !at_end) break;
      if (at_start) PLAXOR_ShiftLeftBoundaryRight1(model, columns.from++, before);
      if (at_end && !columns.empty()) PLAXOR_ShiftRightBoundaryLeft1(model, columns.to--, behind);
    }
    if (!columns.empty()) ++block;
  }
}

int32_t PLAXOR_GetNumLeadingUnAlignedGaps(const PLAXOR_Model& model, int32_t line) {
  const EditedRow* row = row_on(model, line);
  return row ? padding_before(model, *row) : 0;
}

int32_t PLAXOR_GetNumTrailingUnAlignedGaps(const PLAXOR_Model& model, int32_t line) {
  const EditedRow* row = row_on(model, line);
  return row ? padding_behind(model, *row) : 0;
}

bool PLAXOR_LeftJustify(PLAXOR_Model* model) {
  return justify(model, [](int32_t before, int32_t) { return -before; });
}

bool PLAXOR_RightJustify(PLAXOR_Model* model) {
  return justify(model, [](int32_t, int32_t after) { return after; });
}

bool PLAXOR_CenterJustify(PLAXOR_Model* model) {
  return justify(model, [](int32_t before, int32_t after) { return (after - before) / 2; });
}

}  // namespace quorl
