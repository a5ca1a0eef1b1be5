// The records behind the sequences that locations name.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Frees the loaded records of all sequences that a chain of locations lies on.
void FreeSeqLocSetComponents(const SeqLoc* locations);

}  // namespace quorl
