// Scores ungapped HSPs again on the subject's true residues. The scan reads ambiguous bases as if
// they were certain.
#pragma once

#include <cstdint>

namespace quorl {

struct QuorlSearchBlk;

// HSPs shrink to their best part, or go when that is too weak; then they get new e-values. Does
// nothing where there are no ambiguities. 1 when the subject can't be read.
int16_t QuorlReevaluateWithAmbiguities(QuorlSearchBlk* search, int32_t oid);

}  // namespace quorl
