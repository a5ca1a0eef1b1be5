/*
 * Brings alignments into the form of one parent whose children are no sets, and turns diagonals
 * into dense segments. AlnMgr2UnpackSeqAlign does the first and leaves the kind of the children's
 * segments alone; the conversions are a separate step. Content is moved, not copied: pointers are
 * taken out of their old owner before that is freed.
 */
#include "align/index/flatten.h"

#include <algorithm>
#include <utility>

#include "align/alignment_access.h"
#include "align/index/segment_index.h"
#include "runtime/record.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

SeqAlign* members(const SeqAlign& set) { return static_cast<SeqAlign*>(set.segs); }

bool has_sets(const SeqAlign* aligns) {
  return std::ranges::any_of(each(aligns),
                             [](const SeqAlign& a) { return a.segtype == SEGS_DISC; });
}

// The content goes to a new child, and the alignments behind become its siblings. The parent keeps
// its address, so pointers to it stay good.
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

// Takes over what the diagonal owns, and frees it.
DenseSeg* dense_segment_of(DenseDiag* diagonal) {
  DenseSeg* dense = DenseSegNew();
  dense->dim = int16_t(rows_of(diagonal->dim));
  dense->numseg = 1;
  dense->ids = std::exchange(diagonal->id, nullptr);
  dense->starts = std::exchange(diagonal->starts, nullptr);
  dense->lens = new_array<int32_t>(1);
  dense->lens[0] = diagonal->len;
  dense->strands = std::exchange(diagonal->strands, nullptr);
  dense->scores = std::exchange(diagonal->scores, nullptr);
  fill_strands(dense);
  // Cut off so that freeing this diagonal can't reach those behind it.
  diagonal->next = nullptr;
  DenseDiagFree(diagonal);
  return dense;
}

}  // namespace

bool AlnMgr2UnpackSeqAlign(SeqAlign* align) {
  if (!align) return false;
  const SeqAlign* others = align->segtype == SEGS_DISC ? members(*align) : align->next;
  // The whole check runs before the first change, so that a refusal can't leave a half moved list.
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
    // Children A, a set of B and C, and D become A, B, C, D. The set gives up its list first, or
    // SeqAlignFree could take B and C along.
    children.append(static_cast<SeqAlign*>(std::exchange(child.segs, nullptr)));
    SeqAlignFree(&child);
  }
  align->segs = children.release();
  return true;
}

void AlnMgr2ConvertDendiagToDensegChain(SeqAlign* align) {
  if (!align || align->segtype != SEGS_DENDIAG || !align->segs) return;
  SeqAlign *const next = align->next, *last = nullptr;
  for (DenseDiag& diagonal : each(static_cast<DenseDiag*>(std::exchange(align->segs, nullptr)))) {
    DenseSeg* dense = dense_segment_of(&diagonal);
    // The given alignment takes the first diagonal itself, so pointers to it hold. Three diagonals
    // make it and two new alignments, followed by the former next one.
    if (!last) {
      last = align;
      align->segtype = SEGS_DENSEG;
      align->dim = dense->dim;
      align->segs = dense;
    } else {
      last->next = SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENSEG, dense, dense->dim);
      last = last->next;
    }
  }
  last->next = next;
}

SeqAlign* AlnMgr2ConvertAllToDenseSeg(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (align.segtype == SEGS_DENSEG && align.segs) {
      fill_strands(static_cast<DenseSeg*>(align.segs));
    }
    AlnMgr2ConvertDendiagToDensegChain(&align);
  }
  return aligns;
}

}  // namespace quorl
