// The display of one pair as searches make it: parts that follow each other on both sequences need
// no index.
#pragma once

#include <cstdint>

#include "align/viewer/display_list.h"

namespace quorl {

// Lays out a pair, or a set of its parts, in blocks of `line_width`. False for any other alignment,
// which must be indexed.
bool lay_out_pair(const SeqAlign& align, int32_t line_width, OvrDisplayList* display);

}  // namespace quorl
