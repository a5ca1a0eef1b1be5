// Sequences from the remote retrieval service, as one more source of the object manager: while it
// is enabled, BioseqLockById and the like also find its sequences.
//
// There is no such service yet: it says so when it is asked for.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// One more user of the service, which is opened at once with `now`. False when it is unavailable.
bool VORNABioseqFetchEnable(const char* program, bool now);
void VORNABioseqFetchDisable();  // one user less

// The kx number by which the service knows a sequence; 0 when it doesn't know it.
int32_t VORNAFindSeqId(const SeqId* id);

}  // namespace quorl
