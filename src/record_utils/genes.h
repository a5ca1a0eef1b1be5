// Which gene a feature belongs to. Needs the feature index.
#pragma once

#include "objects/forward.h"

namespace quorl {

const GeneRef* gene_of(const SeqFeat* feature);  // its data; null for all but genes

// The gene that the feature names, else the one that it lies on; null when it says that it has
// none.
SeqFeat* GetGeneForFeature(const SeqFeat* feature);
// Is the feature, or its gene, one that doesn't work?
bool IsPseudo(const SeqFeat* feature);

}  // namespace quorl
