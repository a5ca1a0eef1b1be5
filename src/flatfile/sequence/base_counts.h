// How long a sequence is, and how many there are of each base, as flat files tell it.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// Of a location, if there is one. A length that nobody knows is told as 0.
int32_t shown_length(const Bioseq& sequence, const SeqLoc* location);

// Of a location, or without one of the whole sequence. Empty when some part of it can't be had: its
// bases would be missing from the counts.
std::string base_counts(Bioseq* sequence, const SeqLoc* location, bool embl_style);

}  // namespace quorl
