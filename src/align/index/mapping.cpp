/*
 * Sets the anchor row of an index and converts between positions on a row and columns. Anchoring
 * renumbers the columns by the anchor's residues and moves what other rows have elsewhere to their
 * insertions, so columns found before it no longer hold. The mapping functions go through the
 * anchor's sect to get from a column to a dense segment and back.
 */
#include "align/index/mapping.h"

#include <algorithm>
#include <iterator>

#include "align/index/index_build.h"
#include "align/index/index_queries.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// A new index knows no anchor; what it has besides the segments stays.
SAIndex2* rebuilt(SeqAlign* align) {
  // Taken by value, because indexing again replaces the index; pointers to the old one must not be
  // used afterwards.
  const SAIndex2 before = *child_index2(align);
  AlnMgr2IndexSingleDenseSegSA(align);
  SAIndex2* index = child_index2(align);
  index->parent = before.parent;
  index->childnum = before.childnum;
  index->pairnum = before.pairnum;
  index->score = before.score;
  index->anchorrow = before.anchorrow;
  return index;
}

void AlnMgr2AnchorChild(SeqAlign* align, int32_t row) {
  SAIndex2* index = child_index2(align);
  // Checked before anything changes, so a row number that is too high leaves the present anchor in
  // place.
  if (row > int32_t(index->rowdata.size())) return;
  // An earlier anchor has taken segments out of the rows, so the full lists must be built again
  // before another one is set.
  if (index->anchor > 0) index = rebuilt(align);
  // A row below 1 thus only removes the anchor. A row without segments can't be one, and the index
  // stays unanchored.
  if (row < 1 || index->rowdata[row - 1].sect.empty()) return;

  const SARowDat2& anchor = index->rowdata[row - 1];
  const auto* dense = static_cast<const DenseSeg*>(align->segs);
  index->anchor = row;
  index->aligncoords.clear();
  int32_t column = 0;
  // If the anchor has dense segments 0 and 2 with lengths 10 and 7, the first columns are {0, 10}
  // and there are 17 columns, whatever the length of segment 1.
  for (const int32_t segment : anchor.sect) {
    index->aligncoords.push_back(column);
    column += dense->lens[segment];
  }
  for (SARowDat2& data : index->rowdata) {
    // Its own sect is what the others are compared with, and it must stay whole during the loop.
    if (&data == &anchor) continue;
    const auto is_shown = [&](int32_t segment) {
      return binary_search_on_uint2_list(anchor.sect, segment) >= 0;
    };
    // Hidden segments are copied to the insertions first, since the next step drops them from
    // sect.
    std::ranges::copy_if(data.sect, std::back_inserter(data.insect),
                         [&](int32_t segment) { return !is_shown(segment); });
    std::erase_if(data.sect, [&](int32_t segment) { return !is_shown(segment); });
    std::erase_if(data.unsect, [&](int32_t segment) { return !is_shown(segment); });
  }
}

}  // namespace

void AlnMgr2AnchorSeqAlign(SeqAlign* align, int32_t row) {
  // A lite parent gives null here, and nothing is anchored.
  if (const AMAlignIndex2* parent = parent_index2(align)) align = parent->sharedaln;
  if (child_index2(align)) AlnMgr2AnchorChild(align, row);
}

int32_t AlnMgr2FindAnchor(const SeqAlign* align) {
  const IndexedSegments segments = indexed_segments(align);
  return segments && segments.index->anchor > 0 ? segments.index->anchor : kNone;
}

int32_t AlnMgr2MapBioseqToSeqAlign(const SeqAlign* align, int32_t position, int32_t row) {
  const IndexedSegments segments = indexed_segments(align);
  // A row that doesn't exist has an empty range, so this test also guards the use of rowdata
  // below.
  if (!segments || !AlnMgr2GetNthSeqRangeInSA(align, row).holds(position)) return kNone;
  const SAIndex2& index = *segments.index;
  const DenseTable table{*segments.dense};
  const bool minus = AlnMgr2GetNthStrand(align, row) == STRAND_MINUS;
  // The first segment that doesn't lie wholly before the position, as the row runs.
  const auto& sect = index.rowdata[row - 1].sect;
  // The search by halves works because positions rise along sect on the plus strand and fall on
  // the minus strand.
  const auto found = std::ranges::partition_point(sect, [&](int32_t segment) {
    const AlignPiece piece = table.piece(segment, row - 1);
    return minus ? piece.start > position : piece.stop < position;
  });
  if (found == sect.end()) return kNotInRow;
  const AlignPiece piece = table.piece(*found, row - 1);
  // The position is within the row's range but between two listed segments, so it is unaligned or
  // in an insertion and has no column.
  if (position < piece.start || position > piece.stop) return kNotInRow;
  const int32_t segment =
      index.anchor > 0 ? binary_search_on_uint2_list(index.rowdata[index.anchor - 1].sect, *found)
                       : *found;
  // For a segment with first column 10 and positions 20 to 29, position 27 is in column 17, or in
  // column 12 on the minus strand.
  return index.aligncoords[segment] + (minus ? piece.stop - position : position - piece.start);
}

int32_t AlnMgr2MapSeqAlignToBioseq(const SeqAlign* align, int32_t column, int32_t row) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments || column < 0 || column >= AlnMgr2GetAlnLength(align) || row < 1 ||
      row > AlnMgr2GetNumRows(align)) {
    return kNone;
  }
  const SAIndex2& index = *segments.index;
  const int32_t place = binary_search_on_uint4_list(index.aligncoords, column);
  const int32_t segment = index.anchor > 0 ? index.rowdata[index.anchor - 1].sect[place] : place;
  const DenseTable table{*segments.dense};
  // The column exists, but the row has a gap in it.
  if (!table.has_letters(segment, row - 1)) return kNotInRow;
  const AlignPiece piece = table.piece(segment, row - 1);
  const int32_t offset = column - index.aligncoords[place];
  // The reverse of the sum above: column 12 is 2 into the segment and gives 22, or 27 on the minus
  // strand.
  return piece.strand == STRAND_MINUS ? piece.stop - offset : piece.start + offset;
}

int32_t AlnMgr2MapRowToRow(const SeqAlign* align, int32_t position, int32_t from_row,
                           int32_t to_row) {
  const int32_t column = AlnMgr2MapBioseqToSeqAlign(align, position, from_row);
  // A position without a column gives kNone, whatever the reason. A gap in the second row still
  // gives kNotInRow.
  return column < 0 ? kNone : AlnMgr2MapSeqAlignToBioseq(align, column, to_row);
}

}  // namespace quorl
