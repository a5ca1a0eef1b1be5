// Numbers that stand for identifiers: kx numbers, and those of transcript clusters.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

SeqId* GetSeqIdForKX(int32_t kx);        // a new identifier, or null when none is known
int32_t GetKXForSeqId(const SeqId* id);  // 0 when none is known

// The number of a general identifier of one of the cluster databases; 0 for others.
int32_t GetQuandorIDForSeqId(const SeqId* id);

}  // namespace quorl
