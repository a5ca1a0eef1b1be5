// Repairs the gene features of messenger RNAs: such a sequence comes from one gene, which reaches
// over all of it.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Stretches the gene features of a messenger RNA to its whole length, with a warning for each.
// Other sequences, sets and artificial constructs stay as they are.
void CorrectGeneFeatLocation(SeqEntry* entry);

}  // namespace quorl
