// Checks that compare the features, publications and identifiers of a whole record.
#pragma once

#include "validator/state.h"

namespace quorl {

void ValidateGeneLocusTags(ValidStruct* state, SeqEntry* top);
void ValidateShortIntrons(ValidStruct* state, SeqEntry* top);
// Do the user's lists of enzyme numbers agree with each other? Once in a process.
void TestDeletedOrReplacedECnumbers(ValidStruct* state);
void ValidateFeatCits(ValidStruct* state, SeqEntry* entry);
void ValidateFeatIDs(ValidStruct* state, uint16_t entity);
void ValidateSeqIdCase(ValidStruct* state, SeqEntry* entry);

}  // namespace quorl
