// New local identifiers that no loaded sequence has.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// For the product of a location: its sequence's or the given identifier, or else the prefix, and a
// number. `counter` is the caller's, kept between calls; without one, or with `use_global`, numbers
// are the process's own.
SeqId* MakeNewProteinSeqIdExMT(const SeqLoc* location, const SeqId* id, const char* prefix,
                               int32_t* counter, bool use_global);
SeqId* MakeNewProteinSeqIdEx(const SeqLoc* location, const SeqId* id, const char* prefix,
                             int32_t* counter);
SeqId* MakeNewProteinSeqId(const SeqLoc* location, const SeqId* id);
ObjectId* UniqueLocalId();

}  // namespace quorl
