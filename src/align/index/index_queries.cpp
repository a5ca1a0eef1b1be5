/*
 * Answers read-only questions by reducing the alignment to a dense segment table and its index
 * with indexed_segments, so a merged parent is read through its merged alignment. Questions about
 * one row mostly go through IndexedRow, which also checks the row number. Two numberings of
 * segments meet here: those of the index, which own columns, and those of the dense table, which
 * sect, insect and unaln hold. dense_segment and index_segment convert between them, and the two
 * differ only when there is an anchor.
 */
#include "align/index/index_queries.h"

#include <algorithm>

#include "objects/ids/seqid.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// An alignment that has the row.
struct IndexedRow : IndexedSegments {
  // The base stays empty unless the row exists, so one test of the object covers both a missing
  // index and a row number out of range. Callers count from 1 and the member from 0: of three
  // rows, 3 becomes 2, and 4 leaves the object false.
  IndexedRow(const SeqAlign* align, int32_t row) : row(row - 1) {
    const IndexedSegments segments = indexed_segments(align);
    if (segments && row >= 1 && row <= int32_t(segments.index->rowdata.size())) {
      static_cast<IndexedSegments&>(*this) = segments;
    }
  }
  // This and the two methods below use the pointers unchecked, so the object must be tested first.
  const SARowDat2& data() const { return index->rowdata[row]; }
  AlignPiece piece(int32_t segment) const { return DenseTable{*dense}.piece(segment, row); }
  uint8_t strand() const {
    // With an anchor, a row may have insertions and nothing else.
    const auto& segments = data().sect.empty() ? data().insect : data().sect;
    // A row with no segment in either list takes the strand noted at dense segment 0.
    return DenseTable{*dense}.strand(segments.empty() ? 0 : segments[0], row);
  }
  int row;
};

// The dense segment of a segment of the index.
int32_t dense_segment(const SAIndex2& index, int32_t segment) {
  // If the anchor's sect is {0, 2, 5}, segment 1 of the index is dense segment 2.
  return index.anchor > 0 ? index.rowdata[index.anchor - 1].sect[segment] : segment;
}
// The way back: with sect {0, 2, 5}, dense segment 5 gives 2. A result below 0 means that the
// anchor has a gap there.
int32_t index_segment(const SAIndex2& index, int32_t segment) {
  if (index.anchor <= 0) return segment;
  return binary_search_on_uint2_list(index.rowdata[index.anchor - 1].sect, segment);
}

// Takes segments of the index, both included. The end needs the length of the last one: with first
// columns {0, 10} and lengths 10 and 5, segments 0 to 1 give columns 0 to 14.
Span columns_of(const IndexedSegments& segments, int32_t first, int32_t last) {
  const auto& columns = segments.index->aligncoords;
  return {columns[first],
          columns[last] + segments.dense->lens[dense_segment(*segments.index, last)] - 1};
}

// What the row has between two of its segments.
Span between(const IndexedRow& row, int32_t before, int32_t behind) {
  // On the minus strand positions fall as the alignment runs, so the later piece lies lower.
  // Pieces 0 to 9 and then 15 to 20 give 10 to 14, and so do 15 to 20 and then 0 to 9 on the minus
  // strand. Pieces that touch give an end one below the start.
  const AlignPiece a = row.piece(before), b = row.piece(behind);
  return row.strand() == STRAND_MINUS ? Span{b.stop + 1, a.start - 1}
                                      : Span{a.stop + 1, b.start - 1};
}

}  // namespace

int32_t AlnMgr2GetNumRows(const SeqAlign* align) {
  const IndexedSegments segments = indexed_segments(align);
  if (segments) return int32_t(segments.index->rowdata.size());
  return parent_index2(align) ? 0 : -1;
}

int32_t AlnMgr2GetNumSegs(const SeqAlign* align) {
  const IndexedSegments segments = indexed_segments(align);
  return segments ? segments.dense->numseg : -1;
}

int32_t AlnMgr2GetAlnLength(const SeqAlign* align) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments) return -1;
  const int32_t count = int32_t(segments.index->aligncoords.size());
  // Without segments there is no last one to measure, so the length is 0.
  return count == 0 ? 0 : columns_of(segments, 0, count - 1).length();
}

int32_t length_with_unaligned(const SeqAlign* align) {
  // Summed in 64 bits, since the stretches together can pass the range of int32_t before the
  // result is clamped.
  int64_t length = AlnMgr2GetAlnLength(align);
  if (const IndexedSegments segments = indexed_segments(align)) {
    for (const int32_t segment : segments.index->unaln) {
      length += AlnMgr2GetMaxUnalignedLength(align, segment);
    }
  }
  return clamped_position(length);
}

Owned<SeqId, SeqIdFree> AlnMgr2GetNthSeqIdPtr(const SeqAlign* align, int32_t row) {
  const IndexedRow indexed(align, row);
  // The ids stand in the order of the rows, so row 3 is two steps down the list. The caller gets a
  // copy of its own.
  const SeqId* id = indexed ? indexed.dense->ids : nullptr;
  while (id && --row > 0) id = id->next;
  return Owned<SeqId, SeqIdFree>(SeqIdDup(id));
}

