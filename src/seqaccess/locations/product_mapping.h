// Between a feature's own location and its product, most of all between the nucleotides of a coding
// region and its protein. Ends that are partial stay partial.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Where residues `from` to `to` of the product come from, as a chain of intervals. When the product
// has no known start, its first residue takes the bases before the first whole codon with it.
SeqLoc* productInterval_to_locationIntervals(const SeqFeat* feature, int32_t from, int32_t to,
                                             bool starts_partial);
// Where a location on the product comes from; null when it lies on another sequence.
SeqLoc* productLoc_to_locationLoc(const SeqFeat* feature, const SeqLoc* on_product);
inline SeqLoc* aaLoc_to_dnaLoc(const SeqFeat* coding_region, const SeqLoc* on_protein) {
  return productLoc_to_locationLoc(coding_region, on_protein);
}
// The same for a feature of a protein: where the coding region is partial, its ends are taken
// along.
SeqLoc* aaFeatLoc_to_dnaFeatLoc(const SeqFeat* coding_region, const SeqLoc* on_protein);

// The part of the protein that the bases of a location code for; null unless the location lies
// within the coding region. With `merge`, no amino acid comes twice and neighbours are joined. The
// terminator may count as one more residue. *frame receives the place of the last part's first base
// in its codon, 0 to 2, and may be null.
SeqLoc* dnaLoc_to_aaLoc(const SeqFeat* coding_region, const SeqLoc* on_dna, bool merge,
                        int32_t* frame, bool with_terminator);

}  // namespace quorl
