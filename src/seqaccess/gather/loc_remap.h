// Locations seen from another location: where one falls along a reference, and the same location
// rebuilt in the reference's coordinates.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// A stretch along a reference location.
struct MappedSpan {
  int32_t left, right;       // offsets, both inclusive
  bool left_cut, right_cut;  // the mapped location's own end lies outside of the reference
  uint8_t strand;            // STRAND_...
};

// Where `location` falls along `reference`; false when it lies outside. `shift` is added to the
// offsets. The cut flags stay with the location's own left and right end, also when a reference on
// the minus strand turns it round. A location on several sequences or over the origin of a circular
// one has them along the reference.
bool SeqLocOffset(const SeqLoc* reference, const SeqLoc* location, MappedSpan* span, int32_t shift);

// A new location of the same shape, on a sequence that begins where the reference begins (less the
// shift). Ends that were cut off are marked as partial. Null when nothing is left.
SeqLoc* SeqLocReMap(const SeqId* new_id, const SeqLoc* reference, const SeqLoc* location,
                    int32_t shift, bool reversed);
IntFuzz* ReMapIntFuzz(const IntFuzz* fuzz, bool reversed, const SeqLoc* reference,
                      const SeqLoc* location, int32_t shift);

}  // namespace quorl
