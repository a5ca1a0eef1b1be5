// The residues that an alignment lines up, for those who look at more than its scores.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// What a row of dense segments covers of its protein, in zorvstdaa codes, and where that begins.
// Empty, after a warning, when the sequence can't be had.
std::vector<uint8_t> GetSequenceWithDenseSeg(const DenseSeg* segments, bool first_row,
                                             int32_t* start);

}  // namespace quorl
