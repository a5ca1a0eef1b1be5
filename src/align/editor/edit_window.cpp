/*
 * Finds the line and the screen column of a position in the editor's window, and passes typed
 * letters on to the sequence under the caret. SeqPosToLineColumn tries the lines of an item in
 * turn and leaves the arithmetic within a line to SeqPosInLineColumn.
 */
#include "align/editor/edit_window.h"

#include <algorithm>

#include "align/edit/insert_letters.h"
#include "align/editor/coordinates.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/sequence_edit.h"

namespace quorl {

int32_t SeqPosInLineColumn(const EditWindow& window, int32_t block, int32_t position,
                           int32_t start) {
  const int64_t first = int64_t{start} + int64_t{window.line_length} * block - window.first_column;
  // The last line can be shorter than line_length. An empty window has no valid index and ends in
  // COORD_BEFORE below.
  const int64_t end = std::min(first + window.line_length, int64_t(window.positions.size()));
  if (position < 0 || first < 0 || first >= end) return COORD_BEFORE;
  if (position < window.positions[size_t(first)]) return COORD_BEFORE;
  if (position > window.positions[size_t(end - 1)]) return COORD_BEHIND;
  // With a blank after every 10 letters, the position 25 behind the line's first stands in column
  // 25 + 2 = 27.
  const int32_t letters = position - window.positions[size_t(first)];
  return letters + (window.spacing > 0 ? letters / window.spacing : 0);
}

std::optional<WindowPlace> SeqPosToLineColumn(const EditWindow& window, uint16_t entity,
                                              uint32_t item_id, uint16_t item_type,
                                              int32_t position, int32_t start) {
  for (size_t i = 0; i < window.lines.size(); ++i) {
    const EditWindow::Line& line = window.lines[i];
    if (line.entity_id != entity || line.item_id != item_id || line.item_type != item_type) {
      continue;
    }
    const int32_t column = SeqPosInLineColumn(window, line.block, position, start);
    // A negative column means that the position is in another block, so the item's next line is
    // tried.
    if (column >= 0) return WindowPlace{int32_t(i), column};
  }
  return std::nullopt;
}

bool insertchar_atcaret(std::string_view letters, const EditWindow& window) {
  if (!window.caret) return false;
  const int32_t position = SeqLocStart(window.caret.get());
  return insertchar(letters, position == window.length ? kBehindLast : position,
                    SeqLocId(window.caret.get()), window.mol_type, window.splits_features);
}

}  // namespace quorl
