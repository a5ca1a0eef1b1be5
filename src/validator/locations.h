// Locations: do their parts lie on their sequences, in order, on one strand, and only once?
#pragma once

#include "validator/state.h"

namespace quorl {

// Of the feature or sequence at hand. The label says which location it is.
void ValidateSeqLoc(ValidStruct* state, const SeqLoc* location, const char* label);
void ValidateAnticodon(ValidStruct* state, const SeqLoc* anticodon);

// Does a part lie on a sequence that isn't in memory, be it inside another?
bool LocationIsFar(const SeqLoc* location);
bool NoFetchFunctions();
// The same, if nothing can fetch it: then a check cannot be made, which is noted.
bool cannot_be_read(ValidStruct* state, const SeqLoc* location);

}  // namespace quorl
