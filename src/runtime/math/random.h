// The system's pseudo-random numbers.
//
// Databases are written with them: without a seed every run draws the same sequence.
#pragma once

#include <cstdint>

namespace quorl {

void Qel_RandomSeed(uint32_t seed);
int32_t Qel_RandomNum();  // 0 to 2^31 - 1; one sequence for all threads

}  // namespace quorl
