// Copies features to a sequence that is aligned with theirs.
#pragma once

#include <cstdint>

#include "align/span.h"
#include "objects/forward.h"

namespace quorl {

struct FeatureCopy {
  bool one_interval = false;  // for each part, from its first to its last aligned residue
  bool mark_partial = false;  // ends that the alignment doesn't reach, or that are partial already
};

// A new feature with those parts of the location that are aligned, up to the first one that isn't;
// null when there is none. A coding region gets its new reading frame, and the part of its product
// that it still codes for, marked as a placeholder. `source` names the feature's sequence; null: as
// the location does. Diagonals and dense segments only.
SeqFeat* CopyFeatureFromAlign(const SeqFeat* feature, const SeqId* target, const SeqId* source,
                              const SeqAlign* align, const FeatureCopy& options);

// One interval of a location in the same way: a chain of new intervals on the target, or null.
// `covered` receives the first and the last position of the interval that are aligned.
SeqLoc* map_one_location(const SeqLoc* part, const SeqAlign* align, const SeqId* target,
                         bool one_interval, Span* covered);

// Has a coding region one codon more than its product has residues? *protein_length receives the
// product's length, or the number of codons when that can't be had; 0 for other features.
bool CDS_HAS_STOP_CODON(const SeqFeat* feature, int32_t* protein_length);

}  // namespace quorl
