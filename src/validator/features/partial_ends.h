// Partial features: do flag, location and product agree, and is there a reason for an end that
// isn't that of the sequence?
#pragma once

#include "validator/state.h"

namespace quorl {

void check_partial(ValidStruct* state, const SeqFeat* feature);

}  // namespace quorl
