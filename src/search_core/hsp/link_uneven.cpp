/*
 * Copies each HSP into a node, lets SetJoining merge the nodes into sets, and copies the e-value
 * and size of each set back to its members. The HSPs must come with e-values, because a join is
 * judged against those of the sets it would merge. The order of the list stays as it is.
 */
#include "search_core/hsp/link_uneven.h"

#include <algorithm>
#include <vector>

#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/set_joining.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"

namespace quorl {

int16_t s_QuorlUnevenGapLinkHSPs(QuorlProgramNumber program, Quorl_HSPList* list,
                                 const QuorlQueryInfo* query_info, int32_t subject_length,
                                 const QuorlScoreBlk* sbp,
                                 const QuorlLinkHSPParameters* link_params, bool gapped) {
  if (!query_info || !sbp || !link_params) return -1;
  // A single HSP has no partner and keeps the e-value and linked_count that the caller gave it.
  if (list->hsp_count < 2) return 0;
  const auto blocks = gapped ? sbp->kbp_gap : sbp->kbp;
  const int32_t frames = program == kQuorlx ? 3 : 1;
  std::vector<HspSetNode> nodes;
  nodes.reserve(static_cast<size_t>(list->hsp_count));
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    const Quorl_HSP& hsp = *list->hsps[i];
    const QuorlHSPSegment &query = hsp.query, &subject = hsp.subject;
    const Quorl_KarlinBlk& block = blocks[hsp.context];
    // The factor 3 leaves room for the signs -1, 0 and 1: strand 0 gives groups -1 to 1, strand 1
    // gives 2 to 4.
    nodes.push_back({.group = 3 * (hsp.context / frames) + frame_sign(subject.frame),
                     .context = hsp.context,
                     .score = hsp.score,
                     .q_start = query.offset,
                     .q_end = query.end,
                     .s_start = subject.offset,
                     .s_end = subject.end,
                     .norm_sum = hsp.score * block.Lambda - block.logK,
                     .evalue = hsp.evalue});
  }

  const QuorlLinkHSPParameters& params = *link_params;
  const bool long_query_gaps = program == kQuorlx;  // the query is the genome
  // The long intron gap belongs to the genomic side, which is the query for kQuorlx and otherwise
  // the subject.
  const SetLimits limits{params.overlap_size, long_query_gaps ? params.intron_max : params.gap_size,
                         long_query_gaps ? params.gap_size : params.intron_max};
  // From here on the length is in codons, 1000 for 3000 nucleotides, and the length adjustment is
  // taken off after that.
  if (Quorl_SubjectIsTranslated(program)) subject_length /= 3;
  const auto evalue = [&](int32_t context_number, int32_t count, double norm_sum) {
    const QuorlContextInfo& context = query_info->contexts[context_number];
    return QUORL_UnevenGapSumE(
        params.overlap_size + params.gap_size + 1, params.overlap_size + params.intron_max + 1,
        count, norm_sum, std::max(context.query_length - context.length_adjustment, 1),
        std::max(subject_length - context.length_adjustment, 1), context.search_space,
        QUORL_GapDecayDivisor(params.gap_decay_rate, static_cast<unsigned>(count)));
  };
  SetJoining().run(nodes, limits, evalue);
  // SetJoining sorts pointers and leaves the nodes in place, so node i still belongs to HSP i.
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    list->hsps[i]->evalue = nodes[static_cast<size_t>(i)].evalue;
    list->hsps[i]->linked_count = nodes[static_cast<size_t>(i)].count;
  }
  return 0;
}

}  // namespace quorl
