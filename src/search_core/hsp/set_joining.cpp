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
  index_by_place();

  for (HspSetNode* node : by_score_) {
    if (node->next || node->prev) continue;
    for (HspSetNode* head = node; HspSetNode* partner = best_partner(head, evalue);) {
      head = QUORL_HSPCombineLinkedSets(head, partner, SumHSPEvalue(*head, *partner, evalue));
    }
  }
}

void SetJoining::index_by_place() {
  query_stretches_.clear();
  subject_stretches_.clear();
  for (int32_t i = 0; i < std::ssize(by_offset_); ++i) {
    HspSetNode* const node = by_offset_[i];
    node->place = i;
    query_stretches_.add({node->group, node->q_start, node->q_end, i});
    subject_stretches_.add({node->group, node->s_start, node->s_end, i});
  }
  query_stretches_.sort();
  subject_stretches_.sort();
}

// The set that makes this one most significant, or null when none does; among equals the one that
// comes first on the query. A member of a partner lies near the set on both sequences. All copies
// of a repeat lie at one place of the query, all exons at one of a protein: so candidates come from
// the side that has fewer.
HspSetNode* SetJoining::best_partner(HspSetNode* head, const SetEvalue& set_evalue) const {
  const HspSetNode* const last = last_of(head);
  const int64_t query_from = int64_t{head->q_start} - limits_.query_gap;
  const int64_t subject_from = int64_t{head->s_start} - limits_.subject_gap;
  const auto on_query =
      query_stretches_.reaching(head->group, query_from, int64_t{last->q_end} + limits_.query_gap);
  const auto on_subject = subject_stretches_.reaching(
      head->group, subject_from, int64_t{last->s_end} + limits_.subject_gap + 1);
  if (on_query.empty()) return nullptr;
  const int32_t first_place = on_query.front().number;
  const int32_t last_place = on_query.back().number;

  HspSetNode* best = nullptr;
  double best_evalue = head->evalue;
  const auto consider = [&](HspSetNode* candidate) {
    candidate = first_of(candidate);
    while (candidate && candidate->place < first_place) candidate = candidate->next;
    if (!candidate || candidate->place > last_place) return;
    if (!QUORL_HSPLinkedSetsAdmissible(head, candidate)) return;
    const double evalue = SumHSPEvalue(*head, *candidate, set_evalue);
    if (evalue >= candidate->evalue || evalue > best_evalue) return;
    if (evalue == best_evalue && (!best || best->place < candidate->place)) return;
    best = candidate;
    best_evalue = evalue;
  };
  // A set has had its turn when the member before was near, too.
  if (on_query.size() <= on_subject.size()) {
    for (const auto& stretch : on_query) {
      HspSetNode* const node = by_offset_[stretch.number];
      if (!node->prev || node->prev->q_end < query_from) consider(node);
    }
  } else {
    for (const auto& stretch : on_subject) {
      HspSetNode* const node = by_offset_[stretch.number];
      if (!node->prev || node->prev->s_end < subject_from) consider(node);
    }
  }
  return best;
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
