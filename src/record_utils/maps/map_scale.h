// The scale of a map: positions as numbers, on rulers and on other maps.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

struct NumReal;  // objects/descriptor.h

// The step between the marks of a ruler for a map of that length.
int64_t calculate_ruler(int32_t length);

// A position in the numbering of its map, or else as it is, with `thousands` as "12K".
std::string map_unit_label(int32_t position, const NumReal* numbering, bool thousands);

// Labels that would touch go on top of each other. Does a label at `position` (-1 for none) begin a
// new stack? `scale` is the number of residues in a dot, `height` that of the last label, which the
// new one replaces.
bool start_new_stack(int32_t position, int32_t last, int32_t scale, int32_t* height,
                     int32_t new_height);

// The place on a map of another length that is as far from its start as the position is.
int32_t map_position_by_ratio(int32_t position, const SeqLoc* location, int32_t other_length);

}  // namespace quorl
