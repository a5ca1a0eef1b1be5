#include "search_core/hsp/link_uneven.h"

#include <algorithm>
#include <vector>

#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/score_block.h"

namespace quorl {

namespace {

// An HSP and its neighbours in its set, which is ordered by query offset.
struct HspSetNode {
  Quorl_HSP* hsp;
  int32_t group;  // context, or strand of a translated query
  HspSetNode* next;
  HspSetNode* prev;
  double norm_sum;  // of the whole set: score * Lambda - logK

  int32_t query_start() const { return hsp->query.offset; }
  int32_t query_end() const { return hsp->query.end; }
};

HspSetNode* first_of(HspSetNode* node) {
  while (node->prev) node = node->prev;
  return node;
}

HspSetNode* last_of(HspSetNode* node) {
  while (node->next) node = node->next;
  return node;
}

class UnevenGapLinker {
 public:
  UnevenGapLinker(QuorlProgramNumber program, const QuorlQueryInfo& query_info,
                  int32_t subject_length, const QuorlLinkHSPParameters& params)
      : query_info_(query_info),
        subject_length_(Quorl_SubjectIsTranslated(program) ? subject_length / 3 : subject_length),
        params_(params),
        query_gap_(program == kQuorlx ? params.intron_max : params.gap_size),
        subject_gap_(program == kQuorlx ? params.gap_size : params.intron_max) {}

  void run(std::vector<HspSetNode>& nodes) {
    std::vector<HspSetNode*> by_score;
    for (HspSetNode& node : nodes) by_score.push_back(&node);
    by_offset_ = by_score;
    std::stable_sort(by_score.begin(), by_score.end(),
                     [](const HspSetNode* a, const HspSetNode* b) {
                       if (a->norm_sum != b->norm_sum) return a->norm_sum > b->norm_sum;
                       return ScoreCompareHSPs(a->hsp, b->hsp) < 0;
                     });
    std::stable_sort(by_offset_.begin(), by_offset_.end(),
                     [](const HspSetNode* a, const HspSetNode* b) {
                       if (a->group != b->group) return a->group < b->group;
                       if (a->query_start() != b->query_start()) {
                         return a->query_start() < b->query_start();
                       }
                       return a->hsp->subject.offset < b->hsp->subject.offset;
                     });
    for (size_t i = 0; i < by_offset_.size(); ++i) {
      const bool same_group = i > 0 && by_offset_[i]->group == by_offset_[i - 1]->group;
      const int32_t end = by_offset_[i]->query_end();
      furthest_end_.push_back(same_group ? std::max(end, furthest_end_.back()) : end);
    }

    for (HspSetNode* node : by_score) {
      if (node->next || node->prev) continue;
      for (HspSetNode* head = node; HspSetNode* partner = best_partner(head);) {
        head = combine(head, partner);
      }
    }
  }

 private:
  // The set that makes this one most significant, or null when none does.
  HspSetNode* best_partner(HspSetNode* head) const {
    const HspSetNode* last = last_of(head);
    const int32_t earliest = head->query_start() - query_gap_;
    const int32_t latest = last->query_end() + query_gap_;
    HspSetNode* best = nullptr;
    double best_evalue = head->hsp->evalue;
    for (size_t i = first_ending_at(head->group, earliest);
         i < by_offset_.size() && !starts_at_or_after(*by_offset_[i], last->group, latest); ++i) {
      HspSetNode* candidate = by_offset_[i];
      if (candidate->prev && candidate->prev->query_end() >= earliest) continue;
      if (!admissible(head, candidate)) continue;
      const double evalue = joined_evalue(*head, *candidate);
      if (evalue < best_evalue && evalue < candidate->hsp->evalue) {
        best = candidate;
        best_evalue = evalue;
      }
    }
    return best;
  }

