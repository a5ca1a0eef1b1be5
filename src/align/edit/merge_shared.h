// Joins alignments that have a sequence in common into one.
#pragma once

#include "objects/alignment.h"

namespace quorl {

// A new alignment with the rows of all of them: each alignment hangs on a sequence that those
// before it have, too. What only some have there stands beside gaps of the others. Null when one
// shares no sequence, and for standard segments.
SeqAlign* SeqAlignListMergeAll(const SeqAlign* aligns);

}  // namespace quorl
