// Children over each other on their master: the parent has a segment wherever one of them begins,
// ends or goes around the master, and each child brings rows of its own.
#pragma once

#include "align/display_index/records.h"

namespace quorl {

// Lays out the listed children, which know their master and have it on the plus strand.
void merge_on_master(AMAlignIndex* index, const SeqId* master);

}  // namespace quorl
