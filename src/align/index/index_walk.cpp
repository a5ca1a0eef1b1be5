/*
 * Walks one row of an indexed alignment and reports runs of residues, gaps, and what lies hidden
 * between them. AlnMgr2GetNextAlnBit keeps its place in the message itself: real_from moves on by
 * the columns of each piece. RowReader does the work on segments of the index and goes down to
 * dense segments to find insertions and unaligned stretches, which have no columns.
 */
#include "align/index/index_walk.h"

#include <algorithm>

#include "align/index/index_queries.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// Holds references into the index, so it must not outlive the index or a rebuild of it. The
// constructor takes a row from 1 that the caller has checked.
class RowReader {
 public:
  RowReader(const IndexedSegments& segments, int32_t row)
      : table_{*segments.dense},
        index_(*segments.index),
        data_(index_.rowdata[row - 1]),
        row_(row - 1),
        is_anchor_(index_.anchor == row) {}

  int32_t segments() const { return int32_t(index_.aligncoords.size()); }
  int32_t dense_segment(int32_t segment) const {
    // The number behind the last segment maps to the end of the dense table, so that between also
    // sees insertions behind the last column.
    if (segment >= segments()) return table_.dense.numseg;
    return index_.anchor > 0 ? index_.rowdata[index_.anchor - 1].sect[segment] : segment;
  }
  bool has_residues(int32_t segment) const {
    return table_.has_letters(dense_segment(segment), row_);
  }

  // The segment with which the piece that begins in this one ends.
  int32_t end_of_piece(int32_t segment, int32_t last) const {
    // A piece is all residues or all gap, and grows while the next segment is of the same kind.
    const bool residues = has_residues(segment);
    while (segment < last && has_residues(segment + 1) == residues) {
      const int32_t dense = dense_segment(segment);
      // The row goes on elsewhere on its sequence behind this segment, so positions would not be
      // continuous across it.
      if (residues && binary_search_on_uint2_list(data_.unaln, dense) >= 0) break;
      // Dense segments hidden by the anchor lie in between, where this row may have insertions.
      // The anchor row has only gaps there and can run on. With anchor segments {0, 2}, another
      // row's piece stops behind dense segment 0.
      if (!is_anchor_ && dense_segment(segment + 1) != dense + 1) break;
      ++segment;
    }
    return segment;
  }

  AlignPiece piece(int32_t segment) const { return table_.piece(dense_segment(segment), row_); }
  int32_t length(int32_t segment) const { return table_.length(dense_segment(segment)); }

  // What lies between two of the index's segments; -1 and segments() stand for the ends.
  std::vector<InterruptPart> between(int32_t before, int32_t behind) const {
    // Say a row has 0 to 9 in the first segment, 12 to 14 in a hidden one and 15 to 20 in the next
    // shown one. The parts are then 10 to 11, unaligned, and 12 to 14, an insertion. Segments of
    // the index between the two given ones must be gaps in this row, or they would count as
    // insertions.
    std::vector<InterruptPart> parts;
    const int32_t end = dense_segment(behind);
    // If the row has a gap in the segment before, the gap in positions is measured from the last
    // residues further back.
    int32_t last = before < 0 ? -1 : dense_segment(before);  // with residues
    while (last >= 0 && !table_.has_letters(last, row_)) --last;
    for (int32_t at = before < 0 ? 0 : dense_segment(before) + 1; at <= end; ++at) {
      // The end can be one past the table, where there is nothing to read.
      if (at >= table_.dense.numseg || !table_.has_letters(at, row_)) continue;
      const AlignPiece piece = table_.piece(at, row_);
      if (last >= 0) {
        const AlignPiece previous = table_.piece(last, row_);
        const Span gap = piece.strand == STRAND_MINUS ? Span{piece.stop + 1, previous.start - 1}
                                                      : Span{previous.stop + 1, piece.start - 1};
        if (!gap.empty()) parts.push_back({gap, false});
      }
      // The segment at the end is shown in a column itself, so only the unaligned residues before
      // it count.
      if (at < end) parts.push_back({{piece.start, piece.stop}, true});
      last = at;
    }
    return parts;
  }

 private:
  // data_ is set from index_, so index_ has to be declared first.
  const DenseTable table_;
  const SAIndex2& index_;
  const SARowDat2& data_;
  const int row_;
  const bool is_anchor_;
};

