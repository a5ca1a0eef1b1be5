// What a search has done and with which parameters, as the footer of its report tells it.
#pragma once

#include <string>

namespace quorl {

struct QuorlSearchBlk;

// Lines that each begin with a "~".
std::string FormatQuorlParameters(const QuorlSearchBlk& search);

}  // namespace quorl
