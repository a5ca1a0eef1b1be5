// What displays ask of a chain of alignments before they show it.
#pragma once

#include "align/alignment_access.h"
#include "objects/forward.h"

namespace quorl {

// The sequence that most of them have in a row, the first one of several; null for no chain. It
// belongs to the alignments.
const SeqId* make_master(const SeqAlign* aligns);
// All that they align of a sequence lies between these positions.
AlignedRange get_boundary(const SeqId* master, const SeqAlign* aligns);

// Best first. Takes the chain over and gives the new one, which is the old one when nothing has a
// score.
SeqAlign* sort_align_by_score(SeqAlign* aligns);

}  // namespace quorl
