#include "align/index/flatten.h"

#include <algorithm>
#include <utility>

#include "align/index/segment_index.h"
#include "runtime/record.h"

namespace quorl {

namespace {

SeqAlign* members(const SeqAlign& set) { return static_cast<SeqAlign*>(set.segs); }

bool has_sets(const SeqAlign* aligns) {
  return std::ranges::any_of(each(aligns),
                             [](const SeqAlign& a) { return a.segtype == SEGS_DISC; });
}

void make_parent(SeqAlign* align) {
  SeqAlign* child = SeqAlignNew();
  child->type = ALIGN_GLOBAL;
  child->segtype = std::exchange(align->segtype, SEGS_DISC);
  child->dim = std::exchange(align->dim, int16_t{0});
  child->segs = std::exchange(align->segs, child);
  child->master = std::exchange(align->master, nullptr);
  child->bounds = std::exchange(align->bounds, nullptr);
  child->score = std::exchange(align->score, nullptr);
  child->next = std::exchange(align->next, nullptr);
  align->type = ALIGN_NOT_SET;
}

}  // namespace

bool flatten(SeqAlign* align) {
  if (!align) return false;
  const SeqAlign* others = align->segtype == SEGS_DISC ? members(*align) : align->next;
  for (const SeqAlign& other : each(others)) {
    if (other.segtype == SEGS_DISC && has_sets(members(other))) return false;
  }
  if (align->segtype != SEGS_DISC) make_parent(align);
  ListBuilder<SeqAlignSetFree, SeqAlign> children;
  for (SeqAlign& child : each(members(*align))) {
    child.next = nullptr;
    if (child.segtype != SEGS_DISC) {
      children.append(&child);
      continue;
    }
    children.append(static_cast<SeqAlign*>(std::exchange(child.segs, nullptr)));
    SeqAlignFree(&child);
  }
  align->segs = children.release();
  return true;
}

SeqAlign* make_dense(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (align.segtype == SEGS_DENSEG && align.segs) {
      fill_strands(static_cast<DenseSeg*>(align.segs));
    } else if (align.segtype == SEGS_DENDIAG && align.segs) {
      // The alignment keeps the first diagonal.
      SeqAlign* first = dense_alignments_of(static_cast<DenseDiag*>(align.segs));
      align.segtype = SEGS_DENSEG;
      align.dim = first->dim;
      align.segs = std::exchange(first->segs, nullptr);
      SeqAlign* others = std::exchange(first->next, nullptr);
      SeqAlignFree(first);
      SeqAlign** end = &others;
      while (*end) end = &(*end)->next;
      *end = align.next;
      align.next = others;
    }
  }
  return aligns;
}

}  // namespace quorl
