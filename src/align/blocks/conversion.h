// Alignments as lists of blocks, and back.
#pragma once

#include "align/blocks/blocks.h"
#include "objects/alignment.h"

namespace quorl {

// Each segment becomes a block. Diagonals must be pairs, or there is a warning; each one that has
// the first row of the first diagonal brings a row of its own. The first row is on the plus strand
// then, but for standard segments. Empty for other kinds, and for damaged alignments.
BlockList Blockify(const SeqAlign* align);

// A new alignment of dense segments; null for no blocks.
SeqAlign* DeBlockify(const BlockList& blocks);
SeqId* GetSeqIdList(const BlockList& blocks);  // new identifiers of the rows of the first block

}  // namespace quorl
