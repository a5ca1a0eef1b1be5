// Children one after the other along their master, where several may lie over the same stretch of
// it. Pieces of the same sequence share a row as long as they follow each other.
#pragma once

#include "align/display_index/records.h"

namespace quorl {

// False, and nothing changes, when stretches of the master overlap each other in part.
bool AlnMgrMakeSegmentedMasterSlave(SeqAlign* parent);

}  // namespace quorl
