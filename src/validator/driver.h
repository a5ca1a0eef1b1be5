// Checks a whole record, as a strict curator would before it is published.
#pragma once

#include "validator/state.h"

namespace quorl {

// An entry with all that it holds; of a submission also the entries behind it. The counts of the
// state are those of all of them. False when there is nothing to check.
bool ValidateSeqEntry(SeqEntry* entry, ValidStruct* state);

}  // namespace quorl
