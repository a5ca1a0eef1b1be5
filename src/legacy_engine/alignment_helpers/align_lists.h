// Chains of alignments by their scores.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// The real value of the first score; false without scores.
bool get_align_score(const SeqAlign* alignment, double* score);

// Appends to a chain, which may be empty, and gives the chain.
SeqAlign* link_align(SeqAlign* alignment, SeqAlign* chain);

// Best first. Both take the chain over and give the new one.
SeqAlign* sort_align_list(SeqAlign* chain);
// The best `count` at most; with a threshold above 0 only those that reach it.
SeqAlign* get_top_K_alignment(SeqAlign* chain, int32_t count, double threshold);

}  // namespace quorl
