#include "align/display_index/pairwise_sets.h"

#include <algorithm>

#include "align/alignment_edits.h"
#include "align/display_index/build.h"
#include "align/display_index/child_rows.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

// Contradicting children can't be arranged, but still be listed.
bool is_listed(SeqAlign* parent) {
  return AlnMgrCheckAlignForParent(parent) != Indexed::kChild &&
         (parent_index(parent) || AlnMgrIndexLite(parent));
}

bool are_pairs(const SeqAlign* parent) {
  const SeqAlign* first = children_of(parent);
  return std::ranges::all_of(each(first), [&](const SeqAlign& child) {
    return child_rows(&child) == 2 && row_in_child(first, child_id(&child, 1)) != kNone &&
           row_in_child(first, child_id(&child, 2)) != kNone;
  });
}

std::vector<SeqAlign*> by_score(SeqAlign* parent) {
  struct Scored {
    SeqAlign* child;
    int32_t score = 0;
  };
  std::vector<Scored> children;
  for (SeqAlign& child : each(children_of(parent))) {
    Scored& own = children.emplace_back(Scored{&child});
    double bits, evalue;
    int32_t number;
    GetScoreAndEvalue(&child, &own.score, &bits, &evalue, &number);
  }
  heap_sort(children, [](const Scored& a, const Scored& b) {
    return (a.score < b.score) - (a.score > b.score);
  });
  std::vector<SeqAlign*> sorted;
  for (const Scored& own : children) sorted.push_back(own.child);
  return sorted;
}

enum class Conflict { kNone, kMaster, kOther };

Conflict conflict(const SeqAlign* a, const SeqAlign* b, int32_t master, bool minus, int32_t fuzz) {
  Span own = range_in_child(a, master), kept = range_in_child(b, master);
  Span own_other = range_in_child(a, 3 - master), kept_other = range_in_child(b, 3 - master);
  if (own.from == kept.from) return Conflict::kMaster;
  if (kept.from < own.from) {
    std::swap(own, kept);
    std::swap(own_other, kept_other);
  }
  if (own.to - fuzz >= kept.from) return Conflict::kMaster;
  // On the minus strand the second one must come first.
  if (minus) std::swap(own_other, kept_other);
  const bool crosses = std::max(own_other.to - fuzz, own_other.from) >= kept_other.from;
  return crosses ? Conflict::kOther : Conflict::kNone;
}

}  // namespace

void RejectedPairs::free() {
  for (std::vector<SeqAlign*>* list : {&on_other_strand, &over_master, &over_other}) {
    std::ranges::for_each(*list, SeqAlignFree);
    list->clear();
  }
}

bool AlnMgrMakeMultipleByScore(SeqAlign* parent, int32_t fuzz, RejectedPairs* rejected) {
  if (!is_listed(parent) || !are_pairs(parent)) return false;
  const std::vector<SeqAlign*> children = by_score(parent);
  const SeqId* master = parent->master ? parent->master : child_id(children[0], 1);
  const auto master_of = [&](const SeqAlign* child) {
    return row_in_child(child, master) == 2 ? 2 : 1;
  };
  const auto is_minus = [&](const SeqAlign* child) {
    return strand_in_child(child, 3 - master_of(child)) == STRAND_MINUS;
  };
  const bool minus = is_minus(children[0]);
  std::vector<SeqAlign*> kept;
  for (SeqAlign* child : children) {
    if (is_minus(child) != minus) {
      rejected->on_other_strand.push_back(child);
      continue;
    }
    Conflict found = Conflict::kNone;
    for (const SeqAlign* other : kept) {
      found = conflict(child, other, master_of(child), minus, fuzz);
      if (found != Conflict::kNone) break;
    }
    if (found == Conflict::kNone) {
      kept.push_back(child);
    } else {
      (found == Conflict::kMaster ? rejected->over_master : rejected->over_other).push_back(child);
    }
  }
  std::ranges::stable_sort(kept, {}, [&](const SeqAlign* child) {
    return range_in_child(child, master_of(child)).from;
  });
  for (SeqAlign* child : children) child->next = nullptr;
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (SeqAlign* child : kept) chain.append(child);
  parent->segs = chain.release();
  return AlnMgrReIndexSeqAlign(parent);
}

SeqAlign* AlnMgrDupTopNByScore(SeqAlign* parent, int32_t count) {
  if (!is_listed(parent)) return nullptr;
  const std::vector<SeqAlign*> children = by_score(parent);
  const size_t wanted = count < 0 ? children.size() : std::max<size_t>(size_t(count), 1);
  ListBuilder<SeqAlignSetFree, SeqAlign> copies;
  for (size_t i = 0; i < std::min(wanted, children.size()); ++i) {
    copies.append(SeqAlignDup(children[i]));
  }
  return copies.release();
}

}  // namespace quorl
