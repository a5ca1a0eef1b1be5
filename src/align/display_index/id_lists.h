// Do two alignments have the same rows?
#pragma once

#include "objects/forward.h"

namespace quorl {

// False when the lists are equal, and when there is nothing to compare.
bool am_is_new_row(const SeqId* ids, const SeqId* before);
bool am_same_ids(const SeqId* others, const SeqId* ids);  // are all of these among the others?

}  // namespace quorl
