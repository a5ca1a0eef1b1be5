// One descriptor that applies to a sequence, by itself and beside those met before.
#pragma once

#include "validator/sequence/context.h"

namespace quorl {

void ValidateSeqDescrCommon(BioseqValidState* record, SeqDescr* descriptor);

}  // namespace quorl
