// The proteins of coding regions, for the fixes that need or change them.
#pragma once

#include <cstdint>

#include "discrepancy/items.h"

namespace quorl {

// The largest protein feature on the product; null for none.
SeqFeat* FindBestProtein(const SeqFeat* coding_region);
// Translates a coding region anew, and lets the features and the completeness of its protein
// follow, which gets `new_in_front` residues before the old ones. Pseudogenes, and coding regions
// without a protein or a translation, stay as they are.
void RetranslateOneCDS(SeqFeat* coding_region, int32_t new_in_front);
// Makes the proteins of coding regions that have none. The feature index of their records is gone
// afterwards.
void add_proteins(const ObjectList& coding_regions);

}  // namespace quorl
