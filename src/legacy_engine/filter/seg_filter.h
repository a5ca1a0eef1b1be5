// SEG over sequence records: the stretches of low complexity of a protein or nucleotide sequence.
// The filter itself is search_core/mask/seg.h.
#pragma once

#include "objects/forward.h"
#include "search_core/mask/seg.h"

namespace quorl {

inline constexpr SegParameters kSegNucleotideParameters = {21, 1.4, 1.6, 1, 0, false, 100, 3};

// One interval, packed intervals for several stretches, or null. Without parameters the defaults of
// the alphabet are used. Locations must be whole sequences or intervals.
SeqLoc* SeqlocSegAa(const SeqLoc* location, const SegParameters* parameters);
SeqLoc* BioseqSegAa(const Bioseq* protein, const SegParameters* parameters);
SeqLoc* BioseqSegNa(const Bioseq* nucleotide, const SegParameters* parameters);
SeqLoc* BioseqSeg(const Bioseq* sequence, const SegParameters* parameters);  // of either kind

}  // namespace quorl
