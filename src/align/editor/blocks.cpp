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

// The first block from a column on; empty when there is none.
Span next_block(const PLAXOR_Model& model, int32_t column) {
  const auto begin = model.aligned.begin(), end = model.aligned.end();
  const auto first = std::find(begin + column, end, true);
  return {int32_t(first - begin), int32_t(std::find(first, end, false) - begin) - 1};
}

Span block_columns(const PLAXOR_Model& model, int32_t number) {
  Span columns = next_block(model, 0);
  while (!columns.empty() && number-- > 0) columns = next_block(model, columns.to + 1);
  return columns;
}

enum class Boundary : uint8_t { left, right };

// A block while it changes, and what isn't aligned beside it. All else stays as it is, so no step
// needs to look at the whole alignment.
class ChangingBlock {
 public:
  ChangingBlock(PLAXOR_Model* model, const Span& columns)
      : model_(*model), columns_(columns), before_(columns.from), behind_(columns.to + 1) {
    while (before_ > 0 && !model_.aligned[before_ - 1]) --before_;
    while (behind_ < model_.columns() && !model_.aligned[behind_]) ++behind_;
  }

  // Column by column; false when the block vanishes or meets another one, which ends it.
  bool shift(Boundary boundary, int32_t amount) {
    for (int32_t i = 0; i < std::abs(amount) && stands_alone(); ++i) {
      if (boundary == Boundary::left) {
        amount > 0 ? PLAXOR_ShiftLeftBoundaryRight1() : PLAXOR_ShiftLeftBoundaryLeft1();
      } else {
        amount > 0 ? PLAXOR_ShiftRightBoundaryRight1() : PLAXOR_ShiftRightBoundaryLeft1();
      }
    }
    return stands_alone();
  }

  // Shortens it until it begins and ends where all rows that it has have residues. False when
  // nothing is left.
  bool remove_gaps_from_ends() {
    std::vector<const EditedRow*> rows;
    for (const EditedRow& row : model_.rows) {
      int32_t column = columns_.from;
      while (column <= columns_.to && row.is_gap(column)) ++column;
      if (column <= columns_.to) rows.push_back(&row);
    }
    const auto has_gap = [&](int32_t column) {
      return std::ranges::any_of(rows, [&](const EditedRow* row) { return row->is_gap(column); });
    };
    while (!columns_.empty()) {  // from both ends, so that what is left meets in the middle
      const bool at_start = has_gap(columns_.from), at_end = has_gap(columns_.to);
      if (!at_start && !at_end) return true;
      if (at_start) PLAXOR_ShiftLeftBoundaryRight1();
      if (at_end && !columns_.empty()) PLAXOR_ShiftRightBoundaryLeft1();
    }
    return false;
  }

 private:
  bool stands_alone() const {
    return !columns_.empty() && (columns_.from == 0 || !model_.aligned[columns_.from - 1]) &&
           (columns_.to + 1 == model_.columns() || !model_.aligned[columns_.to + 1]);
  }

  // One column less. Gaps go to the far end of what isn't aligned there.
  void PLAXOR_ShiftLeftBoundaryRight1() {
    const int32_t first = columns_.from++;
    for (EditedRow& row : model_.rows) {
      if (!row.is_gap(first)) continue;
      const Columns columns = row.edit().begin();
      std::rotate(columns + before_, columns + first, columns + first + 1);
    }
    model_.aligned[first] = false;
  }
  void PLAXOR_ShiftRightBoundaryLeft1() {
    const int32_t last = columns_.to--;
    for (EditedRow& row : model_.rows) {
      if (!row.is_gap(last)) continue;
      const Columns columns = row.edit().begin();
      std::rotate(columns + last, columns + last + 1, columns + behind_);
    }
    model_.aligned[last] = false;
  }

  // One column more.
  void PLAXOR_ShiftLeftBoundaryLeft1() {
    if (columns_.from == 0) {
      PLAXOR_AddGapToStartOfAllRows(&model_);
      columns_ = {1, columns_.to + 1};
      ++behind_;
    }
    model_.aligned[--columns_.from] = true;
  }
  void PLAXOR_ShiftRightBoundaryRight1() {
    if (columns_.to + 1 == model_.columns()) {
      PLAXOR_AddGapToEndOfAllRows(&model_);
      ++behind_;
    }
    model_.aligned[++columns_.to] = true;
  }

  PLAXOR_Model& model_;
  Span columns_;
  int32_t before_, behind_;  // the first column of the stretch before it, the end of that behind it
};

void settle(PLAXOR_Model* model) {
  if (!keeps_end_gaps()) PLAXOR_RemoveAlignedGapsFromEnds(model);
  PLAXOR_CleanEnds(model);
}

bool shift_boundary(PLAXOR_Model* model, int32_t number, Boundary boundary, int32_t amount) {
  const int32_t blocks = PLAXOR_GetNumBlocks(*model);
  if (number < 0 || number >= blocks) return false;
  ChangingBlock(model, block_columns(*model, number)).shift(boundary, amount);
  settle(model);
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
  return shift_boundary(model, block, Boundary::left, amount);
}

bool PLAXOR_ShiftRightBoundary(PLAXOR_Model* model, int32_t block, int32_t amount) {
  return shift_boundary(model, block, Boundary::right, amount);
}

bool PLAXOR_ShiftBlock(PLAXOR_Model* model, int32_t block, int32_t amount) {
  const int32_t step = amount < 0 ? -1 : 1;
  const Boundary first = amount < 0 ? Boundary::left : Boundary::right;
  const Boundary second = amount < 0 ? Boundary::right : Boundary::left;
  if (amount == 0 || !shift_boundary(model, block, first, step) ||
      !shift_boundary(model, block, second, step)) {
    return false;
  }
  // The other blocks have settled with the first step.
  ChangingBlock moved(model, block_columns(*model, block));
  const auto shift = [&](Boundary boundary) {
    return moved.shift(boundary, step) && (keeps_end_gaps() || moved.remove_gaps_from_ends());
  };
  int32_t steps = 1;
  while (steps < std::abs(amount) && shift(first) && shift(second)) ++steps;
  settle(model);
  return steps == std::abs(amount);
}

int32_t PLAXOR_DeleteBlock(PLAXOR_Model* model, int32_t block) {
  const Span columns = block_columns(*model, block);
  if (!columns.empty()) ChangingBlock(model, columns).shift(Boundary::right, -columns.length());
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
  for (Span columns; !(columns = next_block(*model, columns.to + 1)).empty();) {
    ChangingBlock(model, columns).remove_gaps_from_ends();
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
