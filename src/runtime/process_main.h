// The entry of every program, which starts the runtime, runs the program and closes it all down.
#pragma once

#include <cstdint>

namespace quorl {

// Each program defines its own; the result is its exit status.
int16_t Qel_Main();

}  // namespace quorl
