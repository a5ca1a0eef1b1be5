// Sets of sequences: does each hold what its class promises?
#pragma once

#include "validator/state.h"

namespace quorl {

void ValidateBioseqSet(ValidStruct* state, BioseqSet* set);

}  // namespace quorl
