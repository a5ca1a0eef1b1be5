// The submission that a record came in.
#pragma once

#include "objects/forward.h"

namespace quorl {

SeqSubmit* FindSeqSubmitForSeqEntry(const SeqEntry* entry);  // null for none
// The first citation of a submission among equivalent ones.
const CitSub* CitSubFromPubEquiv(const Pub* publications);

}  // namespace quorl
