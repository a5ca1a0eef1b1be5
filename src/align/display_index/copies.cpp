#include "align/display_index/copies.h"

#include <algorithm>
#include <map>
#include <utility>

#include "align/alignment_edits.h"
#include "align/display_index/shared_columns.h"
#include "align/scores.h"
#include "objects/ids/seqid.h"

namespace quorl {

namespace {

// The children's indexes stay with them; null when there is none.
SAIndex* AlnMgrCopyIndexesForChildSeqAlign(const SeqAlign* child, SeqAlign* parent) {
  const SAIndex* index = child_index(child);
  if (!index) return nullptr;
  auto* copy = new SAIndex(*index);
  copy->parent = parent;
  return copy;
}

using CopiedChildren = std::map<const SeqAlign*, SeqAlign*>;

AMAlignIndex* copy_index(const AMAlignIndex& index, const CopiedChildren& copies) {
  const auto copies_of = [&](const std::vector<SeqAlign*>& children) {
    std::vector<SeqAlign*> copied;
    for (const SeqAlign* child : children) copied.push_back(copies.at(child));
    return copied;
  };
  auto* made = new AMAlignIndex;
  made->arrangement = index.arrangement;
  made->saps = copies_of(index.saps);
  for (const AMAlignDat& sequence : index.sequences) {
    made->sequences.push_back({OwnedSeqId(SeqIdDup(sequence.sip.get())), copies_of(sequence.saps)});
  }
  for (const RowSource& row : index.rowsource) {
    made->rowsource.push_back(
        {OwnedSeqId(SeqIdDup(row.sip.get())), row.strand, row.slots, row.places, row.range});
  }
  made->master = index.master;
  made->aligncoords = index.aligncoords;
  made->lens = index.lens;
  made->unaligned_lens = index.unaligned_lens;
  made->starts = index.starts;
  made->master_starts = index.master_starts;
  return made;
}

}  // namespace

SeqAlign* AlnMgrCopyIndexedParentSeqAlign(const SeqAlign* parent) {
  const AMAlignIndex* index = parent_index(parent);
  if (!index) return nullptr;
  Owned<SeqAlign, SeqAlignFree> copy(SeqAlignNew());
  copy->type = parent->type;
  copy->segtype = parent->segtype;
  copy->dim = parent->dim;
  copy->score = ScoreListDup(parent->score);
  copy->master = SeqIdDup(parent->master);
  copy->segs = SeqAlignListDup(children_of(parent));
  if (parent->segs && !copy->segs) return nullptr;
  CopiedChildren copies;
  SeqAlign* copied = children_of(copy.get());
  for (const SeqAlign& child : each(children_of(parent))) {
    copied->master = SeqIdDup(child.master);
    copied->saip = AlnMgrCopyIndexesForChildSeqAlign(&child, copy.get());
    copies[&child] = copied;
    copied = copied->next;
  }
  copy->saip = copy_index(*index, copies);
  return copy.release();
}

bool AlnMgrCopyIndexedParentIntoSap(const SeqAlign* parent, SeqAlign* target) {
  if (!target || target == parent) return false;
  const Owned<SeqAlign, SeqAlignSetFree> copy(AlnMgrCopyIndexedParentSeqAlign(parent));
  if (!copy) return false;
  // What the target had is freed with the copy.
  std::swap(target->type, copy->type);
  std::swap(target->segtype, copy->segtype);
  std::swap(target->dim, copy->dim);
  std::swap(target->score, copy->score);
  std::swap(target->master, copy->master);
  std::swap(target->segs, copy->segs);
  std::swap(target->saip, copy->saip);
  std::swap(target->next, copy->next);
  for (SeqAlign& child : each(children_of(target))) {
    if (SAIndex* index = child_index(&child)) index->parent = target;
  }
  return true;
}

SeqAlign* AlnMgrCopyAndIndexSingleAlignment(const SeqAlign* align) {
  SeqAlign* copy = align ? SeqAlignDup(align) : nullptr;
  if (!copy) return nullptr;
  copy->type = ALIGN_DISC;
  copy->saip = AlnMgrCopyIndexesForChildSeqAlign(align, nullptr);
  leave_shared_columns(copy);
  return copy;
}

}  // namespace quorl
