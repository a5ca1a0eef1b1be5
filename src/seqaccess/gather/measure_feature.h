// Where a feature falls on the target of a gather walk.
#pragma once

#include "seqaccess/gather/gather.h"

namespace quorl {

// What a feature is measured on: the target of the parameters, or the same stretch on the parts of
// its sequence.
struct TargetView {
  const SeqLoc* location;
  bool reversed;
};

// Fills the context's extremes, ranges and rewritten locations; false when the feature misses the
// target.
bool measure_feature(const SeqFeat* feature, const GatherParams& params, const TargetView& target,
                     GatherItemContext* context);

}  // namespace quorl
