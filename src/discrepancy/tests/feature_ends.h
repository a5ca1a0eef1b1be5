// Where a feature begins and ends on its strand, to be compared with what lies around it.
#pragma once

#include <cstdint>
#include <utility>

#include "discrepancy/walks.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

// The biological ends of a location on its sequence, and whether they are partial.
struct FeatureEnds {
  int32_t five = -1, three = -1;
  bool partial5 = false, partial3 = false;

  FeatureEnds(Bioseq* sequence, const SeqLoc* location) {
    CheckSeqLocForPartial(location, &partial5, &partial3);
    const Owned<SeqLoc, SeqLocFree> merged(SeqLocMerge(sequence, location, nullptr, {}));
    if (!merged) return;
    // On a circular sequence the location may run over the origin.
    GetLeftAndRightOffsetsInBioseq(location, sequence, &five, &three,
                                   sequence->topology == TOPOLOGY_CIRCULAR);
    if (is_minus_strand(SeqLocStrand(merged.get()))) std::swap(five, three);
  }
};

// Marks ends as partial, too.
inline void open_ends(SeqFeat* feature, bool five, bool three) {
  if (!five && !three) return;
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(feature->location, &partial5, &partial3);
  SetSeqLocPartial(feature->location, partial5 || five, partial3 || three);
  feature->partial = true;
}

}  // namespace quorl
