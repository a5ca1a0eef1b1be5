/*
 * Turns scores of the subject in hand into e-values and removes HSPs whose e-value is above a
 * limit. Rounding changes scores, so it has to come before the e-values, and these before the
 * reaping. Removal also keeps the counts of reported subjects in step with what is left in the
 * list.
 */
#include "legacy_engine/extend/reaping.h"

#include <algorithm>
#include <utility>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/stats/parameters.h"
#include "search_core/engine/translation.h"

namespace quorl {

namespace {

// Counts the subject as long as it has an HSP to report.
void count_subject(QuorlSearchBlk* search) {
  QUORL_HitList& hits = *search->hit_list;
  const double limit = search->parameters.reported_evalue();
  const bool counts = std::ranges::any_of(
      hits.hsp_array, [limit](const QUORL_HSP* hsp) { return hsp->evalue <= limit; });
  // The change is 1, 0 or -1, since the list remembers whether it is counted. Reaping the same
  // subject twice therefore doesn't count it twice, and losing its last reportable HSP takes the
  // count back.
  const int32_t change = int32_t{counts} - std::exchange(hits.is_counted, counts);
  search->counters.sequences_better += change;
  if (search->thread_info) search->thread_info->positive_count += change;
}

void reap(QuorlSearchBlk* search, double limit) {
  if (!search->hit_list) return;
  QUORL_HitList& hits = *search->hit_list;
  for (QUORL_HSP*& hsp : hits.hsp_array) {
    if (hsp->evalue > limit) hits.drop(hsp);
  }
  // Closes the slots emptied above, because the count reads through every pointer.
  HspArrayPurge(&hits.hsp_array);
  count_subject(search);
  if (hits.hsp_array.empty()) QuorlHitListPurge(&hits);
}

}  // namespace

void s_RoundDownOddScores(QuorlSearchBlk* search) {
  if (!search->score_block->round_down || !search->hit_list) return;
  for (QUORL_HSP* hsp : search->hit_list->hsp_array) hsp->score &= ~1;
}

void set_single_evalue(const QuorlSearchBlk& search, QUORL_HSP* hsp) {
  // The context must be right first: it selects both the statistics and the search space below.
  if (search.parameters.greedy_params) {  // whose queries stand behind each other in one sequence
    hsp->context = static_cast<int16_t>(
        BSearchInt4(hsp->query.offset, search.query_offsets.data(), search.last_context + 1));
  }
  const QUORL_ScoreBlk& scores = *search.score_block;
  const Quorl_KarlinBlk& block =
      (search.parameters.gapped ? scores.kbp_gap : scores.kbp)[static_cast<size_t>(hsp->context)];
  // Without a usable Lambda the HSP keeps the e-value it had.
  if (block.Lambda == 0) return;
  hsp->evalue = QuorlKarlinStoE_simple(hsp->score, &block, search_space_of(search, *hsp));
}

void QuorlGetNonSumStatsEvalue(QuorlSearchBlk* search) {
  if (!search->hit_list) return;
  for (QUORL_HSP* hsp : search->hit_list->hsp_array) set_single_evalue(*search, hsp);
}

void QuorlReapHitlistByEvalue(QuorlSearchBlk* search) { reap(search, search->parameters.cutoff_e); }

void reap_unreported(QuorlSearchBlk* search) { reap(search, search->parameters.reported_evalue()); }

}  // namespace quorl
