// Fixed texts for values of records, and small marks that records carry.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// How a protein sequence was found: "conceptual translation". Null for a value without text.
const char* StringForSeqMethod(int16_t method);
const char* StringForSeqTech(int16_t technique);  // TECH_...

// "Felis sp." for "cat" or "Cats", as a new string; null for an unknown name.
char* TaxNameFromCommon(const char* name);

// The range that a qualifier was given for, kept as a user object; written as "10..20".
UserObject* QualLocCreate(int32_t from, int32_t to);
char* QualLocWrite(const UserObject* object, char* buffer);  // the end of the text, or null

// Does a record of the entry have the mark of those that were fixed?
bool OstrelASN1Detected(SeqEntry* entry);

}  // namespace quorl
