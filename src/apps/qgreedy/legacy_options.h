// The options of the command line for the older engine.
#pragma once

#include "legacy_engine/core/options.h"

namespace quorl {

OwnedOptions legacy_options();

}  // namespace quorl
