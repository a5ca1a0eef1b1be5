// When residues come into a sequence or go from it, its alignments follow.
#pragma once

#include "align/span.h"
#include "objects/alignment.h"

namespace quorl {

// Makes room for the residues of a location, in every row of its sequence: what is aligned stays
// so, and the new ones stand against gaps. At the beginning of a row or before it the row only
// moves. Gives the list.
SeqAlign* SeqAlignInsertByLoc(const SeqLoc* location, SeqAlign* aligns);
// Leaves gaps where the location was, and moves what follows on the sequence. Gives the list.
SeqAlign* SeqAlignDeleteByLoc(const SeqLoc* location, SeqAlign* aligns);

// New alignments without a range of columns. It begins in the first alignment that is long enough,
// and ends in that or the next one that is; each counts its own columns, and those between are
// gone. Null when there are none.
SeqAlign* DeleteRegion(const Span& columns, const SeqAlign* aligns);

}  // namespace quorl
