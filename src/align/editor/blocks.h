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
// The first and the last column of a block, and how many it has; kNone when there is no such block.
int32_t PLAXOR_GetAlignStart(const PLAXOR_Model& model, int32_t block);
int32_t PLAXOR_GetAlignStop(const PLAXOR_Model& model, int32_t block);
int32_t PLAXOR_GetBlockWidth(const PLAXOR_Model& model, int32_t block);
// What all rows have in a block; empty when there is none.
SegmentTable PLAXOR_CreateArraysForDenseSeg(const PLAXOR_Model& model, int32_t block);

// So many columns to the right, or to the left for a negative number. False when that makes the
// block vanish or join another one, which ends the move, and when there is no such block.
bool PLAXOR_ShiftLeftBoundary(PLAXOR_Model* model, int32_t block, int32_t amount);
bool PLAXOR_ShiftRightBoundary(PLAXOR_Model* model, int32_t block, int32_t amount);
bool PLAXOR_ShiftBlock(PLAXOR_Model* model, int32_t block, int32_t amount);

int32_t PLAXOR_DeleteBlock(PLAXOR_Model* model, int32_t block);  // gives its columns, 0 for none
bool PLAXOR_CreateBlock(PLAXOR_Model* model, int32_t first, int32_t last);
// Shortens blocks until they begin and end where all rows have residues. Rows without any in a
// block don't count.
void PLAXOR_RemoveAlignedGapsFromEnds(PLAXOR_Model* model);

// Gaps at the start and at the end of a line that are not aligned.
int32_t PLAXOR_GetNumLeadingUnAlignedGaps(const PLAXOR_Model& model, int32_t line);
int32_t PLAXOR_GetNumTrailingUnAlignedGaps(const PLAXOR_Model& model, int32_t line);
// Moves the residues of all lines to one side, or the middle. False when there are blocks.
bool PLAXOR_LeftJustify(PLAXOR_Model* model);
bool PLAXOR_RightJustify(PLAXOR_Model* model);
bool PLAXOR_CenterJustify(PLAXOR_Model* model);

}  // namespace quorl
