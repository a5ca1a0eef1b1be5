// A tree of HSPs that tells quickly whether a new one is contained in, shares an endpoint with, or
// is covered by those already there.
#pragma once

#include <cstdint>
#include <vector>

namespace quorl {

struct Quorl_HSP;
struct QuorlQueryInfo;

// What the tree keeps of an HSP, which need not outlive its entry.
struct QuorlIntervalItem {
  int32_t context;  // the first one of the HSP's query strand
  int32_t strand;   // offset of the HSP's query strand in the concatenated queries
  int32_t query_start, query_end;
  int32_t subject_start, subject_end;
  int32_t subject_sign;  // of the subject's frame
  int32_t score;
};

// An inner node splits its range at the midpoint. What straddles the midpoint hangs in the middle:
// a list of leaves, or in a tree over query and subject the root of a subject tree.
struct QuorlIntervalNode {
  int32_t low;  // range of the node, both bounds included
  int32_t high;
  int32_t left;  // indices of nodes, 0 for none
  int32_t middle;
  int32_t right;
  int32_t item;  // a leaf's item, -1 in inner nodes
};

// HSPs of different query strands have nothing in common. Those of one are a list of leaves while
// they are few, then a tree.
struct QuorlStrandItems {
  int32_t root;  // the first leaf, or the root of the tree; 0 for none
  int32_t count;
};

struct Quorl_IntervalTree {
  std::vector<QuorlIntervalNode> nodes;   // the first one only has the range of all queries
  std::vector<QuorlStrandItems> strands;  // by their first context
  std::vector<QuorlIntervalItem> items;
  int32_t subject_min;  // range of every subject tree
  int32_t subject_max;
};

enum class QuorlIndexMethod {
  kQueryOnly,        // for Quorl_IntervalTreeNumRedundant
  kQueryAndSubject,  // for QuorlIntervalTreeContainsHSP
};

Quorl_IntervalTree* Quorl_IntervalTreeInit(int32_t q_start, int32_t q_end, int32_t s_start,
                                           int32_t s_end);
Quorl_IntervalTree* Quorl_IntervalTreeFree(Quorl_IntervalTree* tree);
void Quorl_IntervalTreeReset(Quorl_IntervalTree* tree);  // empties it and keeps the ranges
// Makes a used tree new, with other ranges; its memory is kept.
void Quorl_IntervalTreeRestart(Quorl_IntervalTree* tree, int32_t q_start, int32_t q_end,
                               int32_t s_start, int32_t s_end);

void QuorlIntervalTreeAddHSP(const Quorl_HSP* hsp, Quorl_IntervalTree* tree,
                             const QuorlQueryInfo* query_info, QuorlIndexMethod method);
// Whether a better HSP of the tree contains this one and, unless `min_diag_separation` is 0, lies
// within so many diagonals of it.
bool QuorlIntervalTreeContainsHSP(const Quorl_IntervalTree* tree, const Quorl_HSP* hsp,
                                  const QuorlQueryInfo* query_info, int32_t min_diag_separation);
// How many better HSPs of the tree cover this one's query range.
int32_t QuorlIntervalTreeNumRedundant(const Quorl_IntervalTree* tree, const Quorl_HSP* hsp,
                                      const QuorlQueryInfo* query_info);

}  // namespace quorl
