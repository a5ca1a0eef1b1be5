// Searches the queries of the command line, one after the other, with the older engine and prints
// their reports.
#pragma once

#include <cstdint>

namespace quorl {

int16_t Main_old();  // the exit status

}  // namespace quorl