int32_t AlnMgr2GetFirstNForSip(const SeqAlign* align, const SeqId* id) {
  const IndexedSegments segments = indexed_segments(align);
  // The place in the list counts from 1 and so is the row number itself; 0 stands for an id that
  // isn't there.
  const int32_t row = segments ? SeqIdOrderInList(id, segments.dense->ids) : 0;
  return row > 0 ? row : kNone;
}

int32_t AlnMgr2GetFirstNForSipList(const SeqAlign* align, const SeqId* ids) {
  // The order of the given ids decides, not that of the rows: for rows A, B and the ids B, A the
  // answer is 2.
  for (const SeqId& id : each(ids)) {
    const int32_t row = AlnMgr2GetFirstNForSip(align, &id);
    if (row != kNone) return row;
  }
  return kNone;
}

uint8_t AlnMgr2GetNthStrand(const SeqAlign* align, int32_t row) {
  const IndexedRow indexed(align, row);
  return indexed ? indexed.strand() : uint8_t{STRAND_UNKNOWN};
}

Span AlnMgr2GetNthSeqRangeInSA(const SeqAlign* align, int32_t row) {
  const AMAlignIndex2* parent = parent_index2(align);
  // A lite parent has no merged rows, so its children are asked, and each of them comes back to
  // this function.
  if (parent && parent->is_lite()) return AlnMgr2GetNthSeqRangeInSASet(align, row);
  const IndexedRow indexed(align, row);
  if (!indexed || indexed.data().sect.empty()) return {};
  // On the minus strand the first segment has the highest positions, hence min and max. With an
  // anchor, sect leaves out insertions, so those beyond the first and last shown segments don't
  // widen the range.
  const AlignPiece a = indexed.piece(indexed.data().sect.front());
  const AlignPiece b = indexed.piece(indexed.data().sect.back());
  return {std::min(a.start, b.start), std::max(a.stop, b.stop)};
}

Span AlnMgr2GetNthSeqRangeInSASet(const SeqAlign* align, int32_t row) {
  const AMAlignIndex2* parent = parent_index2(align);
  if (!parent) return AlnMgr2GetNthSeqRangeInSA(align, row);
  Span whole;
  // The same row number goes to each child, so the union means something only if that row is the
  // same sequence in them.
  for (const SeqAlign* child : parent->saps) {
    whole.extend(AlnMgr2GetNthSeqRangeInSA(child, row));
  }
  return whole;
}

Span AlnMgr2GetNthRowSpanInSA(const SeqAlign* align, int32_t row) {
  const IndexedRow indexed(align, row);
  if (!indexed || indexed.data().sect.empty()) return {};
  // sect holds dense numbers while columns belong to segments of the index. With an anchor both
  // lookups succeed, because anchoring leaves only the anchor's segments in sect.
  return columns_of(indexed, index_segment(*indexed.index, indexed.data().sect.front()),
                    index_segment(*indexed.index, indexed.data().sect.back()));
}

Span AlnMgr2GetNthSegmentRange(const SeqAlign* align, int32_t segment) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments || segment < 1 || segment > int32_t(segments.index->aligncoords.size())) return {};
  return columns_of(segments, segment - 1, segment - 1);
}

SegmentsInRange AlnMgr2GetNumSegsInRange(const SeqAlign* align, int32_t from, int32_t to) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments || from < 0 || to < from || to >= AlnMgr2GetAlnLength(align)) return {};
  // The search finds the segment that holds a column. With first columns {0, 10, 25}, columns 5 to
  // 12 lie in segments 0 and 1, so the answer is first 0, count 2.
  const int32_t first = binary_search_on_uint4_list(segments.index->aligncoords, from);
  return {first, binary_search_on_uint4_list(segments.index->aligncoords, to) - first + 1};
}

int32_t AlnMgr2GetNumAlnBlocks(const SeqAlign* align) {
  const IndexedSegments segments = indexed_segments(align);
  return segments ? int32_t(segments.index->unaln.size()) + 1 : -1;
}

bool AlnMgr2IsSAPDiscAli(const SeqAlign* align) { return AlnMgr2GetNumAlnBlocks(align) > 1; }

Span AlnMgr2GetNthBlockRange(const SeqAlign* align, int32_t block) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments || block < 0 || block >= AlnMgr2GetNumAlnBlocks(align)) return {};
  const SAIndex2& index = *segments.index;
  const int32_t count = int32_t(index.aligncoords.size());
  // With an anchor, a block ends with the anchor's last segment up to there.
  const auto end_of = [&](int32_t number) {
    // The result is the segment of the index just behind the block. Block -1 ends at 0, which
    // makes block 0 start there.
    if (number < 0) return 0;
    if (number == int32_t(index.unaln.size())) return count;
    if (index.anchor <= 0) return index.unaln[number] + 1;
    const auto& anchor = index.rowdata[index.anchor - 1].sect;
    // A break is a dense number and can fall where the anchor has a gap. With sect {0, 2, 5} and a
    // break behind 3 the result is 2, so the block ends with segment 1 of the index.
    return int32_t(std::ranges::upper_bound(anchor, index.unaln[number]) - anchor.begin());
  };
  const int32_t first = end_of(block - 1), end = end_of(block);
  // Two breaks with no anchor segment between them enclose a block without columns, which comes
  // out empty.
  return first < end ? columns_of(segments, first, end - 1) : Span{};
}

