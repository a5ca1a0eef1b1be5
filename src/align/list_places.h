// Lists of nodes edited by the place of a node in them, from 0.
#pragma once

#include <cstdint>

#include "runtime/types.h"

namespace quorl {

// The node gets that place; false, and nothing changes, when the list is too short for it.
bool SAM_ValNodePut(ValNode** list, ValNode* node, int32_t place);
// These give null when there is no such node.
ValNode* SAM_ValNodeExtract(ValNode** list, int32_t place);  // unlinks it
ValNode* SAM_ValNodeByPosition(ValNode* list, int32_t place);

}  // namespace quorl
