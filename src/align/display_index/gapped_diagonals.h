// Alignments as chains of diagonals that keep the gaps, with -1 for a row's start, and back.
#pragma once

#include <cstdint>

#include "objects/alignment.h"

namespace quorl {

// New diagonals for the columns that the alignment has of from..to. It gets an index, but diagonals
// are cut one by one, each in its own columns.
DenseDiag* AlnMgrSeqAlignToDDP(SeqAlign* align, int32_t from, int32_t to);

// New dense segments with the rows of the first diagonal, one for each.
DenseSeg* DenseDiagToGlobalDenseSeg(const DenseDiag* diagonals);

}  // namespace quorl
