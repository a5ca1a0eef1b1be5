#include "align/display_index/child_rows.h"

#include <algorithm>

#include "objects/ids/seqid.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

const RowSegments& segments_of(const SeqAlign* child, int32_t row) {
  return child_index(child)->segments.rows[row - 1];
}

}  // namespace

void RowPiece::shorten(int32_t columns) {
  if (columns >= length()) return;
  if (kind == PieceKind::kResidues && strand == STRAND_MINUS) {
    from = to - columns + 1;
  } else {
    to = from + columns - 1;
  }
  ends_segment = false;
}

int32_t child_length(const SeqAlign* child) {
  const DenseSeg& dense = *dense_of(child);
  const auto& columns = child_index(child)->segments.aligncoords;
  return columns.empty() ? 0 : columns.back() + dense.lens[dense.numseg - 1];
}

int32_t child_rows(const SeqAlign* child) { return rows_of(dense_of(child)->dim); }

const SeqId* child_id(const SeqAlign* child, int32_t row) {
  const SeqId* id = dense_of(child)->ids;
  while (id && --row > 0) id = id->next;
  return id;
}

int32_t AlnMgrContainsID(const SeqAlign* child, const SeqId* id) {
  return SeqIdOrderInList(id, dense_of(child)->ids);
}

uint8_t strand_in_child(const SeqAlign* child, int32_t row) {
  const auto& segments = segments_of(child, row).sect;
  return DenseTable{*dense_of(child)}.strand(segments.empty() ? 0 : segments[0], row - 1);
}

Span range_in_child(const SeqAlign* child, int32_t row) {
  const auto& segments = segments_of(child, row).sect;
  if (segments.empty()) return {};
  const DenseTable table{*dense_of(child)};
  const AlignPiece a = table.piece(segments.front(), row - 1);
  const AlignPiece b = table.piece(segments.back(), row - 1);
  return {std::min(a.start, b.start), std::max(a.stop, b.stop)};
}

Span range_of(const AMAlignIndex& index, const ChildRow& slot) {
  return slot.child == kNone ? Span{} : range_in_child(index.saps[slot.child], slot.row);
}

Span range_beside(const AMAlignIndex& index, const RowSource& row, int32_t segment, int step) {
  const Span filled = row.filled.common({0, int32_t(row.slots.size()) - 1});
  int32_t at = step < 0 ? std::min(segment - 1, filled.to) : std::max(segment + 1, filled.from);
  for (; filled.holds(at); at += step) {
    const Span range = range_of(index, row.slots[at]);
    if (!range.empty()) return range;
  }
  return {};
}

RowPiece AlnMgrMapSegmentCoords(const SeqAlign* child, int32_t row, int32_t column) {
  const auto& columns = child_index(child)->segments.aligncoords;
  const int32_t segment = binary_search_on_uint4_list(columns, column);
  const int32_t offset = column - columns[segment];
  const DenseTable table{*dense_of(child)};
  const int32_t length = table.length(segment) - offset;
  RowPiece piece{.strand = strand_in_child(child, row),
                 .ends_segment = segment + 1 == int32_t(columns.size())};
  if (!table.has_letters(segment, row - 1)) {
    piece.from = column;
    piece.to = column + length - 1;
    return piece;
  }
  piece.kind = PieceKind::kResidues;
  const AlignPiece whole = table.piece(segment, row - 1);
  piece.strand = whole.strand == STRAND_MINUS ? STRAND_MINUS : STRAND_PLUS;
  piece.from = whole.strand == STRAND_MINUS ? whole.start : whole.start + offset;
  piece.to = piece.from + length - 1;
  return piece;
}

int32_t column_in_child(const SeqAlign* child, int32_t row, int32_t position) {
  const auto& segments = segments_of(child, row).sect;
  const DenseTable table{*dense_of(child)};
  const bool minus = strand_in_child(child, row) == STRAND_MINUS;
  // The first segment that doesn't lie wholly before the position.
  const auto found = std::ranges::partition_point(segments, [&](int32_t segment) {
    const AlignPiece piece = table.piece(segment, row - 1);
    return minus ? piece.start > position : piece.stop < position;
  });
  if (found == segments.end()) return kNone;
  const AlignPiece piece = table.piece(*found, row - 1);
  if (position < piece.start || position > piece.stop) return kNone;
  return child_index(child)->segments.aligncoords[*found] +
         (minus ? piece.stop - position : position - piece.start);
}

}  // namespace quorl
