// Joins two alignments that have a sequence in common into one. For many of them there is
// align/blocks/merged_columns.h.
#pragma once

#include "align/blocks/blocks.h"

namespace quorl {

// The rows of the first list, then those of the second one but the first sequence that both have.
// What only one of them has there stands beside gaps of the other. Empty when they share none, and
// for more columns than can be counted; an empty list leaves the other one as it is.
BlockList SAMergeBlocks(BlockList first, BlockList second);

}  // namespace quorl
