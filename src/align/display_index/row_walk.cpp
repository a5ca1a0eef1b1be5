#include "align/display_index/row_walk.h"

#include "align/display_index/build.h"
#include "align/display_index/queries.h"

namespace quorl {

namespace {

// A piece of a child in the columns of the parent.
RowPiece moved(RowPiece piece, int32_t columns) {
  if (piece.kind != PieceKind::kResidues) {
    piece.from += columns;
    piece.to += columns;
  }
  return piece;
}

RowPiece piece_of_parent(const AMAlignIndex& index, int32_t row, int32_t column) {
  const int32_t segment = binary_search_on_uint4_list(index.aligncoords, column);
  const int32_t first = index.aligncoords[segment];
  const int32_t last = first + index.lens[segment] - 1;
  const RowSource& source = index.rowsource[row - 1];
  RowPiece nothing{.kind = PieceKind::kAbsent, .from = column, .to = last, .ends_segment = true};

  if (index.arrangement != Arrangement::kMerged) {
    const ChildRow& slot = source.slots[segment];
    if (slot.child == kNone) return nothing;
    return moved(AlnMgrMapSegmentCoords(index.saps[slot.child], slot.row, column - first), first);
  }

  nothing.kind = PieceKind::kGap;
  nothing.strand = source.strand;
  if (row == index.master) {
    const int32_t start = index.master_starts[segment];
    if (start == kNone) return nothing;
    return {.kind = PieceKind::kResidues,
            .from = start + (column - first),
            .to = start + (last - first),
            .strand = STRAND_PLUS,
            .ends_segment = true};
  }
  const ChildRow& slot = source.slots[0];
  const int32_t start = index.start(segment, slot.child);
  if (start < 0) return nothing;
  const int32_t shift = first - start;
  RowPiece piece =
      moved(AlnMgrMapSegmentCoords(index.saps[slot.child], slot.row, column - shift), shift);
  piece.shorten(last - column + 1);
  piece.ends_segment = piece.length() == last - column + 1;
  return piece;
}

// What a row has from a column on, at most to the end of the segment.
RowPiece piece_at(const SeqAlign* align, int32_t row, int32_t column) {
  const AMAlignIndex* parent = parent_index(align);
  return parent ? piece_of_parent(*parent, row, column)
                : AlnMgrMapSegmentCoords(align, row, column);
}

}  // namespace

bool AlnMgrGetNextAlnBit(SeqAlign* align, AlnMsg* message) {
  if (AlnMgrCheckAlignForParent(align) == Indexed::kNot) return false;
  const int32_t length = AlnMgrGetAlnLength(align, false);
  if (message->to_aln < 0) message->to_aln = length - 1;
  if (message->row_num == kNone && message->row_id) {
    message->row_num = AlnMgrGetNForSip(align, message->row_id);
  }
  if (message->from_aln < 0 || message->from_aln > message->to_aln || message->to_aln >= length ||
      message->row_num < 1 || message->row_num > AlnMgrGetNumRows(align)) {
    return false;
  }
  if (message->next_from == kNone) message->next_from = message->from_aln;
  if (message->next_from > message->to_aln) return false;
  message->piece = piece_at(align, message->row_num, message->next_from);
  message->piece.shorten(message->to_aln - message->next_from + 1);
  message->next_from += message->piece.length();
  return true;
}

bool AlnMgrGetNthAlignedSegInNthRow(SeqAlign* align, AlnMsg* message, int32_t segment) {
  if (message->next_from == kNone) {
    const Span columns = AlnMgrGetNthSegmentRange(align, segment);
    if (columns.empty()) return false;
    message->from_aln = columns.from;
    message->to_aln = columns.to;
  }
  if (AlnMgrGetNextAlnBit(align, message)) return true;
  message->next_from = kNone;
  return false;
}

bool AlnMgrGetNextLengthBit(SeqAlign* align, int32_t* length, int32_t* state) {
  const Indexed indexed = AlnMgrCheckAlignForParent(align);
  if (indexed == Indexed::kNot) return false;
  const AMAlignIndex* parent = parent_index(align);
  const bool in_blocks = parent && (parent->arrangement == Arrangement::kPartial ||
                                    parent->arrangement == Arrangement::kSegmented);
  if (parent && parent->arrangement == Arrangement::kNull) {
    if (*state != 0) return false;
    *state = 1;
    *length = parent->unaligned_lens.empty() ? 0 : -parent->unaligned_lens[0];
    return true;
  }
  if (!in_blocks) {
    const bool is_whole = !parent || parent->arrangement == Arrangement::kMerged;
    if (*state != 0 || !is_whole) return false;
    *state = 1;
    *length = AlnMgrGetAlnLength(align, false);
    return true;
  }
  // 0, -1, 1, -2, 2 ...: a block, and the stretch behind it.
  const int32_t segment = *state < 0 ? -*state : *state;
  if (segment >= int32_t(parent->lens.size())) return false;
  if (*state >= 0) {
    *length = parent->lens[segment];
    *state = -(segment + 1);
  } else {
    *length = -parent->unaligned_lens[segment - 1];
    *state = segment;
  }
  return true;
}

}  // namespace quorl
