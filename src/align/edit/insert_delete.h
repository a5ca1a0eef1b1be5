// When residues come into a sequence or go from it, its alignments follow.
#pragma once

#include <cstdint>
#include <span>

#include "align/span.h"
#include "objects/alignment.h"

namespace quorl {

// So many residues come before a position, or go from there on when the count is negative.
struct ResidueChange {
  int32_t position, count;
};
// Lets every row of a sequence follow its changes; each counts positions after those before it.
// What is aligned stays so. Residues that come, and the partners of those that go, stand against
// gaps. Gives the list, without diagonals that are gone.
SeqAlign* follow_changes(const SeqId* sequence, std::span<const ResidueChange> changes,
                         SeqAlign* aligns);

// The same for the residues of one location, which come, or were there.
SeqAlign* SeqAlignInsertByLoc(const SeqLoc* location, SeqAlign* aligns);
SeqAlign* SeqAlignDeleteByLoc(const SeqLoc* location, SeqAlign* aligns);

// New alignments without a range of columns. It begins in the first alignment that is long enough,
// and ends in that or the next one that is; each counts its own columns, and those between are
// gone. Null when there are none.
SeqAlign* DeleteRegion(const Span& columns, const SeqAlign* aligns);

}  // namespace quorl
