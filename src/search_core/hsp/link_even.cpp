/*
 * Sorts the HSPs so that those of one query group and one subject sign form a contiguous run,
 * searches each run for chains, and writes chain length and e-value back. The first sort fixes the
 * numbering that the nodes and their HSP pointers share. The second rearranges only the sorted
 * entries, whose node number still leads to the chain. The list itself ends up in chain order.
 */
#include "search_core/hsp/link_even.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/chain_search.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"

namespace quorl {

namespace {

struct LinkedHsp {
  Quorl_HSP* hsp;
  int32_t group;  // context, or strand of a translated query
  int32_t node;
};

}  // namespace

void s_QuorlEvenGapLinkHSPs(QuorlProgramNumber program, Quorl_HSPList* list,
                            const QuorlQueryInfo* query_info, int32_t subject_length,
                            const QuorlScoreBlk* sbp, const QuorlLinkHSPParameters* link_params,
                            bool gapped) {
  const auto blocks = gapped ? sbp->kbp_gap : sbp->kbp;
  const int32_t frames = Quorl_QueryIsTranslated(program) ? 3 : 1;
  const bool subject_translated = Quorl_SubjectIsTranslated(program);
  // With a gap_size of 40 and an overlap_size of 9, the window is 50 and the trim size 5.
  const ChainLimits limits{link_params->cutoff_small_gap != 0,
                           {link_params->cutoff_small_gap, link_params->cutoff_big_gap},
                           link_params->gap_size + link_params->overlap_size + 1,
                           (link_params->overlap_size + 1) / 2,
                           link_params->gap_prob};

  const size_t count = static_cast<size_t>(list->hsp_count);
  std::vector<LinkedHsp> hsps(count);
  std::transform(list->hsps, list->hsps + count, hsps.begin(), [frames](Quorl_HSP* hsp) {
    // A translated query has three contexts to a strand: 0 to 2 give group 0, 3 to 5 give group 1.
    return LinkedHsp{hsp, hsp->context / frames, 0};
  });
  std::stable_sort(hsps.begin(), hsps.end(), [](const LinkedHsp& a, const LinkedHsp& b) {
    const QuorlHSPSegment &aq = a.hsp->query, &as = a.hsp->subject;
    const QuorlHSPSegment &bq = b.hsp->query, &bs = b.hsp->subject;
    if (a.group != b.group) return a.group < b.group;
    // Only the sign of the subject frame splits a group: -2 goes before 1, but -1 and -3 are
    // ordered by position.
    if (frame_sign(as.frame) != frame_sign(bs.frame)) return as.frame < bs.frame;
    if (aq.offset != bq.offset) return aq.offset > bq.offset;
    if (aq.end != bq.end) return aq.end > bq.end;
    if (as.offset != bs.offset) return as.offset > bs.offset;
    return as.end > bs.end;
  });

  std::vector<HspLinkNode> nodes(count);
  std::vector<Quorl_HSP*> by_node(count);
  for (size_t i = 0; i < count; ++i) {
    Quorl_HSP* hsp = hsps[i].hsp;
    nodes[i] = link_node(*hsp, blocks[hsp->context], [&limits](const QuorlHSPSegment& side) {
      // At most a quarter of the side: with a trim size of 5, 12 letters give 3 and 40 give 5.
      return std::min((side.end - side.offset) / 4, limits.trim_size);
    });
    by_node[i] = hsp;
    hsps[i].node = static_cast<int32_t>(i);
  }

  // Five HSPs with a change at index 3 give {0, 3, 5}, so two runs. The list must not be empty,
  // since link_group reads the first HSP of its run.
  std::vector<size_t> bounds = {0};  // of the groups
  for (size_t i = 1; i < count; ++i) {
    const LinkedHsp &last = hsps[i - 1], &next = hsps[i];
    if (last.group != next.group ||
        frame_sign(last.hsp->subject.frame) != frame_sign(next.hsp->subject.frame)) {
      bounds.push_back(i);
    }
  }
  bounds.push_back(count);

  const auto link_group = [&](ChainSearch& search, size_t begin, size_t end) {
    const QuorlContextInfo& context = query_info->contexts[hsps[begin].hsp->context];
    const int32_t units = subject_translated ? 3 : 1;
    const int32_t query_length = std::max(context.query_length - context.length_adjustment, 1);
    // A translated subject of 3000 nucleotides with an adjustment of 30 counts 1000 - 10 = 990
    // letters. The floor of 1 keeps the length positive when the adjustment exceeds it.
    const int32_t subject_letters =
        std::max(subject_length / units - context.length_adjustment / units, 1);
    const auto evalue = [&](GapOrdering ordering, int32_t linked, double norm_sum) {
      const double divisor =
          QUORL_GapDecayDivisor(link_params->gap_decay_rate, static_cast<unsigned>(linked));
      return ordering == kSmallGaps
                 ? QUORL_SmallGapSumE(limits.window, linked, norm_sum, query_length,
                                      subject_letters, context.search_space, divisor)
                 : QUORL_LargeGapSumE(linked, norm_sum, query_length, subject_letters,
                                      context.search_space, divisor);
    };
    search.run(nodes, begin, end, limits, evalue);
  };
  // Many HSPs are those of a chromosome, whose search other threads may have left already.
  constexpr size_t kSharedHsps = 500;
  const size_t groups = bounds.size() - 1;
  const int32_t threads = count < kSharedHsps ? 1 : idle_workers();
  // Workers draw run numbers from this counter until it passes the last one, so no run is searched
  // twice. Each worker has its own ChainSearch.
  std::atomic<size_t> next = 0;
  run_workers(static_cast<int32_t>(std::min<size_t>(threads, groups)), [&](int32_t) {
    ChainSearch search;
    for (size_t i; (i = next++) < groups;) link_group(search, bounds[i], bounds[i + 1]);
  });

  // In order of position, each chain in one piece.
  std::stable_sort(hsps.begin(), hsps.end(), [](const LinkedHsp& a, const LinkedHsp& b) {
    if (a.group != b.group) return a.group < b.group;
    if (a.hsp->query.offset != b.hsp->query.offset) {
      return a.hsp->query.offset < b.hsp->query.offset;
    }
    return a.hsp->subject.offset < b.hsp->subject.offset;
  });
  Quorl_HSP** place = list->hsps;
  for (const LinkedHsp& linked : hsps) {
    // The visits must yield each HSP once in all, as they refill the list from its start. A slot
    // may be overwritten before its old HSP has had its turn, because by_node holds the pointers.
    visit_chain(nodes, linked.node, [&](int32_t i, int32_t length) {
      Quorl_HSP* hsp = by_node[static_cast<size_t>(i)];
      hsp->linked_count = length;
      hsp->evalue = nodes[static_cast<size_t>(i)].evalue;
      *place++ = hsp;
    });
  }
}

}  // namespace quorl