  size_t first_ending_at(int32_t group, int32_t position) const {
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

  static bool starts_at_or_after(const HspSetNode& node, int32_t group, int32_t position) {
    return node.group != group ? node.group > group : node.query_start() >= position;
  }

  // Calls the visitor with the members of both sets by query offset, until it gives false.
  template <class Visit>
  static bool visit_merged(HspSetNode* head, HspSetNode* other, Visit visit) {
    while (head || other) {
      const bool take_head = !other || (head && head->query_start() < other->query_start());
      HspSetNode*& from = take_head ? head : other;
      HspSetNode* node = from;
      from = from->next;
      if (!visit(node)) return false;
    }
    return true;
  }

  // Whether all members would follow each other on both sequences, not too far apart.
  bool admissible(HspSetNode* head, HspSetNode* candidate) const {
    if (head->prev) return false;
    candidate = first_of(candidate);
    if (head == candidate || head->group != candidate->group ||
        frame_sign(head->hsp->subject.frame) != frame_sign(candidate->hsp->subject.frame)) {
      return false;
    }
    const int32_t overlap = params_.overlap_size;
    const auto follows = [overlap](const QuorlHSPSegment& a, const QuorlHSPSegment& b,
                                   int32_t longest_gap) {
      return a.offset < b.offset && a.end < b.end && a.end <= b.offset + overlap &&
             a.end >= b.offset - longest_gap;
    };
    const HspSetNode* before = nullptr;
    return visit_merged(head, candidate, [&](const HspSetNode* node) {
      const bool fits =
          !before || (follows(before->hsp->query, node->hsp->query, query_gap_) &&
                      follows(before->hsp->subject, node->hsp->subject, subject_gap_));
      before = node;
      return fits;
    });
  }

  double joined_evalue(const HspSetNode& head, const HspSetNode& candidate) const {
    const QuorlContextInfo& context = query_info_.contexts[head.hsp->context];
    const int32_t count = head.hsp->linked_count + candidate.hsp->linked_count;
    return QUORL_UnevenGapSumE(
        params_.overlap_size + params_.gap_size + 1, params_.overlap_size + params_.intron_max + 1,
        count, head.norm_sum + candidate.norm_sum,
        std::max(context.query_length - context.length_adjustment, 1),
        std::max(subject_length_ - context.length_adjustment, 1), context.search_space,
        QUORL_GapDecayDivisor(params_.gap_decay_rate, static_cast<unsigned>(count)));
  }

  // Joins both sets and gives the first member.
  HspSetNode* combine(HspSetNode* head, HspSetNode* partner) const {
    const double evalue = joined_evalue(*head, *partner);
    const double norm_sum = head->norm_sum + partner->norm_sum;
    const int32_t count = head->hsp->linked_count + partner->hsp->linked_count;
    HspSetNode* first = nullptr;
    HspSetNode* last = nullptr;
    visit_merged(head, first_of(partner), [&](HspSetNode* node) {
      (last ? last->next : first) = node;
      node->prev = last;
      node->norm_sum = norm_sum;
      node->hsp->evalue = evalue;
      node->hsp->linked_count = count;
      last = node;
      return true;
    });
    last->next = nullptr;
    return first;
  }

  const QuorlQueryInfo& query_info_;
  int32_t subject_length_;
  const QuorlLinkHSPParameters& params_;
  int32_t query_gap_;
  int32_t subject_gap_;
  std::vector<HspSetNode*> by_offset_;
  std::vector<int32_t> furthest_end_;  // query end up to each of them, within the group
};

}  // namespace

int16_t s_QuorlUnevenGapLinkHSPs(QuorlProgramNumber program, Quorl_HSPList* list,
                                 const QuorlQueryInfo* query_info, int32_t subject_length,
                                 const QuorlScoreBlk* sbp,
                                 const QuorlLinkHSPParameters* link_params, bool gapped) {
  if (!query_info || !sbp || !link_params) return -1;
  if (list->hsp_count < 2) return 0;
  const auto blocks = gapped ? sbp->kbp_gap : sbp->kbp;
  const int32_t frames = program == kQuorlx ? 3 : 1;
  std::vector<HspSetNode> nodes;
  nodes.reserve(static_cast<size_t>(list->hsp_count));
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSP* hsp = list->hsps[i];
    const Quorl_KarlinBlk& block = blocks[hsp->context];
    nodes.push_back(
        {hsp, hsp->context / frames, nullptr, nullptr, hsp->score * block.Lambda - block.logK});
  }
  UnevenGapLinker(program, *query_info, subject_length, *link_params).run(nodes);
  return 0;
}

}  // namespace quorl
