// How many there are of each base, as flat files tell it.
#pragma once

#include <string>

#include "objects/forward.h"

namespace quorl {

// Of a location, or without one of the whole sequence.
std::string base_counts(Bioseq* sequence, const SeqLoc* location, bool embl_style);

}  // namespace quorl
