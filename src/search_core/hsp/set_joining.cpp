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

bool scores_better(const HspSetNode* a, const HspSetNode* b) {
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
bool visit_merged(HspSetNode* head, HspSetNode* other, Visit visit) {
  while (head || other) {
    const bool take_head = !other || (head && head->q_start < other->q_start);
    HspSetNode*& from = take_head ? head : other;
    HspSetNode* node = from;
    from = from->next;
    if (!visit(node)) return false;
  }
  return true;
}

// Joins both sets and gives the first member.
HspSetNode* combine(HspSetNode* head, HspSetNode* partner, const SetEvalue& set_evalue) {
  const double norm_sum = head->norm_sum + partner->norm_sum;
  const int32_t count = head->count + partner->count;
  const double evalue = set_evalue(head->context, count, norm_sum);
  HspSetNode* first = nullptr;
  HspSetNode* last = nullptr;
  visit_merged(head, first_of(partner), [&](HspSetNode* node) {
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
  std::stable_sort(by_score_.begin(), by_score_.end(), scores_better);
  std::stable_sort(by_offset_.begin(), by_offset_.end(), lies_before);
  furthest_end_.clear();
  for (size_t i = 0; i < by_offset_.size(); ++i) {
    const bool same_group = i > 0 && by_offset_[i]->group == by_offset_[i - 1]->group;
    const int32_t end = by_offset_[i]->q_end;
    furthest_end_.push_back(same_group ? std::max(end, furthest_end_.back()) : end);
  }

  for (HspSetNode* node : by_score_) {
    if (node->next || node->prev) continue;
    for (HspSetNode* head = node; HspSetNode* partner = best_partner(head, evalue);) {
      head = combine(head, partner, evalue);
    }
  }
}

// The set that makes this one most significant, or null when none does.
HspSetNode* SetJoining::best_partner(HspSetNode* head, const SetEvalue& set_evalue) const {
  const int32_t earliest = head->q_start - limits_.query_gap;
  const int32_t latest = last_of(head)->q_end + limits_.query_gap;
  HspSetNode* best = nullptr;
  double best_evalue = head->evalue;
  for (size_t i = first_ending_at(head->group, earliest); i < by_offset_.size(); ++i) {
    HspSetNode* candidate = by_offset_[i];
    if (candidate->group != head->group || candidate->q_start >= latest) break;
    if (candidate->prev && candidate->prev->q_end >= earliest) continue;  // has had its turn
    if (!admissible(head, candidate)) continue;
    const double evalue = set_evalue(head->context, head->count + candidate->count,
                                     head->norm_sum + candidate->norm_sum);
    if (evalue < best_evalue && evalue < candidate->evalue) {
      best = candidate;
      best_evalue = evalue;
    }
  }
  return best;
}

size_t SetJoining::first_ending_at(int32_t group, int32_t position) const {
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
bool SetJoining::admissible(HspSetNode* head, HspSetNode* candidate) const {
  candidate = first_of(candidate);
  if (head == candidate) return false;
  const auto follows = [this](int32_t start, int32_t end, int32_t next_start, int32_t next_end,
                              int32_t longest_gap) {
    return start < next_start && end < next_end && end <= next_start + limits_.overlap &&
           end >= next_start - longest_gap;
  };
  const HspSetNode* a = nullptr;
  return visit_merged(head, candidate, [&](const HspSetNode* b) {
    const bool fits =
        !a || (follows(a->q_start, a->q_end, b->q_start, b->q_end, limits_.query_gap) &&
               follows(a->s_start, a->s_end, b->s_start, b->s_end, limits_.subject_gap));
    a = b;
    return fits;
  });
}

}  // namespace quorl
