// Features for the gaps of sequences that are put together from pieces. Records don't hold them;
// reports show them all the same.
#pragma once

#include "objects/forward.h"

namespace quorl {

// A list of sequence records that hold nothing but such features, one for each delta sequence of
// the entry; null for none. `joints`: also for places where residues are not consecutive.
ValNode* MakeGapFeats(SeqEntry* entry, bool joints);
void free_gap_features(ValNode* holders);

}  // namespace quorl
