// Displays for editing one piece of an alignment: a block with what is not aligned on both sides of
// it, or such a region alone. Each row is one paragraph.
#pragma once

#include <cstdint>

#include "align/viewer/display_list.h"

namespace quorl {

// Blocks count from 0. False when there is no such block, or the alignment can't be indexed.
bool PLAXOR_CreateDisplayForBlock(SeqAlign* align, int32_t block, OvrDisplayList* display);
// Region 0 lies before the first block, the next one behind it and so on.
bool PLAXOR_CreateDisplayForUnAligned(SeqAlign* align, int32_t region, OvrDisplayList* display);
// One of the two with all that an editor needs: the ruler, and which records the rows are.
bool PLAXOR_CreateDisplay(SeqAlign* align, int32_t number, bool unaligned, OvrDisplayList* display);

// A block of a discontinuous alignment for long rows: they are cut into paragraphs of 10,000
// columns.
bool OVR_BuildDisp_BlockEditor(SeqAlign* align, OvrDisplayList* display, int32_t block);

// The sequences of the rows in the object manager; zeros for those that can't be had.
std::vector<RowEntity> OVR_BuildBspEntitiesTbl(const std::vector<DisplayRow>& rows);

}  // namespace quorl
