// DUST over sequence records: the stretches of a nucleotide sequence in which few base triplets
// repeat. The filter itself is search_core/mask/dust.h.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// One interval, packed intervals for several stretches, or null. Parts of a location that are no
// nucleotides are left out, with a message. Where a sequence has a gap, positions behind it are
// those of the residues without it. A caller that holds the location's only sequence may pass it.
SeqLoc* SeqLocDustEx(const SeqLoc* location, int32_t level, int32_t window, int32_t linker,
                     const Bioseq* held = nullptr);
SeqLoc* BioseqDustEx(const Bioseq* sequence, int32_t level, int32_t window, int32_t linker);

}  // namespace quorl
