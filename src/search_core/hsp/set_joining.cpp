#include "search_core/hsp/set_joining.h"

#include <algorithm>

namespace quorl {

namespace {

HspSetNode* first_of(HspSetNode* node) {
  while (node->prev) node = node->prev;
  return node;
}

const HspSetNode* last_of(const HspSetNode* node) {
  while (node->next) node = node->next;
  return node;
}

bool xsum_compare_hsps(const HspSetNode* a, const HspSetNode* b) {
  if (a->norm_sum != b->norm_sum) return a->norm_sum > b->norm_sum;
  if (a->score != b->score) return a->score > b->score;
  if (a->s_start != b->s_start) return a->s_start < b->s_start;
  if (a->s_end != b->s_end) return a->s_end > b->s_end;
  if (a->q_start != b->q_start) return a->q_start < b->q_start;
  return a->q_end > b->q_end;
}

bool lies_before(const HspSetNode* a, const HspSetNode* b) {
  if (a->group != b->group) return a->group < b->group;
  if (a->q_start != b->q_start) return a->q_start < b->q_start;
  return a->s_start < b->s_start;
}

// Calls the visitor with the members of both sets by query position, until it gives false.
template <class Visit>
bool QUORL_HSPMergedLinkedSet(HspSetNode* head, HspSetNode* other, Visit visit) {
  while (head || other) {
    const bool take_head = !other || (head && head->q_start < other->q_start);
    HspSetNode*& from = take_head ? head : other;
    HspSetNode* node = from;
    from = from->next;
    if (!visit(node)) return false;
  }
  return true;
}

// The e-value of both sets joined.
double SumHSPEvalue(const HspSetNode& head, const HspSetNode& other, const SetEvalue& evalue) {
  return evalue(head.context, head.count + other.count, head.norm_sum + other.norm_sum);
}

// Joins both sets and gives the first member.
HspSetNode* QUORL_HSPCombineLinkedSets(HspSetNode* head, HspSetNode* partner, double evalue) {
  const double norm_sum = head->norm_sum + partner->norm_sum;
  const int32_t count = head->count + partner->count;
  HspSetNode* first = nullptr;
  HspSetNode* last = nullptr;
  QUORL_HSPMergedLinkedSet(head, first_of(partner), [&](HspSetNode* node) {
    (last ? last->next : first) = node;
    node->prev = last;
    node->norm_sum = norm_sum;
    node->evalue = evalue;
    node->count = count;
    last = node;
    return true;
  });
  last->next = nullptr;
  return first;
}

}  // namespace

void SetJoining::run(std::span<HspSetNode> nodes, const SetLimits& limits,
                     const SetEvalue& evalue) {
  limits_ = limits;
  by_score_.clear();
  for (HspSetNode& node : nodes) by_score_.push_back(&node);
  by_offset_ = by_score_;
  std::stable_sort(by_score_.begin(), by_score_.end(), xsum_compare_hsps);
  std::stable_sort(by_offset_.begin(), by_offset_.end(), lies_before);
  QUORL_HSPArrayIndexQueryEnds();

  for (HspSetNode* node : by_score_) {
    if (node->next || node->prev) continue;
    for (HspSetNode* head = node; HspSetNode* partner = best_partner(head, evalue);) {
      head = QUORL_HSPCombineLinkedSets(head, partner, SumHSPEvalue(*head, *partner, evalue));
    }
  }
}

void SetJoining::QUORL_HSPArrayIndexQueryEnds() {
  furthest_end_.clear();
  for (size_t i = 0; i < by_offset_.size(); ++i) {
    const bool same_group = i > 0 && by_offset_[i]->group == by_offset_[i - 1]->group;
    const int32_t end = by_offset_[i]->q_end;
    furthest_end_.push_back(same_group ? std::max(end, furthest_end_.back()) : end);
  }
}

// The set that makes this one most significant, or null when none does.
HspSetNode* SetJoining::best_partner(HspSetNode* head, const SetEvalue& set_evalue) const {
  const int32_t earliest = head->q_start - limits_.query_gap;
  const int32_t latest = last_of(head)->q_end + limits_.query_gap;
  HspSetNode* best = nullptr;
  double best_evalue = head->evalue;
  size_t i = QUORL_HSPOffsetEndBinarySearch(head->group, earliest);
  for (; i < by_offset_.size(); ++i) {
    HspSetNode* candidate = by_offset_[i];
    if (candidate->group != head->group || candidate->q_start >= latest) break;
    if (candidate->prev && candidate->prev->q_end >= earliest) continue;  // has had its turn
    if (!QUORL_HSPLinkedSetsAdmissible(head, candidate)) continue;
    const double evalue = SumHSPEvalue(*head, *candidate, set_evalue);
    if (evalue < best_evalue && evalue < candidate->evalue) {
      best = candidate;
      best_evalue = evalue;
    }
  }
  return best;
}

// The first HSP from which on one of the group can end at the position or behind it.
size_t SetJoining::QUORL_HSPOffsetEndBinarySearch(int32_t group, int32_t position) const {
  size_t low = 0;
  size_t high = by_offset_.size();
  while (low < high) {
    const size_t middle = (low + high) / 2;
    const int32_t middle_group = by_offset_[middle]->group;
    if (middle_group < group || (middle_group == group && furthest_end_[middle] < position)) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

// Whether all members would follow each other on both sequences, not too far apart.
bool SetJoining::QUORL_HSPLinkedSetsAdmissible(HspSetNode* head, HspSetNode* candidate) const {
  candidate = first_of(candidate);
  if (head == candidate) return false;
  const auto follows = [this](int32_t start, int32_t end, int32_t next_start, int32_t next_end,
                              int32_t longest_gap) {
    return start < next_start && end < next_end && end <= next_start + limits_.overlap &&
           end >= next_start - longest_gap;
  };
  const HspSetNode* a = nullptr;
  return QUORL_HSPMergedLinkedSet(head, candidate, [&](const HspSetNode* b) {
    const bool fits =
        !a || (follows(a->q_start, a->q_end, b->q_start, b->q_end, limits_.query_gap) &&
               follows(a->s_start, a->s_end, b->s_start, b->s_end, limits_.subject_gap));
    a = b;
    return fits;
  });
}

}  // namespace quorl
