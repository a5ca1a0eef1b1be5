#include "search_core/hsp/link_even.h"

#include <algorithm>
#include <cstdlib>

#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/score_block.h"

namespace quorl {

// ---- The best chains of a group

// Looks for the best chains in the sums that are stored from the last pass. They hold unless one of
// their nodes has been taken since.
bool ChainSearch::stored_heads_hold(bool path_changed) {
  for (const GapOrdering ordering : {kSmallGaps, kLargeGaps}) {
    best_[ordering] = -1;
    if (ordering == kSmallGaps && !limits_.small_gaps) continue;
    int32_t best_sum = -limits_.cutoffs[ordering];
    for (int32_t i = first_; i >= 0; i = nodes_[i].next) {
      if (nodes_[i].chain[ordering].sum >= best_sum) {
        best_sum = nodes_[i].chain[ordering].sum;
        best_[ordering] = i;
      }
    }
    if (!path_changed) continue;
    for (int32_t i = best_[ordering]; i >= 0; i = nodes_[i].chain[ordering].pred) {
      if (nodes_[i].removed) return false;
    }
  }
  return true;
}

int32_t ChainSearch::find_larger_row(int32_t row) const {
  int32_t larger = row - 1;
  while (larger >= 0 && rows_[row].sum[kLargeGaps] >= rows_[larger].sum[kLargeGaps]) {
    larger = rows_[larger].larger_row;
  }
  return larger;
}

void ChainSearch::fill_rows() {
  rows_.clear();
  for (int32_t i = first_; i >= 0; i = nodes_[i].next) {
    HspLinkNode& node = nodes_[i];
    node.taken_by = 0;
    rows_.push_back({i,
                     node.q_start_in,
                     node.s_start_in,
                     {node.chain[kSmallGaps].sum, node.chain[kLargeGaps].sum},
                     -1});
  }
}

void ChainSearch::take_predecessor(int32_t row, GapOrdering ordering, int32_t pred) {
  HspLinkNode& node = nodes_[rows_[row].node];
  HspLinkNode::Chain& chain = node.chain[ordering];
  chain = {pred, 1, node.score - limits_.cutoffs[ordering], node.norm_score};
  if (pred >= 0) {
    const HspLinkNode::Chain& before = nodes_[pred].chain[ordering];
    chain.count += before.count;
    chain.sum += before.sum;
    chain.norm_sum += before.norm_sum;
    ++nodes_[pred].taken_by;
  }
  rows_[row].sum[ordering] = chain.sum;
  const int32_t best = best_[ordering];
  const int32_t best_sum =
      best >= 0 ? nodes_[best].chain[ordering].sum : -limits_.cutoffs[ordering];
  if (chain.sum >= best_sum) best_[ordering] = rows_[row].node;
}

void ChainSearch::link_small_gaps() {
  best_[kSmallGaps] = -1;
  for (int32_t row = 0; row < static_cast<int32_t>(rows_.size()); ++row) {
    const HspLinkNode& node = nodes_[rows_[row].node];
    int32_t pred = -1;
    if (node.score > limits_.cutoffs[kSmallGaps]) {
      int32_t best_sum = 0;
      for (int32_t i = row - 1; i >= 0; --i) {
        const LinkScanRow& other = rows_[i];
        const int32_t query_gap = other.q_start_in - node.q_end_in;
        const int32_t subject_gap = other.s_start_in - node.s_end_in;
        if (query_gap > limits_.window + limits_.trim_size) break;
        if (query_gap > 0 && subject_gap > 0 && query_gap <= limits_.window &&
            subject_gap <= limits_.window && other.sum[kSmallGaps] > best_sum) {
          best_sum = other.sum[kSmallGaps];
          pred = other.node;
        }
      }
    }
    take_predecessor(row, kSmallGaps, pred);
  }
}

void ChainSearch::link_large_gaps(bool first_pass) {
  best_[kLargeGaps] = -1;
  for (int32_t row = 0; row < static_cast<int32_t>(rows_.size()); ++row) {
    HspLinkNode& node = nodes_[rows_[row].node];
    const int32_t old_pred = first_pass ? -1 : node.chain[kLargeGaps].pred;
    int32_t pred = -1;
    node.dirty = true;
    if (!first_pass && (old_pred < 0 || !nodes_[old_pred].dirty)) {
      pred = old_pred;
      node.dirty = false;
    } else if (node.score > limits_.cutoffs[kLargeGaps]) {
      int32_t best_sum = 0;
      if (old_pred >= 0 && !nodes_[old_pred].removed) {
        best_sum = nodes_[old_pred].chain[kLargeGaps].sum - 1;
      }
      for (int32_t i = row - 1; i >= 0;) {
        const LinkScanRow& other = rows_[i];
        if (other.sum[kLargeGaps] <= best_sum) {
          i = other.larger_row;
          continue;
        }
        if (other.q_start_in > node.q_end_in && other.s_start_in > node.s_end_in) {
          best_sum = other.sum[kLargeGaps];
          pred = other.node;
        }
        --i;
      }
    }
    take_predecessor(row, kLargeGaps, pred);
    rows_[row].larger_row = find_larger_row(row);
  }
}

void ChainSearch::run(std::span<HspLinkNode> group, const ChainLimits& limits,
                      const ChainEvalue& evalue) {
  nodes_ = group;
  limits_ = limits;
  first_ = group.empty() ? -1 : 0;
  const auto count = static_cast<int32_t>(group.size());
  for (int32_t i = 0; i < count; ++i) {
    HspLinkNode& node = group[i];
    node.chain[kSmallGaps] = node.chain[kLargeGaps] = {-1, 0, 0, 0};
    node.prev = i - 1;
    node.next = i + 1 < count ? i + 1 : -1;
    node.removed = node.in_set = node.set_head = false;
    node.dirty = true;
  }

  bool first_pass = true;
  bool path_changed = true;  // since the last pass
  while (first_ >= 0) {
    if (first_pass || !stored_heads_hold(path_changed)) {
      fill_rows();
      if (limits_.small_gaps) link_small_gaps();
      link_large_gaps(first_pass);
      first_pass = false;
      path_changed = false;
    }

    GapOrdering ordering = kLargeGaps;
    const HspLinkNode::Chain& large = group[best_[kLargeGaps]].chain[kLargeGaps];
    double best_evalue = evalue(kLargeGaps, large.count, large.norm_sum);
    if (limits_.small_gaps) {
      const HspLinkNode::Chain& small = group[best_[kSmallGaps]].chain[kSmallGaps];
      const double small_evalue = evalue(kSmallGaps, small.count, small.norm_sum);
      if (small_evalue <= best_evalue) {
        ordering = kSmallGaps;
        best_evalue = small_evalue;
      }
    }

    HspLinkNode& head = group[best_[ordering]];
    head.set_head = true;
    if (head.taken_by > 0) path_changed = true;
    const bool in_set = head.chain[ordering].pred >= 0;
    for (int32_t i = best_[ordering]; i >= 0; i = group[i].chain[ordering].pred) {
      HspLinkNode& node = group[i];
      if (node.taken_by > 1) path_changed = true;
      node.removed = true;
      node.dirty = true;
      node.in_set = in_set;
      node.ordering = ordering;
      node.evalue = best_evalue;
      (node.prev >= 0 ? group[node.prev].next : first_) = node.next;
      if (node.next >= 0) group[node.next].prev = node.prev;
    }
  }
}

// ---- All HSPs of a subject

namespace {

struct LinkedHsp {
  Quorl_HSP* hsp;
  int32_t group;  // context, or strand of a translated query
  HspLinkNode* node;
};

// The largest value that stands for "not significant at all".
constexpr double kHighestEvalue = INT32_MAX;

// A chain of several HSPs shares the chance that its ordering was tried.
double weigh(double evalue, double probability) {
  if (probability == 0) return kHighestEvalue;
  return std::min(evalue / probability, kHighestEvalue);
}

}  // namespace

void s_QuorlEvenGapLinkHSPs(QuorlProgramNumber program, Quorl_HSPList* list,
                            const QuorlQueryInfo* query_info, int32_t subject_length,
                            const QuorlScoreBlk* sbp, const QuorlLinkHSPParameters* link_params,
                            bool gapped) {
  const auto blocks = gapped ? sbp->kbp_gap : sbp->kbp;
  const int32_t frames = Quorl_QueryIsTranslated(program) ? 3 : 1;
  const bool subject_translated = Quorl_SubjectIsTranslated(program);
  const ChainLimits limits{link_params->cutoff_small_gap != 0,
                           {link_params->cutoff_small_gap, link_params->cutoff_big_gap},
                           link_params->gap_size + link_params->overlap_size + 1,
                           (link_params->overlap_size + 1) / 2};

  const size_t count = static_cast<size_t>(list->hsp_count);
  std::vector<LinkedHsp> hsps(count);
  std::transform(list->hsps, list->hsps + count, hsps.begin(), [frames](Quorl_HSP* hsp) {
    return LinkedHsp{hsp, hsp->context / frames, nullptr};
  });
  std::stable_sort(hsps.begin(), hsps.end(), [](const LinkedHsp& a, const LinkedHsp& b) {
    const QuorlHSPSegment &aq = a.hsp->query, &as = a.hsp->subject;
    const QuorlHSPSegment &bq = b.hsp->query, &bs = b.hsp->subject;
    if (a.group != b.group) return a.group < b.group;
    if (frame_sign(as.frame) != frame_sign(bs.frame)) return as.frame < bs.frame;
    if (aq.offset != bq.offset) return aq.offset > bq.offset;
    if (aq.end != bq.end) return aq.end > bq.end;
    if (as.offset != bs.offset) return as.offset > bs.offset;
    return as.end > bs.end;
  });

  std::vector<HspLinkNode> nodes(count);
  for (size_t i = 0; i < count; ++i) {
    const Quorl_HSP& hsp = *hsps[i].hsp;
    const auto trim = [&limits](const QuorlHSPSegment& side) {
      return std::min((side.end - side.offset) / 4, limits.trim_size);
    };
    const int32_t q_trim = trim(hsp.query);
    const int32_t s_trim = trim(hsp.subject);
    HspLinkNode& node = nodes[i];
    node.q_start_in = hsp.query.offset + q_trim;
    node.q_end_in = hsp.query.end - q_trim;
    node.s_start_in = hsp.subject.offset + s_trim;
    node.s_end_in = hsp.subject.end - s_trim;
    node.score = hsp.score;
    node.norm_score = hsp.score * blocks[hsp.context].Lambda - blocks[hsp.context].logK;
    hsps[i].node = &node;
  }

  ChainSearch search;
  for (size_t begin = 0; begin < count;) {
    const Quorl_HSP& first = *hsps[begin].hsp;
    const auto group_end = std::find_if(
        hsps.begin() + static_cast<ptrdiff_t>(begin), hsps.end(), [&](const LinkedHsp& other) {
          return other.group != hsps[begin].group ||
                 frame_sign(other.hsp->subject.frame) != frame_sign(first.subject.frame);
        });
    const auto end = static_cast<size_t>(group_end - hsps.begin());

    const QuorlContextInfo& context = query_info->contexts[first.context];
    const int32_t units = subject_translated ? 3 : 1;
    const int32_t query_length = std::max(context.query_length - context.length_adjustment, 1);
    const int32_t subject_letters =
        std::max(subject_length / units - context.length_adjustment / units, 1);
    const auto evalue = [&](GapOrdering ordering, int32_t linked, double norm_sum) {
      const double divisor =
          QUORL_GapDecayDivisor(link_params->gap_decay_rate, static_cast<unsigned>(linked));
      if (ordering == kSmallGaps) {
        const double value = QUORL_SmallGapSumE(limits.window, linked, norm_sum, query_length,
                                                subject_letters, context.search_space, divisor);
        return linked > 1 ? weigh(value, link_params->gap_prob) : value;
      }
      const double value = QUORL_LargeGapSumE(linked, norm_sum, query_length, subject_letters,
                                              context.search_space, divisor);
      return linked > 1 && limits.small_gaps ? weigh(value, 1 - link_params->gap_prob) : value;
    };
    const std::span<HspLinkNode> group(nodes.data() + begin, end - begin);
    search.run(group, limits, evalue);
    // From here on predecessors count from the first node of all.
    for (HspLinkNode& node : group) {
      for (HspLinkNode::Chain& chain : node.chain) {
        if (chain.pred >= 0) chain.pred += static_cast<int32_t>(begin);
      }
    }
    begin = end;
  }

  for (const LinkedHsp& linked : hsps) linked.hsp->evalue = linked.node->evalue;
  // In order of position, each chain in one piece.
  std::vector<Quorl_HSP*> by_node(count);
  std::transform(hsps.begin(), hsps.end(), by_node.begin(),
                 [](const LinkedHsp& linked) { return linked.hsp; });
  std::stable_sort(hsps.begin(), hsps.end(), [](const LinkedHsp& a, const LinkedHsp& b) {
    if (a.group != b.group) return a.group < b.group;
    if (a.hsp->query.offset != b.hsp->query.offset) {
      return a.hsp->query.offset < b.hsp->query.offset;
    }
    return a.hsp->subject.offset < b.hsp->subject.offset;
  });
  Quorl_HSP** place = list->hsps;
  for (const LinkedHsp& linked : hsps) {
    const HspLinkNode& head = *linked.node;
    if (head.in_set && !head.set_head) continue;
    const int32_t chain_length = head.in_set ? head.chain[head.ordering].count : 1;
    for (auto i = static_cast<int32_t>(&head - nodes.data()); i >= 0;
         i = nodes[static_cast<size_t>(i)].chain[head.ordering].pred) {
      Quorl_HSP* hsp = by_node[static_cast<size_t>(i)];
      hsp->linked_count = chain_length;
      *place++ = hsp;
    }
  }
}

}  // namespace quorl
