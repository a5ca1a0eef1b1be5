// The molecular weight of a protein, as it is after the cell has cut it.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Of a protein feature on its sequence, which is indexed; at most 0 when it is not known. The
// feature of a whole protein stands for what is left without the signal peptide, or else without
// the first methionine; one that is cut into several peptides has no weight of its own.
double MolWtForProtFeat(Bioseq* protein, const SeqFeat& feature);

}  // namespace quorl
