// Proteins for coding regions that have none yet.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Makes the protein that the coding region translates to, and puts it into the record. It takes
// over features and descriptors of a product that was only a placeholder. A null `id` gives it a
// new local one. False for other features, and when there is a product already.
bool LoadProteinForCdRegion(SeqFeat* coding_region, const SeqId* id);

// A new local identifier for the next protein of a record: the name of its nucleotide sequence, or
// of the location's, and one more than its coding regions. Null after a message for neither.
SeqId* MakeNewProteinId(const SeqLoc* location, const SeqId* nucleotide);

}  // namespace quorl
