#include "apps/qcluster/neighbour_search.h"

#include <numbers>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/stats/score_block.h"

namespace quorl {

void NeighbourSearch::add(const Neighbours& pair, std::vector<Neighbours>* pairs) const {
  if (wanted.are_linked(pair, sequences)) clusters.link(pair.query, pair.subject);
  if (neighbour_file) pairs->push_back(pair);
}

Neighbours neighbours_of(const QuorlSearchBlk& search, const QUORL_HSP& hsp, int32_t query) {
  const Quorl_KarlinBlk& karlin = search.score_block->kbp_gap[hsp.context];
  return {.query = query,
          .subject = search.subject_oid,
          .query_length = hsp.query.length,
          .subject_length = hsp.subject.length,
          .bit_score = (hsp.score * karlin.Lambda - karlin.logK) / std::numbers::ln2,
          .identity = 0};
}

}  // namespace quorl
