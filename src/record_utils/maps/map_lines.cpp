/*
 * Packs stretches into lines, each known only by its outer ends. An item is thus never put into a
 * hole between two others on a line, and the order in which items come decides the lines they get.
 */
#include "record_utils/maps/map_lines.h"

#include <algorithm>

namespace quorl {

bool fit_this_line(const MapStretch& item, const MapStretch& line, int32_t space) {
  // The distance must exceed `space`: with 0, an item from 11 fits after a line that ends at 10.
  // The 64 bits keep the difference from overflowing.
  return int64_t{item.left} - line.right > space || int64_t{line.left} - item.right > space;
}

size_t find_f_pos(const MapStretch& item, MapLines* lines, int32_t space) {
  return find_group_pos({&item, 1}, lines, space);
}

size_t find_group_pos(std::span<const MapStretch> items, MapLines* lines, int32_t space) {
  const auto fits_at = [&](size_t first) {
    for (size_t i = 0; i < items.size() && first + i < lines->size(); ++i) {
      if (!fit_this_line(items[i], (*lines)[first + i], space)) return false;
    }
    return true;
  };
  // The search ends at the latest behind the last line, where nothing is left to compare. A group
  // may begin on old lines and go on with new ones.
  size_t first = 0;
  while (!fits_at(first)) ++first;
  for (size_t i = 0; i < items.size(); ++i) {
    if (first + i == lines->size()) {
      lines->push_back(items[i]);
    } else {
      MapStretch& line = (*lines)[first + i];
      line = {std::min(line.left, items[i].left), std::max(line.right, items[i].right)};
    }
  }
  return first;
}

}  // namespace quorl
