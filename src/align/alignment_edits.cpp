#include "align/alignment_edits.h"

#include <span>
#include <utility>

#include "align/alignment_access.h"
#include "align/segment_table.h"
#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/free_where.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

void flip(std::span<uint8_t> strands) {
  for (uint8_t& strand : strands) strand = strand == STRAND_MINUS ? STRAND_PLUS : STRAND_MINUS;
}

void reverse_segments(SeqAlign* align) {
  SegmentTable table(*static_cast<DenseSeg*>(align->segs));
  table.reverse();
  table.store(align);
}

DenseDiag* reversed(DenseDiag* diagonals) {
  DenseDiag* list = nullptr;
  while (diagonals) {
    DenseDiag* next = std::exchange(diagonals->next, list);
    list = std::exchange(diagonals, next);
  }
  return list;
}

DenseSeg* pairwise_segments(SeqAlign& align) {
  DenseSeg* segments = editable_segments(&align);
  return segments && rows_of(segments->dim) == 2 ? segments : nullptr;
}

// Every row of the sequence; false when only one row would be left.
bool remove_rows(SeqAlign* align, const SeqId* id) {
  auto* segments = static_cast<DenseSeg*>(align->segs);
  SegmentTable table(*segments);
  int row = 0;
  for (SeqId** link = &segments->ids; *link && row < table.rows();) {
    if (!SeqIdForSameBioseq(*link, id)) {
      link = &(*link)->next;
      ++row;
      continue;
    }
    if (table.rows() <= 2) return false;
    SeqId* removed = std::exchange(*link, (*link)->next);
    removed->next = nullptr;
    SeqIdFree(removed);
    table.remove_row(row);
  }
  table.store(align);
  align->dim = segments->dim;
  return true;
}

}  // namespace

SeqAlign* SeqAlignListReverseStrand(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (editable_segments(&align)) {
      reverse_segments(&align);
    } else if (align.segtype == SEGS_DENDIAG) {
      auto* diagonals = static_cast<DenseDiag*>(align.segs);
      for (DenseDiag& diagonal : each(diagonals)) {
        if (diagonal.strands) flip({diagonal.strands, size_t(rows_of(diagonal.dim))});
      }
      if (align.type == ALIGN_GLOBAL || align.type == ALIGN_PARTIAL) {
        align.segs = reversed(diagonals);
      }
    }
  }
  return aligns;
}

void SeqAlignReverse(SeqAlign* align, int row) {
  const DenseSeg* segments = align ? pairwise_segments(*align) : nullptr;
  if (segments && SegmentTable(*segments).is_minus(row)) reverse_segments(align);
}

void SeqAlignSwapOrder(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    DenseSeg* segments = pairwise_segments(align);
    if (!segments || !segments->ids || !segments->ids->next) continue;
    SeqAlignReverse(&align, 1);
    SeqId* first = std::exchange(segments->ids, segments->ids->next);
    first->next = std::exchange(segments->ids->next, first);
    SegmentTable table(*segments);
    table.swap_rows(0, 1);
    table.store(&align);
  }
}

SeqAlign* SeqAlignDup(const SeqAlign* align) {
  return AsnIoMemCopy(align, SeqAlignAsnRead, SeqAlignAsnWrite);
}

SeqAlign* SeqAlignListDup(const SeqAlign* aligns) {
  ListBuilder<SeqAlignSetFree, SeqAlign> copies;
  for (const SeqAlign& align : each(aligns)) {
    if (!copies.append(SeqAlignDup(&align))) return nullptr;
  }
  return copies.release();
}

SeqAlign* SeqAlignBioseqDeleteById(SeqAlign* aligns, const SeqId* id) {
  const auto is_lost = [id](SeqAlign& align) {
    if (align.segtype == SEGS_DISC && align.segs) {  // its members may have other sequences
      align.saip = SeqAlignIndexFree(align.saip);
      align.segs = SeqAlignBioseqDeleteById(static_cast<SeqAlign*>(align.segs), id);
      return !align.segs;
    }
    if (SeqIdOrderInBioseqIdList(id, SeqIdPtrFromSeqAlign(&align)) <= 0) return false;
    return align.segtype == SEGS_DENDIAG || row_count(&align) == 2 ||
           (align.segtype == SEGS_DENSEG && !remove_rows(&align, id));
  };
  free_where(&aligns, is_lost, SeqAlignFree);
  return aligns;
}

SeqEntry* SeqAlignBioseqDeleteByIdFromSeqEntry(SeqEntry* entry, const SeqId* id) {
  const auto remove = [id](auto& record) {
    for (SeqAnnot& annotation : each(record.annot)) {
      if (annotation.type != ANNOT_ALIGN) continue;
      annotation.data = SeqAlignBioseqDeleteById(static_cast<SeqAlign*>(annotation.data), id);
      break;
    }
  };
  walk_entry(entry, remove, remove);
  return entry;
}

}  // namespace quorl
