// Joins alignments that have a sequence in common into one.
#pragma once

#include "align/blocks/blocks.h"
#include "objects/alignment.h"

namespace quorl {

// The rows of the first list, then those of the second one but the first sequence that both have.
// What only one of them has there stands beside gaps of the other. Empty when they share none; an
// empty list leaves the other one as it is.
BlockList SAMergeBlocks(BlockList first, BlockList second);
// On rows of the same sequence, counted from 0.
BlockList merge_on_rows(BlockList first, size_t row, BlockList second, size_t other_row);

// A new alignment with the rows of all of them: each alignment hangs on a sequence that those
// before it have, too. Null when one shares no sequence, and for standard segments.
SeqAlign* SeqAlignListMergeAll(const SeqAlign* aligns);

}  // namespace quorl
