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

}  // namespace quorl
