// Does a coding region translate into the protein of the record, and an mRNA feature transcribe
// into its transcript?
#pragma once

#include "validator/state.h"

namespace quorl {

void CdTransCheck(ValidStruct* state, const SeqFeat* feature);
void MrnaTransCheck(ValidStruct* state, const SeqFeat* feature);
// Of a coding region that is flagged not to translate into its protein.
void CdConflictCheck(ValidStruct* state, const SeqFeat* feature);

}  // namespace quorl
