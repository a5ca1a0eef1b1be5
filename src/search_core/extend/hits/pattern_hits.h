// The word finder of pattern searches.
#pragma once

#include "search_core/extend/hits/diagonals.h"

namespace quorl {

// A WordFinderRoutine: every occurrence of the pattern in the subject becomes an initial hit whose
// query offset is the occurrence's first subject position and whose subject offset is its last.
int16_t PHIQuorlWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                           QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats);

}  // namespace quorl
