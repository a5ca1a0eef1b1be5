// Selecting stretches of sequences (objmgr/selection.h) by their location.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// The entity of a loaded sequence, and its number there; 0 when it isn't loaded. `item_id` may be
// null.
uint16_t BioseqFindEntity(const SeqId* id, uint32_t* item_id);

// What is selected runs from the start of the location to its end. False when it isn't on one
// loaded sequence; otherwise the answers of the ObjMgr... functions.
bool SeqMgrSelect(const SeqLoc* location);
bool SeqMgrAlsoSelect(const SeqLoc* location);
bool SeqMgrDeSelect(const SeqLoc* location);
bool SeqMgrSetColor(const SeqLoc* location, const uint8_t* rgb);  // red, green and blue

}  // namespace quorl
