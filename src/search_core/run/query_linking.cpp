/*
 * Links the HSPs of one subject for sum statistics, query by query. link() sorts the list by query
 * and hands each run of HSPs to QUORL_LinkHsps() as a list of its own, after set_cutoffs() has
 * written that query's cutoffs to the linking parameters; finally it sorts the whole list by score
 * again. As those parameters change in between, threads that link at the same time need separate
 * ones.
 */
#include "search_core/run/query_linking.h"

#include <algorithm>
#include <span>

#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/linking.h"
#include "search_core/stats/parameters.h"

namespace quorl {

void QueryLinking::link(Quorl_HSPList* list, int32_t subject_length) const {
  const QuorlLinkHSPParameters* const link_params = hit_params->link_params;
  if (link_params->intron_max > 0) {  // which needs no cutoffs
    QUORL_LinkHsps(program, list, query_info, subject_length, sbp, link_params, gapped);
    return;
  }
  const auto query_of = [this](const Quorl_HSP* hsp) {
    return query_info->contexts[hsp->context].query_index;
  };
  const std::span hsps(list->hsps, static_cast<size_t>(list->hsp_count));
  if (query_info->query_count > 1) std::ranges::stable_sort(hsps, {}, query_of);
  double lowest_evalue = list->lowest_evalue;
  for (size_t begin = 0, end; begin < hsps.size(); begin = end) {
    const int32_t query = query_of(hsps[begin]);
    for (end = begin + 1; end < hsps.size() && query_of(hsps[end]) == query;) ++end;
    // A shallow copy whose array is a part of the list's own, so what linking does to the HSPs
    // lands in the list, and this copy must not be freed.
    Quorl_HSPList own = *list;
    own.hsps = &hsps[begin];
    own.hsp_count = static_cast<int32_t>(end - begin);
    set_cutoffs(query, subject_length);
    QUORL_LinkHsps(program, &own, query_info, subject_length, sbp, link_params, gapped);
    // The first group replaces the old value and later ones can only lower it: 1e-5, 1e-9 and 0.1
    // give 1e-9. An empty list keeps what it had.
    lowest_evalue = begin == 0 ? own.lowest_evalue : std::min(lowest_evalue, own.lowest_evalue);
  }
  Quorl_HSPListSortByScore(list);
  list->lowest_evalue = lowest_evalue;
}

void QueryLinking::set_cutoffs(int32_t query, int32_t subject_length) const {
  const auto contexts = static_cast<int32_t>(QUORL_GetNumberOfContexts(program));
  QuorlQueryInfo own_info = *query_info;
  // With 6 contexts for a query, query 2 has the contexts 12 to 17.
  own_info.first_context = query * contexts;
  own_info.last_context = own_info.first_context + contexts - 1;
  QuorlInitialWordParameters own_params = *word_params;
  own_params.cutoff_min = kNoCutoff;
  for (int32_t i = own_info.first_context; i <= own_info.last_context; ++i) {
    if (!query_info->contexts[i].valid) continue;
    own_params.cutoff_min =
        std::min(own_params.cutoff_min, word_params->context_cutoffs[i].cutoff_score);
  }
  QuorlLinkHSPParametersUpdate(&own_params, hit_params, gapped);
  if (gapped || compares_nucleotides(program)) return;
  CalculateLinkHSPCutoffs(program, &own_info, sbp, hit_params->link_params, &own_params, db_length,
                          subject_length);
}

}  // namespace quorl
