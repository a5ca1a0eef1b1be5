// Joins HSPs into sets where the gaps on one side may be much longer than those on the other, as
// introns make them: from the best HSP on, sets grow as long as that makes them more significant.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "search_core/hsp/stretch_index.h"

namespace quorl {

// An HSP, and what holds for the whole set that it belongs to.
struct HspSetNode {
  int32_t group;  // only HSPs of one group are joined: those of one strand on both sides
  int32_t context;
  int32_t score;
  int32_t q_start, q_end, s_start, s_end;

  int32_t count = 1;  // of its set
  double norm_sum;    // score * Lambda - logK
  double evalue;
  HspSetNode *next = nullptr, *prev = nullptr;  // in the set, by query position
  int32_t place = 0;                            // among all, by query position
};

struct SetLimits {
  int32_t overlap;  // letters by which neighbours may overlap
  int32_t query_gap, subject_gap;
};

// The e-value of a set whose first HSP has this context.
using SetEvalue = std::function<double(int32_t context, int32_t count, double norm_sum)>;

// Keep the object: it keeps its memory.
class SetJoining {
 public:
  void run(std::span<HspSetNode> nodes, const SetLimits& limits, const SetEvalue& evalue);

 private:
  void index_by_place();
  HspSetNode* best_partner(HspSetNode* head, const SetEvalue& evalue) const;
  bool QUORL_HSPLinkedSetsAdmissible(HspSetNode* head, HspSetNode* candidate) const;

  SetLimits limits_;
  std::vector<HspSetNode*> by_score_, by_offset_;
  StretchIndex query_stretches_, subject_stretches_;  // numbered by place
};

}  // namespace quorl
