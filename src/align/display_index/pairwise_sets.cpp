/*
 * Selects from the children of a parent by score, either by sorting out those that contradict
 * better ones or by copying the best. Both selections check that all children pair the same two
 * sequences, take them from the best down, and keep each one that agrees with those already kept.
 * The child list is then relinked to the kept ones, while the rest goes to the caller in
 * `RejectedPairs`. After that one function lays out the children along the master itself, and the
 * other has the parent indexed anew.
 */
#include "align/display_index/pairwise_sets.h"

#include <algorithm>

#include "align/alignment_edits.h"
#include "align/display_index/arrange.h"
#include "align/display_index/build.h"
#include "align/display_index/child_rows.h"
#include "align/display_index/id_lists.h"
#include "align/display_index/segmented.h"
#include "align/display_index/shared_columns.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

// Contradicting children can't be arranged, but still be listed.
bool is_listed(SeqAlign* parent) {
  return AlnMgrCheckAlignForParent(parent) != Indexed::kChild &&
         (parent_index(parent) || AlnMgrIndexLite(parent)) && parent->segs;
}

// Those that are set aside go without what the others needed.
void part_children(SeqAlign* parent) {
  for (SeqAlign& child : each(children_of(parent))) leave_shared_columns(&child);
}

// Of the same two sequences?
bool are_pairs(const SeqAlign* parent) {
  const SeqId* ids = dense_of(children_of(parent))->ids;
  return std::ranges::all_of(each(children_of(parent)), [ids](const SeqAlign& child) {
    const SeqId* own = dense_of(&child)->ids;
    // The index is tested first, so that rows are counted only for a child that has one.
    return child_index(&child) && child_rows(&child) == 2 && am_same_ids(ids, own) &&
           am_same_ids(own, ids);
  });
}

std::vector<SeqAlign*> by_score(SeqAlign* parent) {
  struct Scored {
    SeqAlign* child;
    // Stands for a child whose score the call below leaves untouched.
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
    // Positive when a has the lower score, which puts the best first: 50 against 80 gives 1 - 0 =
    // 1, so 50 goes behind. Equal scores give 0 and their order is up to `heap_sort`.
    return (a.score < b.score) - (a.score > b.score);
  });
  std::vector<SeqAlign*> sorted;
  for (const Scored& own : children) sorted.push_back(own.child);
  return sorted;
}

// What a child has on both sequences.
struct Pair {
  SeqAlign* child;
  Span on_master, on_other;
  bool is_minus;  // the other one
};

Pair pair_of(SeqAlign* child, int32_t master) {
  // Rows count from 1, so 3 - 1 = 2 and 3 - 2 = 1. The master row must be one of these two.
  const int32_t other = 3 - master;
  return {child, range_in_child(child, master), range_in_child(child, other),
          strand_in_child(child, other) == STRAND_MINUS};
}

// How short children are judged that overlap on the other sequence.
enum class Overlap { kEndsCount, kBeginningsCount };

// The sequence on which two pairs disagree; it decides which list the weaker one goes to.
enum class Conflict { kNone, kMaster, kOther };

// Expects both pairs to be on the same strand, as only the flag of `a` is read. Two that begin at
// the same master position conflict whatever `fuzz` is.
Conflict conflict(const Pair& a, const Pair& b, int32_t fuzz, Overlap overlap) {
  const Pair &first = a.on_master.from < b.on_master.from ? a : b, &second = &first == &a ? b : a;
  if (first.on_master.from == second.on_master.from) return Conflict::kMaster;
  // An overlap of exactly `fuzz` still passes: with 0-99 and a fuzz of 5, a second one from 95
  // gives 94 >= 95, which is false, but one from 94 conflicts.
  if (first.on_master.to - fuzz >= second.on_master.from) return Conflict::kMaster;
  // On the minus strand the second one must come first.
  const Span &lower = a.is_minus ? second.on_other : first.on_other,
             &upper = a.is_minus ? first.on_other : second.on_other;
  int32_t end = lower.to - fuzz;
  // Matters for a lower span no longer than `fuzz`. With 10-12 and a fuzz of 5 the end is 7, so an
  // upper span from 8 would pass although it begins first; raised to 10, the end makes it a
  // conflict.
  if (overlap == Overlap::kBeginningsCount) end = std::max(end, lower.from);
  return end >= upper.from ? Conflict::kOther : Conflict::kNone;
}

// The pairs come by score.
std::vector<Pair> consistent(const std::vector<Pair>& pairs, int32_t fuzz, Overlap overlap,
                             RejectedPairs* rejected) {
  std::vector<Pair> kept;
  for (const Pair& pair : pairs) {
    // The best pair sets the strand. It is also kept without a test, since there is nothing yet to
    // compare it with.
    if (pair.is_minus != pairs[0].is_minus) {
      rejected->on_other_strand.push_back(pair.child);
      continue;
    }
    Conflict found = Conflict::kNone;
    // Stops at the first conflict, so a pair lands in one list only, chosen by the best kept pair
    // that it contradicts.
    for (size_t i = 0; i < kept.size() && found == Conflict::kNone; ++i) {
      found = conflict(pair, kept[i], fuzz, overlap);
    }
    if (found == Conflict::kNone) {
      kept.push_back(pair);
    } else {
      (found == Conflict::kMaster ? rejected->over_master : rejected->over_other)
          .push_back(pair.child);
    }
  }
  return kept;
}