// The caller hands the state back untouched until the answer is false. With one break, state 0
// gives block 0 and becomes -1, -1 gives the stretch behind it and becomes 1, 1 gives block 1 and
// becomes -2, and that ends the walk.
bool AlnMgr2GetNextLengthBit(const SeqAlign* align, int32_t* length, int32_t* state) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments) return false;
  // 0, -1, 1, -2, 2 ...: a block, and what lies behind it.
  if (*state >= 0) {
    if (*state >= AlnMgr2GetNumAlnBlocks(align)) return false;
    *length = AlnMgr2GetNthBlockRange(align, *state).length();
    *state = -*state - 1;
    return true;
  }
  const auto& breaks = segments.index->unaln;
  // State -n stands for break n - 1, so this is where the walk stops after the last block.
  if (-*state > int32_t(breaks.size())) return false;
  *length = -AlnMgr2GetMaxUnalignedLength(align, breaks[-*state - 1]);
  *state = -*state;
  return true;
}

Span AlnMgr2GetUnalignedInfo(const SeqAlign* align, int32_t segment, int32_t row) {
  const IndexedRow indexed(align, row);
  if (!indexed) return {};
  // Its segments and insertions, whatever the anchor.
  const DenseTable table{*indexed.dense};
  // The row may have gaps around the break, so both sides move outwards to the nearest segments
  // with residues.
  int32_t before = std::min(segment, indexed.dense->numseg - 1), behind = segment + 1;
  while (before >= 0 && !table.has_letters(before, indexed.row)) --before;
  while (behind < indexed.dense->numseg && !table.has_letters(behind, indexed.row)) ++behind;
  // With residues on one side only, what lies beyond is a tail and not a stretch between segments.
  if (before < 0 || behind >= indexed.dense->numseg) return {};
  return between(indexed, before, behind);
}

Span AlnMgr2GetNthUnalignedForNthRow(const SeqAlign* align, int32_t number, int32_t row) {
  const IndexedRow indexed(align, row);
  if (!indexed || number < 1 || number > int32_t(indexed.index->unaln.size())) return {};
  const int32_t segment = indexed.index->unaln[number - 1];
  // The index lists the breaks of all rows together; this row may run on without one here.
  if (binary_search_on_uint2_list(indexed.data().unaln, segment) < 0) return {};
  return AlnMgr2GetUnalignedInfo(align, segment, row);
}

int32_t AlnMgr2GetMaxUnalignedLength(const SeqAlign* align, int32_t segment) {
  const IndexedSegments segments = indexed_segments(align);
  if (!segments) return -1;
  int32_t longest = 0;
  for (int32_t row = 1; row <= int32_t(segments.index->rowdata.size()); ++row) {
    // Rows that have no break here are skipped, so the result is 0 when no row has one.
    if (binary_search_on_uint2_list(segments.index->rowdata[row - 1].unaln, segment) < 0) continue;
    longest = std::max(longest, AlnMgr2GetUnalignedInfo(align, segment, row).length());
  }
  return longest;
}

std::optional<Span> AlnMgr2GetNthRowTail(const SeqAlign* align, int32_t row, RowEnd end) {
  const Span range = AlnMgr2GetNthSeqRangeInSA(align, row);
  if (range.empty()) return std::nullopt;
  const bool minus = AlnMgr2GetNthStrand(align, row) == STRAND_MINUS;
  // The low end of the sequence is the beginning of a plus row and the end of a minus row. It
  // needs no sequence length, so this tail is known even when the sequence can't be had. A row
  // that starts at 0 gives 0 to -1, an empty tail.
  if ((end == RowEnd::kBegin) != minus) return Span{0, range.from - 1};
  const int32_t length = sequence_length(AlnMgr2GetNthSeqIdPtr(align, row).get(), true);
  if (length < 0) return std::nullopt;
  return Span{range.to + 1, length - 1};
}

int32_t AlnMgr2GetMaxTailLength(const SeqAlign* align, RowEnd end) {
  if (!align || !align->saip) return 0;
  int32_t longest = -1;
  for (int32_t row = 1; row <= AlnMgr2GetNumRows(align); ++row) {
    const std::optional<Span> tail = AlnMgr2GetNthRowTail(align, row, end);
    // An empty tail still raises the result to 1, which keeps it apart from the -1 left when no
    // row has a tail at all.
    if (tail) longest = std::max({longest, tail->length(), 1});
  }
  return longest;
}

SeqAlign* AlnMgr2GetParent(SeqAlign* align) {
  if (parent_index2(align)) return align;
  const SAIndex2* index = child_index2(align);
  return index ? index->parent : nullptr;
}

}  // namespace quorl
