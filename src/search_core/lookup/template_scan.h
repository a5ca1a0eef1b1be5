// The subject scanners of discontiguous words.
#pragma once

#include "search_core/lookup/large_words.h"

namespace quorl {

NaScanRoutine choose_template_scan(const QuorlQGLookupTable& table);

}  // namespace quorl
