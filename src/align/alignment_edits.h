// Alignments turned round, copied, and without some of their rows. What changes has no index then,
// and a set that holds it must be indexed again.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// The same alignments read from their other ends: strands turn, segments change their order,
// coordinates stay. Diagonals and dense segments only. Gives the list.
SeqAlign* SeqAlignListReverseStrand(SeqAlign* aligns);
// Reads a pairwise alignment of dense segments so that the row is on the plus strand.
void SeqAlignReverse(SeqAlign* align, int row);
// Swaps the rows of pairwise alignments of dense segments. The new first row is on the plus strand.
void SeqAlignSwapOrder(SeqAlign* aligns);

// New alignments without an index. Real scores keep six digits.
SeqAlign* SeqAlignDup(const SeqAlign* align);
SeqAlign* SeqAlignListDup(const SeqAlign* aligns);

// Takes the rows of a sequence out, and with them alignments that have no more than one row left.
// Gives the list.
SeqAlign* SeqAlignBioseqDeleteById(SeqAlign* aligns, const SeqId* id);
// The same in the first annotation with alignments of each sequence and set of an entry.
SeqEntry* SeqAlignBioseqDeleteByIdFromSeqEntry(SeqEntry* entry, const SeqId* id);

}  // namespace quorl
