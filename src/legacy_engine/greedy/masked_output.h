// Prints a query with its masks, so that the user sees what was searched.
#pragma once

#include <cstdint>
#include <cstdio>

#include "objects/forward.h"

namespace quorl {

// In FASTA format, with so many letters a line. Masked letters become small ones, or N.
void PrintMaskedSequence(const Bioseq* sequence, const SeqLoc* masks, std::FILE* file,
                         int32_t line_length, bool lower_case);

}  // namespace quorl
