// All identifiers of a sequence are known only when it is loaded: questions that look there, too.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Does one sequence have both identifiers? Looks among those of the loaded sequence of `a`.
bool SeqIdForSameBioseq(const SeqId* a, const SeqId* b);
// 1-based place of the first identifier of the list for the same sequence; 0 when none is.
int32_t SeqIdOrderInBioseqIdList(const SeqId* id, const SeqId* list);
// The choice of SeqIdSelect among all identifiers of the sequence that `id` names.
SeqId* SeqIdLocate(const SeqId* id, const uint8_t* ranks, int count);

}  // namespace quorl
