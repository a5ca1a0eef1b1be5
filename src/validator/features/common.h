// What every feature has to stand, whatever its kind.
#pragma once

#include "validator/sequence/context.h"

namespace quorl {

void ValidateSeqFeatCommon(BioseqValidState* record, const FeatureIndexContext& context);
// Is the sequence of the location built from others that the record doesn't hold?
bool DeltaOrFarSeg(const ValidStruct* state, const SeqLoc* location);

}  // namespace quorl
