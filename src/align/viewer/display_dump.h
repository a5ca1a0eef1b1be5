// A listing of what a display holds, for its developers.
#pragma once

#include <cstdint>

#include "align/viewer/display_list.h"

namespace quorl {

// Writes into "zpgplist.txt" in the working directory, or to standard output when that can't be
// opened. Gives the usable line width that the blocks have.
int32_t display_ParaG_content(const OvrDisplayList& display, int32_t line_width);

}  // namespace quorl
