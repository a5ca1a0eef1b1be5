// Linking where gaps may be as long on one sequence as on the other.
//
// A chain holds HSPs that follow each other on both sequences, either closely (small gaps) or at
// any distance (large gaps). Again and again the best chain of a group is found by dynamic
// programming, gets its e-value, and leaves the group.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlLinkHSPParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct Quorl_HSPList;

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

struct ChainLimits {
  bool small_gaps;     // try the small-gap ordering at all
  int32_t cutoffs[2];  // lowest score that can be linked, for either ordering
  int32_t window;      // longest small gap, with the overlap that is allowed
  int32_t trim_size;   // the most that an end was moved inward
};

// The e-value of a chain.
using ChainEvalue = std::function<double(GapOrdering, int32_t count, double norm_sum)>;

// Finds the chains of one group. Keep the object: it keeps its memory.
class ChainSearch {
 public:
  void run(std::span<HspLinkNode> group, const ChainLimits& limits, const ChainEvalue& evalue);

 private:
  struct LinkScanRow {
    int32_t node;
    int32_t q_start_in, s_start_in;
    int32_t sum[2];
    int32_t larger_row;  // the nearest earlier row whose large-gap sum is larger, -1 for none
  };

  bool stored_heads_hold(bool path_changed);
  void fill_rows();
  void link_small_gaps();
  void link_large_gaps(bool first_pass);
  int32_t find_larger_row(int32_t row) const;
  void take_predecessor(int32_t row, GapOrdering ordering, int32_t pred);

  std::span<HspLinkNode> nodes_;
  ChainLimits limits_;
  std::vector<LinkScanRow> rows_;
  int32_t first_;    // of the nodes that are left
  int32_t best_[2];  // last node of the best chain, for either ordering
};

void s_QuorlEvenGapLinkHSPs(QuorlProgramNumber program, Quorl_HSPList* list,
                            const QuorlQueryInfo* query_info, int32_t subject_length,
                            const QuorlScoreBlk* sbp, const QuorlLinkHSPParameters* link_params,
                            bool gapped);

}  // namespace quorl