AlnInterrupt lengths_of(const std::vector<InterruptPart>& parts) {
  AlnInterrupt interrupt;
  for (const InterruptPart& part : parts) {
    int32_t& length = part.is_insertion ? interrupt.insertlen : interrupt.unalignedlen;
    // Added in 64 bits, so that a long sum is clamped and doesn't overflow.
    length = clamped_position(int64_t{length} + part.range.length());
  }
  return interrupt;
}

// The nearest segment of the index in which the row has residues; segments() and -1 for none.
int32_t next_with_residues(const RowReader& reader, int32_t segment) {
  // Steps before it looks, so the given segment itself is never the answer. The bound is tested
  // first, as has_residues needs a segment of the table.
  do ++segment;
  while (segment < reader.segments() && !reader.has_residues(segment));
  return segment;
}
int32_t last_with_residues(const RowReader& reader, int32_t segment) {
  do --segment;
  while (segment >= 0 && !reader.has_residues(segment));
  return segment;
}

}  // namespace

bool AlnMgr2GetNextAlnBit(const SeqAlign* align, AlnMsg2* message) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments || message->row_num < 1 || message->row_num > AlnMgr2GetNumRows(align)) {
    return false;
  }
  const int32_t length = AlnMgr2GetAlnLength(align);
  // An alignment without columns leaves -1 here and is turned down by the next test.
  if (message->to_aln < 0) message->to_aln = length - 1;
  if (message->from_aln < 0 || message->from_aln > message->to_aln || message->to_aln >= length) {
    return false;
  }
  // To read another row or range with the same message, real_from must be set back to kNone.
  if (message->real_from == kNone) message->real_from = message->from_aln;
  if (message->real_from > message->to_aln) return false;

  const RowReader reader(segments, message->row_num);
  const auto& columns = segments.index->aligncoords;
  const int32_t first = binary_search_on_uint4_list(columns, message->real_from);
  const int32_t offset = message->real_from - columns[first];
  const int32_t last =
      reader.end_of_piece(first, binary_search_on_uint4_list(columns, message->to_aln));
  // With first columns {0, 10}, lengths 10 and 5 and columns 3 to 12 wanted, a piece over both
  // segments has offset 3 and overshoot 2, so count is 15 - 3 - 2 = 10.
  const int32_t overshoot = std::max(columns[last] + reader.length(last) - 1 - message->to_aln, 0);
  const int32_t count = columns[last] + reader.length(last) - columns[first] - offset - overshoot;

  message->strand = AlnMgr2GetNthStrand(align, message->row_num);
  message->is_gap = !reader.has_residues(first);
  message->left_interrupt = message->right_interrupt = {};
  if (message->is_gap) {
    message->from_row = message->real_from;
  } else {
    // On the minus strand the last column has the lowest position, so what is cut off at the end
    // shifts the start. If the two segments of that example hold 20 to 29 and 15 to 19, the piece
    // is 17 to 26.
    message->from_row = message->strand == STRAND_MINUS ? reader.piece(last).start + overshoot
                                                        : reader.piece(first).start + offset;
    // A piece that starts or ends inside a segment has nothing hidden on that side. A stretch
    // between two pieces of residues is told twice, to the right of one and to the left of the
    // other; pieces of gap report none.
    if (offset == 0) {
      message->left_interrupt =
          lengths_of(reader.between(last_with_residues(reader, first), first));
    }
    if (overshoot == 0) {
      message->right_interrupt = lengths_of(reader.between(last, next_with_residues(reader, last)));
    }
  }
  message->to_row = message->from_row + count - 1;
  message->real_from += count;
  return true;
}

std::vector<InterruptPart> AlnMgr2GetInterruptInfo(const SeqAlign* align, int32_t row,
                                                   int32_t column) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments || row < 1 || row > AlnMgr2GetNumRows(align) || column < 0 ||
      column >= AlnMgr2GetAlnLength(align)) {
    return {};
  }
  const RowReader reader(segments, row);
  const int32_t segment = binary_search_on_uint4_list(segments.index->aligncoords, column);
  // Where the column lies within its segment makes no difference; the parts are those behind the
  // whole segment.
  return reader.between(segment, next_with_residues(reader, segment));
}

}  // namespace quorl
