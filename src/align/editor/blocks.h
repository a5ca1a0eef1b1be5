// Blocks of an edited alignment: stretches of aligned columns, which can grow, shrink, move, come
// and go. Residues only stop or begin to be aligned by that. Blocks count from 0.
//
// A row that has a gap where a block shrinks loses it there: the gap moves away from the block, so
// that the row's residues stay next to it.
#pragma once

#include <cstdint>

#include "align/editor/row_model.h"
#include "align/segment_table.h"

namespace quorl {

int32_t PLAXOR_GetNumBlocks(const PLAXOR_Model& model);
Span block_columns(const PLAXOR_Model& model, int32_t block);  // empty when there is none
// What all rows have in a block.
SegmentTable segments_of_block(const PLAXOR_Model& model, int32_t block);

// So many columns to the right, or to the left for a negative number. False when that makes the
// block vanish or join another one, which ends the move, and when there is no such block.
bool PLAXOR_ShiftLeftBoundary(PLAXOR_Model* model, int32_t block, int32_t amount);
bool PLAXOR_ShiftRightBoundary(PLAXOR_Model* model, int32_t block, int32_t amount);
bool PLAXOR_ShiftBlock(PLAXOR_Model* model, int32_t block, int32_t amount);

bool PLAXOR_DeleteBlock(PLAXOR_Model* model, int32_t block);
bool PLAXOR_CreateBlock(PLAXOR_Model* model, int32_t first, int32_t last);

// Moves the residues of all lines to one side, or the middle. Only without blocks.
enum class LineSide : uint8_t { kLeft, kRight, kMiddle };
bool justify_lines(PLAXOR_Model* model, LineSide side);

}  // namespace quorl