// The parent has no other children then.
void keep_children(SeqAlign* parent, const std::vector<Pair>& kept) {
  // The old links must go first. Otherwise a kept child could still lead to a rejected one, and
  // freeing a rejected child could take its old followers along.
  for (SeqAlign& child : each(children_of(parent))) child.next = nullptr;
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (const Pair& pair : kept) chain.append(pair.child);
  parent->segs = chain.release();
}

}  // namespace

void RejectedPairs::free() {
  for (std::vector<SeqAlign*>* list : {&on_other_strand, &over_master, &over_other}) {
    std::ranges::for_each(*list, SeqAlignFree);
    // Emptied so that a second call finds nothing to free again.
    list->clear();
  }
}

bool AlnMgrMakeMultipleByScore(SeqAlign* parent, int32_t fuzz, RejectedPairs* rejected) {
  if (!is_listed(parent) || !are_pairs(parent)) return false;
  part_children(parent);
  const OwnedSeqId master(
      SeqIdDup(parent->master ? parent->master : child_id(children_of(parent), 1)));
  AlnMgrSetMaster(parent, master.get());
  // Has to come before the spans and strands are taken, because `conflict` reads the order on the
  // other sequence relative to a master on the plus strand.
  if (!AlnMgrMakeMasterPlus(parent)) return false;
  std::vector<Pair> pairs;
  for (SeqAlign* child : by_score(parent)) {
    pairs.push_back(pair_of(child, child_index(child)->master));
  }
  std::vector<Pair> kept = consistent(pairs, fuzz, Overlap::kBeginningsCount, rejected);
  // From the order of scores to the order along the master. No two kept pairs begin at the same
  // position there, as that counts as a conflict.
  std::ranges::stable_sort(kept, {}, [](const Pair& pair) { return pair.on_master.from; });
  keep_children(parent, kept);
  if (kept.size() == 1) return AlnMgrReIndexSeqAlign(parent);

  AMAlignIndex* index = AlnMgrIndexParentSA(parent);
  parent->type = ALIGN_DISC;
  std::vector<std::vector<int32_t>> segments;
  for (const Pair& pair : kept) {
    child_index(pair.child)->parent = parent;
    // Each kept child makes up a segment of its own, named by the place in `saps` that it gets on
    // the next line.
    segments.push_back({int32_t(index->saps.size())});
    index->saps.push_back(pair.child);
  }
  lay_out_segments(parent, segments);
  const auto other_row = [&](int32_t child) {
    // Takes the number of a kept child as its place in `saps`, so the list has to be empty before
    // the loop above.
    return ChildRow{child, 3 - child_index(index->saps[child])->master};
  };
  RowSource other = new_row_for(*index, other_row(0));
  for (int32_t i = 0; i < int32_t(kept.size()); ++i) take(*index, other_row(i), i, &other);
  index->rowsource.push_back(std::move(other));
  finish_arrangement(index);
  return true;
}

bool AlnMgrRemoveInconsistentFromPairwiseSet(SeqAlign* parent, int32_t fuzz,
                                             RejectedPairs* rejected) {
  if (!is_listed(parent) || !are_pairs(parent)) return false;
  part_children(parent);
  const OwnedSeqId first(SeqIdDup(child_id(children_of(parent), 1)));
  std::vector<Pair> pairs;
  for (SeqAlign* child : by_score(parent)) {
    // The children may have the two sequences in either order, so the row of the first one is
    // looked up in each.
    pairs.push_back(pair_of(child, AlnMgrContainsID(child, first.get())));
  }
  keep_children(parent, consistent(pairs, fuzz, Overlap::kEndsCount, rejected));
  return AlnMgrReIndexSeqAlign(parent);
}

SeqAlign* AlnMgrDupTopNByScore(SeqAlign* parent, int32_t count) {
  if (!is_listed(parent)) return nullptr;
  const std::vector<SeqAlign*> children = by_score(parent);
  // A count of 0 still gives one copy, and a count beyond the number of children is cut down in
  // the loop.
  const size_t wanted = count < 0 ? children.size() : std::max<size_t>(size_t(count), 1);
  ListBuilder<SeqAlignSetFree, SeqAlign> copies;
  for (size_t i = 0; i < std::min(wanted, children.size()); ++i) {
    SeqAlign* copy = copies.append(SeqAlignDup(children[i]));
    const SAIndex* index = child_index(children[i]);  // none in a neat parent
    // Where a child holds segments of its own apart, they are stored into the copy; the child
    // itself isn't changed.
    if (index && index->own_segments) index->own_segments->store(dense_of(copy));
  }
  return copies.release();
}

}  // namespace quorl
