// Qualifiers: does the kind of feature have them, and are their values what they should be?
#pragma once

#include "validator/state.h"

namespace quorl {

void ValidateImpFeat(ValidStruct* state, const SeqFeat* feature);     // taken over from a flat file
void ValidateNonImpFeat(ValidStruct* state, const SeqFeat* feature);  // all others
// Of a feature, a gene or a protein: nodes that hold a Dbtag each.
void CheckForIllegalDbxref(ValidStruct* state, const ValNode* databases);
// Does it look like an accession of the reference collection, such as "NM_000014"?
bool IsNuclAcc(const char* text);
void ValidateGoTermUserObject(ValidStruct* state, const UserObject* object);

}  // namespace quorl
