// The window of the alignment editor: which letter stands where, and the place where letters that
// are typed go.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

struct EditWindow {
  struct Line {
    uint16_t entity_id, item_type;  // of what it shows
    uint32_t item_id;
    int32_t block;  // of columns, from 0
  };
  std::vector<Line> lines;
  int32_t length = 0;              // columns of the alignment
  int32_t line_length = 0;         // columns on a line
  int32_t spacing = 0;             // letters between two blanks, 0 for no blanks
  int32_t first_column = 0;        // that the window has
  std::vector<int32_t> positions;  // in the alignment, of each column from that one on

  Owned<SeqLoc, SeqLocFree> caret;  // where letters go; null when it isn't set
  uint8_t mol_type = 0;             // MOL_... of the sequences
  bool splits_features = false;     // by letters that are typed into them
};

// Where a position of an item stands. Blocks are counted from the column `start`.
struct WindowPlace {
  int32_t line, column;
};
std::optional<WindowPlace> SeqPosToLineColumn(const EditWindow& window, uint16_t entity,
                                              uint32_t item_id, uint16_t item_type,
                                              int32_t position, int32_t start);
// Its column in a block; COORD_BEFORE or COORD_BEHIND when it stands in another one.
int32_t SeqPosInLineColumn(const EditWindow& window, int32_t block, int32_t position,
                           int32_t start);

// Types letters at the caret. False when it isn't set, or the sequence can't take them.
bool insertchar_atcaret(std::string_view letters, const EditWindow& window);

}  // namespace quorl
