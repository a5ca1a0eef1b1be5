// The part of a sequence that a user asks for, as in "-L 10,200".
#pragma once

#include <cstdint>

namespace quorl {

// Two numbers, separated by a blank, a comma or a semicolon; 0 for what is missing. What they count
// from is the caller's.
bool sGetLoc(const char* text, int32_t* from, int32_t* to);

}  // namespace quorl
