// The word finder of a search whose seeds come from a pre-built index of the database.
#pragma once

#include "search_core/extend/hits/diagonals.h"

namespace quorl {

int16_t QG_IndexedWordFinder(const QuorlSequenceBlk* subject, const QuorlSequenceBlk* query,
                             const QuorlQueryInfo* query_info, const LookupTableWrap* lookup_wrap,
                             ScoreRows matrix, const QuorlInitialWordParameters* word_params,
                             QuorlExtendWord* extend_word, QuorlWordHit* offset_pairs,
                             int32_t max_hits, QuorlInitHitList* init_hits,
                             QuorlUngappedStats* ungapped_stats);

}  // namespace quorl
