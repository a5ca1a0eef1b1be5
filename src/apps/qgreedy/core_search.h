// Searches the queries of the command line with the core engine and prints their report.
#pragma once

#include <cstdint>

namespace quorl {

int16_t Main_new();  // the exit status

}  // namespace quorl
