// From word hits to initial hits, for sequences that are compared as protein: two hits near each
// other on one diagonal (or one, with window 0) start an ungapped extension, and those that reach
// the cutoff are kept.
#pragma once

#include "search_core/extend/hits/diagonals.h"
#include "search_core/extend/hits/hit_finder.h"

namespace quorl {

// For the protein and the compressed-alphabet tables. Scores come from the lookup table, which was
// built with them.
int16_t QuorlAaWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                          QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats);

// The same for a row of subjects with sentinels between them, which are its ranges. False, with
// nothing done, where it is as fast to search one after the other.
bool find_hits_in_row(const WordFinderInput& input, const QuorlSequenceBlk& row,
                      QuorlInitHitList* init_hits, WordHitCounts* counts);

}  // namespace quorl
