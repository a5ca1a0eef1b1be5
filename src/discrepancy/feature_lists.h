// The features of a sequence that lie within a location, or touch it.
#pragma once

#include <cstdint>

#include "discrepancy/items.h"

namespace quorl {

// Type (SEQFEAT_...) and subtype (FEATDEF_...) are 0 for any. A feature that equals the location is
// not in it, but overlaps it.
ObjectList ListFeaturesInLocation(Bioseq* sequence, const SeqLoc* location, uint8_t type,
                                  uint8_t subtype);
ObjectList ListFeaturesOverlappingLocation(Bioseq* sequence, const SeqLoc* location, uint8_t type,
                                           uint8_t subtype);
ObjectList ListCodingRegionsContainedInSourceFeatures(SeqEntry* entry);

}  // namespace quorl
