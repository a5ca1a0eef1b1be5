/*
 * Tells the two kinds of index apart, and frees, sorts, detaches and copies them. The kind is
 * known by the free function that the constructor stores, so child_index2 and parent_index2 can
 * cast without a further check. A parent index owns its merged alignment but not the children it
 * lists, which hang on the segs of the parent alignment. Lists that run parallel, saps and
 * aligned, must change together.
 */
#include "align/index/index_records.h"

#include <set>
#include <utility>

#include "align/alignment_edits.h"
#include "align/index/index_build.h"
#include "runtime/lists/heap_sort.h"

namespace quorl {

namespace {

enum : uint8_t { kChildIndex = 1, kParentIndex = 2 };

// The functions also tell these indexes from those of other kinds.
bool free_child_index(AlignIndex* index) {
  // Deleting through the real type runs the destructors of the vectors in it.
  delete static_cast<SAIndex2*>(index);
  return true;
}

bool free_parent_index(AlignIndex* index) {
  auto* parent = static_cast<AMAlignIndex2*>(index);
  // The children in saps are left alone here, because the parent alignment owns them.
  SeqAlignFree(parent->sharedaln);
  delete parent;
  return true;
}

}  // namespace

SAIndex2::SAIndex2() : AlignIndex{kChildIndex, free_child_index} {}
AMAlignIndex2::AMAlignIndex2() : AlignIndex{kParentIndex, free_parent_index} {}

SAIndex2* child_index2(const SeqAlign* align) {
  const bool is_it = align && align->saip && align->saip->freefunc == free_child_index;
  return is_it ? static_cast<SAIndex2*>(align->saip) : nullptr;
}

AMAlignIndex2* parent_index2(const SeqAlign* align) {
  const bool is_it = align && align->saip && align->saip->freefunc == free_parent_index;
  return is_it ? static_cast<AMAlignIndex2*>(align->saip) : nullptr;
}

void sort_children(AMAlignIndex2* index,
                   const std::function<int(const SeqAlign*, const SeqAlign*)>& compare) {
  // The marks travel with their children, so aligned must be as long as saps. The childnum of a
  // child isn't touched by the new order.
  std::vector<std::pair<SeqAlign*, bool>> children;
  for (size_t i = 0; i < index->saps.size(); ++i) {
    children.emplace_back(index->saps[i], index->aligned[i]);
  }
  heap_sort(children, [&](const auto& a, const auto& b) { return compare(a.first, b.first); });
  for (size_t i = 0; i < children.size(); ++i) {
    index->saps[i] = children[i].first;
    index->aligned[i] = children[i].second;
  }
}

IndexedSegments indexed_segments(const SeqAlign* align) {
  const AMAlignIndex2* parent = parent_index2(align);
  // For a lite parent this is null, which child_index2 turns into no index and so into an empty
  // answer.
  if (parent) align = parent->sharedaln;
  const SAIndex2* index = child_index2(align);
  if (!index) return {};
  return {static_cast<const DenseSeg*>(align->segs), index};
}

bool AMAlignIndexFreeEitherIndex(SeqAlign* align) {
  if (!align || !align->saip) return false;
  // The pointer is cleared before the index is freed, so the alignment doesn't keep a dangling
  // one.
  SeqAlignIndexFree(std::exchange(align->saip, nullptr));
  return true;
}

// The alignment must have a parent index. Listed children are neither freed nor returned:
// afterwards saps is the way to reach them, and the caller has to see to their ownership.
SeqAlign* detach_children(SeqAlign* parent) {
  const auto& listed = parent_index2(parent)->saps;
  const std::set<const SeqAlign*> known(listed.begin(), listed.end());
  ListBuilder<SeqAlignSetFree, SeqAlign> others;
  for (SeqAlign& child : each(static_cast<SeqAlign*>(std::exchange(parent->segs, nullptr)))) {
    child.next = nullptr;
    if (!known.contains(&child)) others.append(&child);
  }
  return others.release();
}

SeqAlign* AlnMgr2DupAlnAndIndexes(const SeqAlign* align) {
  Owned<SeqAlign, SeqAlignFree> copy(SeqAlignDup(align));
  if (!copy || !align->saip) return copy.release();
  if (const SAIndex2* index = child_index2(align)) {
    // This copies the parent pointer as well; for the children of a copied parent, the loop below
    // points it to the new parent.
    copy->saip = new SAIndex2(*index);
    return copy.release();
  }
  const AMAlignIndex2* index = parent_index2(align);
  // An index of another kind can't be copied, so the copy made so far is dropped and the caller
  // gets null.
  if (!index) return nullptr;
  // Only the listed children, in their order.
  ListBuilder<SeqAlignSetFree, SeqAlign> children;
  auto* copied = new AMAlignIndex2;
  copy->saip = copied;
  for (const SeqAlign* child : index->saps) {
    copied->saps.push_back(children.append(AlnMgr2DupAlnAndIndexes(child)));
    if (SAIndex2* own = child_index2(copied->saps.back())) own->parent = copy.get();
  }
  // SeqAlignDup has already copied the children, but without indexes. The indexed copies take
  // their place, and the first ones are freed.
  SeqAlignSetFree(static_cast<SeqAlign*>(std::exchange(copy->segs, children.release())));
  // The new saps has the order of the old one, so the marks still fit.
  copied->aligned = index->aligned;
  if (index->sharedaln) copied->sharedaln = AlnMgr2DupAlnAndIndexes(index->sharedaln);
  return copy.release();
}

}  // namespace quorl
