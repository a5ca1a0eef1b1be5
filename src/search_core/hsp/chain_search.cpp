/*
 * Splits a group of HSP nodes into chains, best first, until none is left. A pass visits the
 * surviving nodes in order and gives each its best predecessor per ordering, which yields the sum
 * of the best chain ending there. In each round the head with the lower e-value is followed back
 * through its predecessors, and those nodes are unlinked. Removals can only lower what the others
 * reach, so a new pass is made only when a stored best chain has lost a node.
 */
#include "search_core/hsp/chain_search.h"

#include <algorithm>

namespace quorl {

// Looks for the best chains in the sums that are stored from the last pass. They hold unless one of
// their nodes has been taken since.
bool ChainSearch::stored_heads_hold(bool path_changed) {
  for (const GapOrdering ordering : {kSmallGaps, kLargeGaps}) {
    best_[ordering] = -1;
    if (ordering == kSmallGaps && !limits_.small_gaps) continue;
    // A lone node has the sum score - cutoff, so without negative scores a group that isn't empty
    // has a head.
    int32_t best_sum = -limits_.cutoffs[ordering];
    for (int32_t i = first_; i >= 0; i = nodes_[i].next) {
      if (nodes_[i].chain[ordering].sum >= best_sum) {
        best_sum = nodes_[i].chain[ordering].sum;
        best_[ordering] = i;
      }
    }
    // A stored sum can only be too high after removals, so a best chain that still has all its
    // nodes is the best. While no path has changed, the walk is spared.
    if (!path_changed) continue;
    for (int32_t i = best_[ordering]; i >= 0; i = nodes_[i].chain[ordering].pred) {
      if (nodes_[i].removed) return false;
    }
  }
  return true;
}

// Jumps along the links of earlier rows, which must be set already. With large-gap sums 9, 4, 6,
// 7, row 3 passes row 2 (6), follows its link to row 0 (9) and stops there without looking at row
// 1.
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
  // With a cutoff of 40, scores of 50 and then 60 give the sums 10 and 20 + 10 = 30.
  chain = {pred, 1, node.score - limits_.cutoffs[ordering], node.norm_score};
  if (pred >= 0) {
    const HspLinkNode::Chain& before = nodes_[pred].chain[ordering];
    chain.count += before.count;
    chain.sum += before.sum;
    chain.norm_sum += before.norm_sum;
    // Counts takers in both orderings; run() needs this to see whether a removal breaks other
    // chains.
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
        // Earlier rows start further on in the query, but trimming can upset that order by up to
        // trim_size. With a window of 50 and a trim_size of 5, a gap of 53 is passed over and one
        // of 56 ends the scan.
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
    // An unchanged predecessor remains the best, since the others can only have lost. Predecessors
    // come earlier in the pass, so their flags are up to date; removed nodes stay dirty.
    if (!first_pass && (old_pred < 0 || !nodes_[old_pred].dirty)) {
      pred = old_pred;
      node.dirty = false;
    } else if (node.score > limits_.cutoffs[kLargeGaps]) {
      int32_t best_sum = 0;
      if (old_pred >= 0 && !nodes_[old_pred].removed) {
        // One less than the old predecessor's new sum, so that it passes the strict comparison
        // itself and anything worse is skipped.
        best_sum = nodes_[old_pred].chain[kLargeGaps].sum - 1;
      }
      for (int32_t i = row - 1; i >= 0;) {
        const LinkScanRow& other = rows_[i];
        if (other.sum[kLargeGaps] <= best_sum) {
          // The rows that this jumps over have sums no larger than this one's, so none could win.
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
    // Needs the sum that take_predecessor() has just stored.
    rows_[row].larger_row = find_larger_row(row);
  }
}

// The e-value of the best chain of an ordering. Where both are tried, a chain of several HSPs
// shares the chance that its ordering was.
double ChainSearch::weighted_evalue(GapOrdering ordering, const ChainEvalue& evalue) {
  constexpr double kHighestEvalue = INT32_MAX;  // not significant at all
  const HspLinkNode::Chain& chain = nodes_[best_[ordering]].chain[ordering];
  // The best chain of one ordering often stays the best while those of the other leave.
  Evaluated& last = evaluated_[ordering];
  if (chain.count != last.count || chain.norm_sum != last.norm_sum) {
    last = {chain.count, chain.norm_sum, evalue(ordering, chain.count, chain.norm_sum)};
  }
  const double value = last.evalue;
  if (chain.count < 2 || !limits_.small_gaps) return value;
  // With a gap_prob of 0.5, an e-value of 0.01 becomes 0.02.
  const double chance = ordering == kSmallGaps ? limits_.gap_prob : 1 - limits_.gap_prob;
  return chance == 0 ? kHighestEvalue : std::min(value / chance, kHighestEvalue);
}

void ChainSearch::run(std::span<HspLinkNode> nodes, size_t begin, size_t end,
                      const ChainLimits& limits, const ChainEvalue& evalue) {
  nodes_ = nodes;
  limits_ = limits;
  first_ = begin < end ? static_cast<int32_t>(begin) : -1;
  for (size_t i = begin; i < end; ++i) {
    HspLinkNode& node = nodes[i];
    node.chain[kSmallGaps] = node.chain[kLargeGaps] = {-1, 0, 0, 0};
    node.prev = i > begin ? static_cast<int32_t>(i) - 1 : -1;
    node.next = i + 1 < end ? static_cast<int32_t>(i) + 1 : -1;
    node.removed = node.in_set = node.set_head = false;
    node.dirty = true;
  }

  // The e-value function may differ from the last call's; a count of 0 matches no chain.
  evaluated_ = {};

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
    double best_evalue = weighted_evalue(kLargeGaps, evalue);
    if (limits_.small_gaps) {
      const double small_evalue = weighted_evalue(kSmallGaps, evalue);
      if (small_evalue <= best_evalue) {
        ordering = kSmallGaps;
        best_evalue = small_evalue;
      }
    }

    HspLinkNode& head = nodes[best_[ordering]];
    head.set_head = true;
    // A head that anyone took, or an inner node with a taker besides its own chain, may leave a
    // broken chain behind. The flag stays set until the next pass, even if the best chains hold.
    if (head.taken_by > 0) path_changed = true;
    const bool in_set = head.chain[ordering].pred >= 0;
    // The predecessor links of removed nodes stay, as visit_chain() follows them later.
    for (int32_t i = best_[ordering]; i >= 0; i = nodes[i].chain[ordering].pred) {
      HspLinkNode& node = nodes[i];
      if (node.taken_by > 1) path_changed = true;
      node.removed = true;
      node.dirty = true;
      node.in_set = in_set;
      node.ordering = ordering;
      node.evalue = best_evalue;
      (node.prev >= 0 ? nodes[node.prev].next : first_) = node.next;
      if (node.next >= 0) nodes[node.next].prev = node.prev;
    }
  }
}

}  // namespace quorl
