// The gene and the operon that a feature belongs to, as its qualifiers name them.
#pragma once

#include "flatfile/features/gather_values.h"

namespace quorl {

// Fills the slots of names and cross-references. True when the gene, or the operon, doesn't work.
bool gather_gene(const ShownFeature& shown, QualValueArray& values);

}  // namespace quorl
