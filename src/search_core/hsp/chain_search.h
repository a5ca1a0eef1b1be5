// Finds HSPs that follow each other on both sequences.
//
// A chain holds HSPs that follow each other either closely (small gaps) or at any distance (large
// gaps). Again and again the best chain of a group is found by dynamic programming, gets its
// e-value, and leaves the group.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "search_core/stats/karlin.h"

namespace quorl {

enum GapOrdering : int32_t { kSmallGaps = 0, kLargeGaps = 1 };

// An HSP as the search for chains sees it. Nodes come in decreasing order of their query positions;
// a chain leads from its last node in that order back to its first.
struct HspLinkNode {
  int32_t q_start_in, q_end_in, s_start_in, s_end_in;  // the HSP's ends, moved inward a little
  int32_t score;
  double norm_score;  // score * Lambda - logK

  // The best chain that ends here, for either ordering.
  struct Chain {
    int32_t pred;     // the node before in the chain, -1 for none
    int32_t count;    // nodes
    int32_t sum;      // of the scores less the cutoff of the ordering
    double norm_sum;  // of the normalised scores
  } chain[2];

  int32_t prev, next;  // neighbours among the nodes that are left
  int32_t taken_by;    // nodes that have this one as predecessor
  bool removed;
  bool dirty;  // the large-gap chain through this node may have changed

  // Result.
  bool in_set;    // linked with others
  bool set_head;  // where the chain was taken from
  GapOrdering ordering;
  double evalue;  // of the whole chain
};

// The node of an HSP of either engine. `trim` tells how far the ends of a side move inward.
template <class Hsp, class Trim>
HspLinkNode link_node(const Hsp& hsp, const Quorl_KarlinBlk& block, Trim trim) {
  const int32_t q_trim = trim(hsp.query);
  const int32_t s_trim = trim(hsp.subject);
  HspLinkNode node{};
  node.q_start_in = hsp.query.offset + q_trim;
  node.q_end_in = hsp.query.end - q_trim;
  node.s_start_in = hsp.subject.offset + s_trim;
  node.s_end_in = hsp.subject.end - s_trim;
  node.score = hsp.score;
  node.norm_score = hsp.score * block.Lambda - block.logK;
  return node;
}

struct ChainLimits {
  bool small_gaps;     // try the small-gap ordering at all
  int32_t cutoffs[2];  // lowest score that can be linked, for either ordering
  int32_t window;      // longest small gap, with the overlap that is allowed
  int32_t trim_size;   // the most that an end was moved inward
  double gap_prob;     // the chance of the small-gap ordering, which several HSPs in it share
};

// The e-value of a chain, as if its ordering were the only one.
using ChainEvalue = std::function<double(GapOrdering, int32_t count, double norm_sum)>;

// Keep the object: it keeps its memory.
class ChainSearch {
 public:
  // Finds the chains of the group of nodes from `begin` to `end`.
  void run(std::span<HspLinkNode> nodes, size_t begin, size_t end, const ChainLimits& limits,
           const ChainEvalue& evalue);

 private:
  struct LinkScanRow {
    int32_t node;
    int32_t q_start_in, s_start_in;
    int32_t sum[2];
    int32_t larger_row;  // the nearest earlier row whose large-gap sum is larger, -1 for none
  };
  struct Evaluated {
    int32_t count;  // 0 for none
    double norm_sum;
    double evalue;
  };

  bool stored_heads_hold(bool path_changed);
  void fill_rows();
  void link_small_gaps();
  void link_large_gaps(bool first_pass);
  int32_t find_larger_row(int32_t row) const;
  void take_predecessor(int32_t row, GapOrdering ordering, int32_t pred);
  double weighted_evalue(GapOrdering ordering, const ChainEvalue& evalue);

  std::span<HspLinkNode> nodes_;
  ChainLimits limits_;
  std::vector<LinkScanRow> rows_;
  int32_t first_;                       // of the nodes that are left
  int32_t best_[2];                     // last node of the best chain, for either ordering
  std::array<Evaluated, 2> evaluated_;  // the last chain of the group that was, for either ordering
};

// Calls visit(node, length of the chain) for all nodes of the chain that has this one as its head.
// Does nothing for other members of a chain.
template <class Visit>
void visit_chain(std::span<const HspLinkNode> nodes, int32_t head, Visit visit) {
  const HspLinkNode& first = nodes[static_cast<size_t>(head)];
  if (!first.set_head) return;
  const int32_t length = first.chain[first.ordering].count;
  for (int32_t i = head; i >= 0; i = nodes[static_cast<size_t>(i)].chain[first.ordering].pred) {
    visit(i, length);
  }
}

}  // namespace quorl
