// From word hits to initial hits in a search against a profile database. The profiles stand in the
// place of the query, and the user's query is the subject.
#pragma once

#include "search_core/extend/hits/diagonals.h"

namespace quorl {

// Searches one stretch of the profiles: the table of the wrapper is a ProfileWords. Positions count
// from the stretch's run-up on. The diagonals must have room for the stretch.
int16_t QuorlRPSWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                           QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats);

}  // namespace quorl
