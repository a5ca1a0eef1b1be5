// How many there are of each base, as flat files tell it.
#pragma once

#include <string>

#include "objects/forward.h"

namespace quorl {

// Of a location, or without one of the whole sequence. Empty when some part of it can't be had: its
// bases would be missing from the counts.
std::string base_counts(Bioseq* sequence, const SeqLoc* location, bool embl_style);

}  // namespace quorl
