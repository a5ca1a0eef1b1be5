// One feature by itself: all checks that don't need its neighbours.
#pragma once

#include "validator/state.h"

namespace quorl {

void ValidateSeqFeat(ValidStruct* state, SeqFeat* feature);

}  // namespace quorl
