// What a coding region says of its codons.
#pragma once

#include "objects/features/feature.h"

namespace quorl {

// Null for other features, and for a coding region without data.
inline const CdRegion* coding_data(const SeqFeat* feature) {
  return feature && feature->data.choice == SEQFEAT_CDREGION ? record_of<CdRegion>(feature->data)
                                                             : nullptr;
}

// How many bases come before the first whole codon.
constexpr int bases_before_codons(uint8_t frame) {
  return frame == 2 || frame == 3 ? frame - 1 : 0;
}

}  // namespace quorl
