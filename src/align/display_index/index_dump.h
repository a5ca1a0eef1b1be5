// The index of an alignment as text, for those who look for a fault in it.
#pragma once

#include "objects/alignment.h"

namespace quorl {

// Writes the indexes of the alignment, those behind it and their children to standard output.
void am_print_seqalign_indexes(SeqAlign* aligns);

}  // namespace quorl
