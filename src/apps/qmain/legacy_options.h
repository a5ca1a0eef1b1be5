// What the command line asks of the older engine.
#pragma once

#include "legacy_engine/core/options.h"

namespace quorl {

// Ends the program where options contradict each other.
OwnedOptions legacy_options();

}  // namespace quorl
