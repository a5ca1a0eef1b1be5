// Moves what the qualifiers of a feature say into the fields where readers look for it: exceptions
// to the genetic code ("transl_except"), anticodons, the amino acid of a tRNA.
//
// A qualifier goes only when all that it says stands in the fields; whatever can't be read stays.
// So nothing is lost, and a second run changes nothing. No item moves or is freed.
#pragma once

#include "objects/forward.h"

namespace quorl {

void BasicSeqEntryCleanup(SeqEntry* entry);  // all features of the entry and of those chained to it
void CleanUpSeqFeat(SeqFeat* feature);

// Read a value such as "(pos:100..102,aa:Sec)" into a coding region, or into a tRNA. False, and no
// change, when it can't be read, or a field holds something else.
bool ParseCodeBreak(SeqFeat* coding_region, const char* value);
bool ParseAnticodon(SeqFeat* trna, const char* value);

}  // namespace quorl
