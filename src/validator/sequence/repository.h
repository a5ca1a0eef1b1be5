// Has a record that comes back to the repository kept its identifiers?
#pragma once

#include "validator/state.h"

namespace quorl {

// Silent while the application doesn't tell what the repository has (objmgr/sequence_hooks.h).
void ValidateIDSetAgainstDb(ValidStruct* state, const Bioseq* sequence);

}  // namespace quorl
