#include "legacy_engine/extend/reaping.h"

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/stats/parameters.h"
#include "search_core/engine/translation.h"

namespace quorl {

namespace {

// Whether any HSP is left.
bool reap(const QuorlSearchBlk& search) {
  QUORL_HitList& hits = *search.hit_list;
  for (QUORL_HSP*& hsp : hits.hsp_array) {
    if (hsp->evalue > search.parameters.cutoff_e) hits.drop(hsp);
  }
  HspArrayPurge(&hits.hsp_array);
  if (hits.hsp_array.empty()) QuorlHitListPurge(&hits);
  return !hits.hsp_array.empty();
}

void count_subject(QuorlSearchBlk* search, int32_t change) {
  search->counters.sequences_better += change;
  if (search->thread_info) search->thread_info->positive_count += change;
}

}  // namespace

void s_RoundDownOddScores(QuorlSearchBlk* search) {
  if (!search->score_block->round_down || !search->hit_list) return;
  for (QUORL_HSP* hsp : search->hit_list->hsp_array) hsp->score &= ~1;
}

void set_single_evalue(const QuorlSearchBlk& search, QUORL_HSP* hsp) {
  if (search.parameters.greedy_params) {  // whose queries stand behind each other in one sequence
    hsp->context = static_cast<int16_t>(
        BSearchInt4(hsp->query.offset, search.query_offsets.data(), search.last_context + 1));
  }
  const QUORL_ScoreBlk& scores = *search.score_block;
  const Quorl_KarlinBlk& block =
      (search.parameters.gapped ? scores.kbp_gap : scores.kbp)[static_cast<size_t>(hsp->context)];
  if (block.Lambda == 0) return;
  hsp->evalue = QuorlKarlinStoE_simple(hsp->score, &block, search_space_of(search, *hsp));
}

void QuorlGetNonSumStatsEvalue(QuorlSearchBlk* search) {
  if (!search->hit_list) return;
  for (QUORL_HSP* hsp : search->hit_list->hsp_array) set_single_evalue(*search, hsp);
}

void QuorlReapHitlistByEvalue(QuorlSearchBlk* search) {
  if (search->hit_list && reap(*search)) count_subject(search, 1);
}

void reap_again(QuorlSearchBlk* search) {
  if (!reap(*search)) count_subject(search, -1);
}

}  // namespace quorl
