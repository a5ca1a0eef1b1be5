// Lines of a map on which items stand beside each other without touching.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "record_utils/maps/aligned_summary.h"

namespace quorl {

// What each line holds, from its first item to its last one.
using MapLines = std::vector<MapStretch>;

// Does the item keep so much space from all that the line holds?
bool fit_this_line(const MapStretch& item, const MapStretch& line, int32_t space);
// Puts an item on the first line that has room, or on a new one; gives the line, from 0.
size_t find_f_pos(const MapStretch& item, MapLines* lines, int32_t space);
// The same for items that must stand on lines below each other; gives the line of the first.
size_t find_group_pos(std::span<const MapStretch> items, MapLines* lines, int32_t space);

}  // namespace quorl
