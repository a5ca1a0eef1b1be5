// Tests of the texts that sources, and other records, hold.
#pragma once

#include "validator/state.h"

namespace quorl {

struct OrgMod;

// On failure *bad_char is the first character that can't stand there; 0 for a fault of structure.
bool PrimerSeqIsValid(const char* text, char* bad_char);
// Posts each "strain:" and its like in a note, which has a qualifier of its own.
void ValidateSourceQualTags(ValidStruct* state, const char* text);
// Is the value of a variety or subspecies part of the organism's name?
bool ValidateOrgModInTaxName(ValidStruct* state, const OrgMod* mod, const char* taxname,
                             bool variety_found);
bool UnbalancedParentheses(const char* text);
bool StringHasSgml(ValidStruct* state, const char* text);
// Posts it when it has.
void report_sgml(ValidStruct* state, const char* what, const char* text);
bool IsValidSexValue(const char* text);
bool StringHasLMID(const char* text);  // "(LMID 123)"

}  // namespace quorl
