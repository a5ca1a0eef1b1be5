/*
 * Picks the linking method by intron_max, then sorts the list by score and records its lowest
 * e-value.
 */
#include "search_core/hsp/linking.h"

#include <algorithm>

#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/link_even.h"
#include "search_core/hsp/link_uneven.h"
#include "search_core/stats/parameters.h"

namespace quorl {

int16_t QUORL_LinkHsps(QuorlProgramNumber program, Quorl_HSPList* list,
                       const QuorlQueryInfo* query_info, int32_t subject_length,
                       const QuorlScoreBlk* sbp, const QuorlLinkHSPParameters* link_params,
                       bool gapped) {
  if (!list || list->hsp_count == 0) return 0;
  // A count of 1 stands for an unlinked HSP, and the uneven method leaves it so in a list of one.
  for (int32_t i = 0; i < list->hsp_count; ++i) list->hsps[i]->linked_count = 1;

  if (link_params->intron_max < 1) {
    s_QuorlEvenGapLinkHSPs(program, list, query_info, subject_length, sbp, link_params, gapped);
  } else {
    Quorl_HSPListAdjustOddQuorlnScores(list, gapped, sbp);
    // The uneven method starts from these e-values, so they must be set before it runs.
    Quorl_HSPListGetEvalues(query_info, list, gapped, sbp, link_params->gap_decay_rate, 1.0);
    s_QuorlUnevenGapLinkHSPs(program, list, query_info, subject_length, sbp, link_params, gapped);
  }

  Quorl_HSPListSortByScore(list);
  list->lowest_evalue = list->hsps[0]->evalue;
  // The best score need not have the lowest e-value, since a weaker HSP may belong to a more
  // significant set.
  for (int32_t i = 1; i < list->hsp_count; ++i) {
    list->lowest_evalue = std::min(list->lowest_evalue, list->hsps[i]->evalue);
  }
  return 0;
}

}  // namespace quorl
