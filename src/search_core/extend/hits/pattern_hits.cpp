/*
 * Turns each occurrence of a pattern in one subject into an initial hit, without extending it.
 */
#include "search_core/extend/hits/pattern_hits.h"

#include <vector>

#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/pattern/match.h"
#include "search_core/pattern/phi_pattern.h"

namespace quorl {

int16_t PHIQuorlWordFinder(const WordFinderInput& input, const QuorlSequenceBlk* subject,
                           QuorlInitHitList* init_hits, QuorlUngappedStats* ungapped_stats) {
  std::vector<PatternHit> hits;
  FindPatternHits(hits, subject->sequence, subject->length,
                  input.lookup_wrap->kind == eNaPatternTable,
                  lookup_table<SPHIPatternSearchBlk>(input.lookup_wrap));
  for (const PatternHit& hit : hits) {
    // No ungapped alignment comes with the hit, hence the nullopt: the list gets just the two
    // ends.
    QUORL_SaveInitialHit(init_hits, hit.start, hit.end, std::nullopt);
  }
  // Occurrences count as word hits; nothing was extended, so the other two counts are 0.
  Quorl_UngappedStatsUpdate(ungapped_stats, static_cast<int32_t>(hits.size()), 0, 0);
  return 0;
}

}  // namespace quorl
