// Small changes to alignments in place.
#pragma once

#include "objects/forward.h"

namespace quorl {

// The same alignments read from their other ends: strands turn, segments change their order,
// coordinates stay. Diagonals and dense segments only. Gives the list.
SeqAlign* SeqAlignListReverseStrand(SeqAlign* aligns);

}  // namespace quorl
