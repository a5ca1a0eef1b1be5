// Where a feature falls on the target of a gather walk.
#pragma once

#include "seqaccess/gather/gather.h"

namespace quorl {

// Fills the context's extremes, ranges and rewritten locations; false when the feature misses the
// target.
bool measure_feature(const SeqFeat* feature, const GatherParams& params,
                     GatherItemContext* context);

}  // namespace quorl
