/*
 * Builds the list of scores of one HSP, then adds a mark for how it was linked and an entry for
 * each allowed kx number.
 */
#include "legacy_engine/core/score_set.h"

#include "legacy_engine/core/hsp.h"
#include "runtime/record.h"
#include "search_api/hit_alignments.h"

namespace quorl {

Score* GetScoreSetFromQuorlResultHsp(const QUORLResultHsp& hsp, const SeqId* allowed_kxs) {
  Score* scores = new_score_set({hsp.score, hsp.number, hsp.e_value, hsp.bit_score, hsp.num_ident});
  // An HSP that stands alone gets no small_gap mark, even with ordering method 0.
  if (hsp.number > 1 && hsp.ordering_method == 0) {
    MakeQuorlScore(&scores, "small_gap", 0.0, 1);
  } else if (hsp.ordering_method > 3) {
    MakeQuorlScore(&scores, "splice_junction", 0.0, 1);
  }
  add_allowed_kxs(allowed_kxs, &scores);
  return scores;
}

void add_allowed_kxs(const SeqId* allowed_kxs, Score** scores) {
  for (const SeqId& id : each(allowed_kxs)) {
    MakeQuorlScore(scores, "use_this_kx", 0.0, id.data.int_value);
  }
}

}  // namespace quorl
