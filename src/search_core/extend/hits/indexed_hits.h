// The word finder of a search whose seeds come from a pre-built index of the database.
#pragma once

#include "search_core/extend/hits/diagonals.h"

namespace quorl {

int16_t QG_IndexedWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                             QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats);

}  // namespace quorl
