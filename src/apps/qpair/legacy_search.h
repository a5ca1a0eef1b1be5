// Compares the two sequences with the older engine and prints the report.
#pragma once

#include <cstdint>

namespace quorl {

int16_t Main_old();  // the exit status

}  // namespace quorl
