// Children over each other on their master: the parent has a segment wherever one of them begins,
// ends or goes around the master, and each child brings rows of its own.
#pragma once

#include "align/display_index/records.h"

namespace quorl {

// Lays out the listed children, which know their master and have it on the plus strand. A parent
// that doesn't list any yet, but has a master, lists all. False when one of them doesn't have it,
// or not in order.
bool AlnMgrForceMasterSlave(SeqAlign* parent);

}  // namespace quorl
