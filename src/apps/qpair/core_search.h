// Compares the two sequences with the core engine and prints the report.
#pragma once

#include <cstdint>

namespace quorl {

int16_t Main_new();  // the exit status

}  // namespace quorl
