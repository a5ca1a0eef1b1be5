// Features for the gaps of sequences that are put together from pieces. Records don't hold them;
// reports show them all the same.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Those of a delta sequence that lie between two positions, in order; null for none. `joints`: also
// for places where residues are not consecutive. They belong to the caller.
SeqFeat* MakeGapFeats(const Bioseq& sequence, bool joints, int32_t from, int32_t to);

}  // namespace quorl
