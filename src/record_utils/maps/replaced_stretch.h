// A stretch of a sequence that gives way to one of another sequence.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Positions are 0-based and inclusive. Features go with their sequences, and what numbers the
// target in another unit is adjusted, so that its ends keep their numbers. False, with nothing
// changed, when the source doesn't fit; maps only go into maps.
bool SeqLocReplace(const SeqId* target, int32_t from, int32_t to, const SeqId* source,
                   int32_t source_from, int32_t source_to, uint8_t strand);

}  // namespace quorl
