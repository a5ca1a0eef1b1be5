#include "align/display_index/arrange.h"

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <queue>
#include <utility>
#include <vector>

#include "align/display_index/build.h"
#include "align/display_index/child_rows.h"
#include "align/display_index/id_lists.h"
#include "align/display_index/master_grid.h"
#include "align/display_index/row_places.h"
#include "align/display_index/segmented.h"
#include "align/segment_table.h"
#include "objects/ids/seqid.h"
#include "runtime/lists/heap_sort.h"

namespace quorl {

namespace {

std::vector<SeqAlign*> listed(const SeqAlign* parent) {
  std::vector<SeqAlign*> children;
  for (SeqAlign& child : each(children_of(parent))) children.push_back(&child);
  return children;
}

bool have_same_rows(const SeqAlign* a, const SeqAlign* b) {
  if (child_rows(a) != child_rows(b)) return false;
  if (am_is_new_row(dense_of(b)->ids, dense_of(a)->ids)) return false;
  for (int32_t row = 1; row <= child_rows(a); ++row) {
    const uint8_t strand_a = strand_in_child(a, row), strand_b = strand_in_child(b, row);
    if ((strand_a == STRAND_MINUS) != (strand_b == STRAND_MINUS)) return false;
  }
  return true;
}

// Does `b` lie wholly behind `a`, as the strand runs?
bool follows(const SeqAlign* a, int32_t row_a, const SeqAlign* b, int32_t row_b) {
  const Span range_a = range_in_child(a, row_a), range_b = range_in_child(b, row_b);
  return strand_in_child(a, row_a) == STRAND_MINUS ? range_b.to < range_a.from
                                                   : range_a.to < range_b.from;
}

// By the first sequence on which two children have an order, then by the next ones.
void sort_along_sequences(AMAlignIndex* index) {
  struct Child {
    SeqAlign* align;
    std::vector<int32_t> places;  // among the children of each sequence
  };
  std::vector<Child> children;
  for (SeqAlign* align : index->saps) children.push_back({align, {}});
  for (Child& child : children) {
    for (const AMAlignDat& sequence : index->sequences) {
      const int32_t row = AlnMgrContainsID(child.align, sequence.sip.get());
      const bool has_place = row && !range_in_child(child.align, row).empty();
      const auto found = std::ranges::find(sequence.saps, child.align);
      child.places.push_back(has_place ? int32_t(found - sequence.saps.begin()) : kNone);
    }
  }
  heap_sort(children, [](const Child& a, const Child& b) {
    int32_t place_a = kNone, place_b = kNone;  // one that was found before still counts
    for (size_t i = 0; i < a.places.size(); ++i) {
      if (a.places[i] != kNone) place_a = a.places[i];
      if (b.places[i] != kNone) place_b = b.places[i];
      if (place_a != kNone && place_b != kNone && place_a != place_b) {
        return place_a < place_b ? -1 : 1;
      }
    }
    return 0;
  });
  std::ranges::transform(children, index->saps.begin(), &Child::align);
}

// Children that share no sequence have no order of their own, but each may have one with others.
// Puts every child behind those that it follows; where sequences contradict each other, all stay.
void keep_orders_of_sequences(AMAlignIndex* index) {
  const std::vector<SeqAlign*> sorted = index->saps;
  std::map<const SeqAlign*, size_t> places;
  for (const SeqAlign* child : sorted) places.emplace(child, places.size());
  std::vector<std::vector<size_t>> followers(sorted.size());
  std::vector<int32_t> waits_for(sorted.size());
  for (const AMAlignDat& sequence : index->sequences) {
    std::optional<size_t> last;
    for (const SeqAlign* child : sequence.saps) {
      if (range_in_child(child, AlnMgrContainsID(child, sequence.sip.get())).empty()) continue;
      const size_t place = places[child];
      if (last) {
        followers[*last].push_back(place);
        ++waits_for[place];
      }
      last = place;
    }
  }
  std::priority_queue<size_t, std::vector<size_t>, std::greater<>> next;
  for (size_t place = 0; place < sorted.size(); ++place) {
    if (waits_for[place] == 0) next.push(place);
  }
  std::vector<SeqAlign*> ordered;
  while (!next.empty()) {
    const size_t place = next.top();
    next.pop();
    ordered.push_back(sorted[place]);
    for (const size_t follower : followers[place]) {
      if (--waits_for[follower] == 0) next.push(follower);
    }
  }
  if (ordered.size() == sorted.size()) index->saps = ordered;
}

// Children without residues of the master stay behind the one before them.
void sort_on_master(AMAlignIndex* index) {
  std::vector<std::pair<Span, SeqAlign*>> children;
  for (SeqAlign* child : index->saps) {
    const Span range = range_in_child(child, child_index(child)->master);
    const bool follows_another = range.empty() && !children.empty();
    children.emplace_back(follows_another ? children.back().first : range, child);
  }
  std::ranges::stable_sort(
      children, {}, [](const auto& child) { return std::pair(child.first.from, child.first.to); });
  std::ranges::transform(children, index->saps.begin(), &std::pair<Span, SeqAlign*>::second);
}

// One row for each sequence, and more for one that a child has several times, or that doesn't run
// on from child to child.
void AlnMgrGetRowsForPartial(AMAlignIndex* index) {
  index->rowsource.clear();
  for (int32_t child = 0; child < int32_t(index->saps.size()); ++child) {
    const SeqAlign* align = index->saps[child];
    for (int32_t row = 1; row <= child_rows(align); ++row) {
      const ChildRow piece{child, row};
      auto source = std::ranges::find_if(index->rowsource, [&](const RowSource& other) {
        return SeqIdMatch(other.sip.get(), child_id(align, row)) &&
               can_take(*index, other, piece, child);
      });
      if (source == index->rowsource.end()) {
        source = index->rowsource.insert(source, new_row_for(*index, piece));
      }
      take(*index, piece, child, &*source);
    }
  }
}

// The parent's master, which all children then have on the plus strand; false when there is none.
bool choose_master(SeqAlign* parent) {
  const OwnedSeqId master = AlnMgrFindMaster(parent);
  if (!master || !AlnMgrCheckRealMaster(parent, master.get())) {
    parent->master = SeqIdFree(parent->master);
    return false;
  }
  AlnMgrSetMaster(parent, master.get());
  return AlnMgrMakeMasterPlus(parent);
}

void arrange_in_order(SeqAlign* parent) {
  AMAlignIndex* index = parent_index(parent);
  const SeqAlign* first = index->saps.front();
  const uint8_t strand = strand_in_child(first, 1);
  const bool has_master = choose_master(parent);
  // Children that are turned round follow each other the other way round.
  if (strand_in_child(first, 1) != strand) std::ranges::reverse(index->saps);
  if (has_master) sort_on_master(index);
  AlnMgrMakeAlignCoords(index, index->saps);
  AlnMgrGetRowsForPartial(index);
  parent->type = has_master ? ALIGN_DISC : ALIGN_PARTIAL;
  index->arrangement = has_master ? Arrangement::kSegmented : Arrangement::kPartial;
  finish_arrangement(index);
  if (!has_master) return;
  const auto row = std::ranges::find_if(index->rowsource, [&](const RowSource& source) {
    return SeqIdMatch(source.sip.get(), parent->master);
  });
  index->master = int32_t(row - index->rowsource.begin()) + 1;
}

}  // namespace

bool AlnMgrMakeFakeMultipleEx(SeqAlign* parent, bool force) {
  AMAlignIndex* index = parent_index(parent);
  if (!index || index->arrangement == Arrangement::kNeat || !parent->segs) return false;
  if (AlnMgrCheckOrdered(parent)) {
    arrange_in_order(parent);
    return true;
  }
  index->saps = listed(parent);
  if (!AlnMgrCheckOverlapping(parent)) {
    sort_along_sequences(index);
    keep_orders_of_sequences(index);
    arrange_in_order(parent);
    return true;
  }
  if (!choose_master(parent)) return false;
  sort_on_master(index);
  parent->type = ALIGN_DISC;
  const size_t children = index->saps.size(), sequences = index->sequences.size();
  const bool merges = children < sequences || (force && children == sequences);
  const bool is_segmented = !merges && AlnMgrMakeSegmentedMasterSlave(parent);
  if (!is_segmented && !AlnMgrForceMasterSlave(parent)) return false;
  finish_arrangement(index);
  return true;
}

bool AlnMgrCheckOrdered(SeqAlign* parent) {
  AMAlignIndex* index = parent_index(parent);
  if (!index || !parent->segs || !children_of(parent)->next) return false;
  const SeqAlign* first = children_of(parent);
  for (const SeqAlign& child : each(first->next)) {
    if (!have_same_rows(first, &child)) return false;
  }
  index->saps = listed(parent);
  AlnMgrSortAlnSetByNthRowPos(parent, 1);
  for (size_t i = 1; i < index->saps.size(); ++i) {
    for (int32_t row = 1; row <= child_rows(first); ++row) {
      if (!follows(index->saps[i - 1], row, index->saps[i], row)) return false;
    }
  }
  return true;
}

bool AlnMgrCheckOverlapping(const SeqAlign* parent) {
  const AMAlignIndex* index = parent_index(parent);
  if (!index || !parent->segs || !children_of(parent)->next) return true;
  return std::ranges::any_of(index->sequences, [](const AMAlignDat& sequence) {
    uint8_t strand = STRAND_UNKNOWN;
    const SeqAlign* before = nullptr;
    for (const SeqAlign* child : sequence.saps) {
      const int32_t row = AlnMgrContainsID(child, sequence.sip.get());
      if (range_in_child(child, row).empty()) continue;
      const uint8_t own = strand_in_child(child, row);
      if (strand == STRAND_UNKNOWN) strand = own;
      if (own != STRAND_UNKNOWN && own != strand) return true;
      if (before && !follows(before, AlnMgrContainsID(before, sequence.sip.get()), child, row)) {
        return true;
      }
      before = child;
    }
    return false;
  });
}

OwnedSeqId AlnMgrFindMaster(SeqAlign* align) {
  if (child_index(align)) return OwnedSeqId(SeqIdDup(align->master));
  if (!parent_index(align)) return nullptr;
  for (const SeqAlign& child : each(children_of(align))) {
    if (child.master) return OwnedSeqId(SeqIdDup(child.master));
  }
  return am_find_master(align);
}

OwnedSeqId am_find_master(const SeqAlign* parent) {
  const auto children = size_t(std::ranges::distance(each(children_of(parent))));
  for (const AMAlignDat& sequence : parent_index(parent)->sequences) {
    if (sequence.saps.size() == children) return OwnedSeqId(SeqIdDup(sequence.sip.get()));
  }
  return nullptr;
}

bool AlnMgrCheckRealMaster(const SeqAlign* align, const SeqId* master) {
  if (!align || !master) return false;
  const auto is_once = [master](const SeqAlign& child) {
    return std::ranges::count_if(each(dense_of(&child)->ids),
                                 [&](const SeqId& id) { return SeqIdMatch(&id, master); }) <= 1;
  };
  return align->segtype == SEGS_DISC ? std::ranges::all_of(each(children_of(align)), is_once)
                                     : is_once(*align);
}

void AlnMgrSetMaster(SeqAlign* parent, const SeqId* master) {
  if (!parent || !master || parent->segtype != SEGS_DISC) return;
  const auto set = [master](SeqAlign* align) {
    SeqId* copy = SeqIdDup(master);
    SeqIdFree(std::exchange(align->master, copy));
  };
  set(parent);
  for (SeqAlign& child : each(children_of(parent))) {
    set(&child);
    const int32_t row = AlnMgrContainsID(&child, master);
    child_index(&child)->master = row ? row : kNone;
  }
}

bool AlnMgrMakeMasterPlus(SeqAlign* parent) {
  for (SeqAlign& child : each(children_of(parent))) {
    const int32_t master = child_index(&child)->master;
    if (master == kNone) return false;
    if (strand_in_child(&child, master) != STRAND_MINUS) continue;
    SegmentTable table(*dense_of(&child));
    table.reverse();
    table.store(dense_of(&child));
    reindex_child(&child);
  }
  return true;
}

void AlnMgrSortAlnSetByNthRowPos(SeqAlign* parent, int32_t row) {
  AMAlignIndex* index = parent_index(parent);
  if (!index) return;
  struct Start {
    int32_t position;
    SeqAlign* child;
  };
  std::vector<Start> starts;
  for (SeqAlign* child : index->saps) starts.push_back({range_in_child(child, row).from, child});
  heap_sort(starts, [](const Start& a, const Start& b) {
    return (a.position > b.position) - (a.position < b.position);
  });
  std::ranges::transform(starts, index->saps.begin(), &Start::child);
}

void AlnMgrMakeAlignCoords(AMAlignIndex* index, const std::vector<SeqAlign*>& children) {
  index->aligncoords.clear();
  index->lens.clear();
  int32_t column = 0;
  for (const SeqAlign* child : children) {
    index->aligncoords.push_back(column);
    index->lens.push_back(child_length(child));
    column += index->lens.back();
  }
}

Span unaligned_before(const AMAlignIndex& index, const RowSource& row, int32_t segment) {
  const Span b = range_of(index, row.slots[segment]);
  if (b.empty()) return {};
  const Span a = range_beside(index, row, segment, -1);
  if (a.empty()) return {};
  return row.strand == STRAND_MINUS ? Span{b.to + 1, a.from - 1} : Span{a.to + 1, b.from - 1};
}

void finish_arrangement(AMAlignIndex* index) {
  index_row_places(index);
  AlnMgrSetUnalignedLengths(index);
}

void AlnMgrSetUnalignedLengths(AMAlignIndex* index) {
  index->unaligned_lens.assign(index->lens.size(), 0);
  const bool in_order = index->arrangement != Arrangement::kMerged;
  for (int32_t segment = 1; in_order && segment < int32_t(index->lens.size()); ++segment) {
    for (const RowSource& row : index->rowsource) {
      int32_t& longest = index->unaligned_lens[segment - 1];
      longest = std::max(longest, unaligned_before(*index, row, segment).length());
    }
  }
}

}  // namespace quorl
