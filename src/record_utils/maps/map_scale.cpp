/*
 * Arithmetic for drawing a map to scale: steps of a ruler, texts of positions, stacking of labels
 * and places on a map of another length. The functions share no state.
 */
#include "record_utils/maps/map_scale.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "objects/descriptor.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

int64_t calculate_ruler(int32_t length) {
  // Rounds 100 times the length up to 2, 2.5, 5 or 10 times a power of ten. A length of 3000 gives
  // 300000, the power is 1000000, and its half, 500000, is the first that is large enough.
  const int64_t wanted = 100 * int64_t{length};
  int64_t power = 1;
  while (power < wanted) power *= 10;
  if (power / 5 > wanted) return power / 5;
  if (wanted < power / 4) return power / 4;
  return wanted < power / 2 ? power / 2 : power;
}

std::string map_unit_label(int32_t position, const NumReal* numbering, bool thousands) {
  if (numbering) {
    char text[32];
    std::snprintf(text, sizeof text, "%2.2f", numbering->a * position + numbering->b);
    return text;
  }
  // The division cuts off: 12999 becomes "12K", while 999 gives 0 and is written in full.
  const int32_t rounded = position / 1000;
  if (thousands && rounded != 0) return std::to_string(rounded) + "K";
  return std::to_string(position);
}

bool start_new_stack(int32_t position, int32_t last, int32_t scale, int32_t* height,
                     int32_t new_height) {
  if (position != -1 && *height > 0 && scale > 0) {
    // Counted in dots. Heights of 10 and 14 need 10 / 2 + 2 = 7 dots, so at 20 residues a dot the
    // positions 1000 and 1100, 5 dots apart, share a stack.
    const int64_t distance = std::abs(int64_t{position} - last) / scale;
    if (distance < std::min(*height, new_height) / 2 + 2) return false;
  }
  *height = new_height;
  return true;
}

int32_t map_position_by_ratio(int32_t position, const SeqLoc* location, int32_t other_length) {
  const int32_t length = SeqLocLen(location);
  if (length <= 0) return 0;
  const double ratio = double(position - SeqLocStart(location)) / length;
  // Position 150 on a location from 100 with length 200 is a quarter of the way, which is 250 on a
  // map of 1000. A ratio of 1 or more ends on the last position.
  return std::min(int32_t(ratio * other_length), other_length - 1);
}

}  // namespace quorl
