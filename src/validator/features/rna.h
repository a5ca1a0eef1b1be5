// RNAs: their names and products, and what a tRNA carries and recognises.
#pragma once

#include "validator/state.h"

namespace quorl {

void check_rna(ValidStruct* state, const SeqFeat* feature);

}  // namespace quorl
