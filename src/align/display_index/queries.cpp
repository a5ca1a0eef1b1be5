/*
 * Answers questions about rows, segments and positions, for a parent from its `AMAlignIndex` and
 * for a child from its own index and dense segments. Most functions go through
 * `AlnMgrCheckAlignForParent` first, by way of `parent_of`, `has_row` or `AlnMgrGetNumRows`, and
 * that creates the index which helpers such as `id_of` then rely on. Rows, segments and blocks
 * count from 1, while columns and positions count from 0 and spans include both ends. A parent
 * whose `lens` are empty has no rows laid out, so its sequences stand in for them.
 */
#include "align/display_index/queries.h"

#include <algorithm>

#include "align/alignment_access.h"
#include "align/display_index/build.h"
#include "align/display_index/row_places.h"
#include "align/display_index/row_walk.h"
#include "align/id_order.h"
#include "objects/ids/seqid.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// Indexes the alignment; null for a child and for what can't be indexed.
const AMAlignIndex* parent_of(SeqAlign* align) {
  return AlnMgrCheckAlignForParent(align) == Indexed::kParent ? parent_index(align) : nullptr;
}
// Also indexes the alignment on the way. When that fails, the number of rows is `kNone` and no row
// passes.
bool has_row(SeqAlign* align, int32_t row) { return row >= 1 && row <= AlnMgrGetNumRows(align); }

// In these two arrangements each segment is a block, and a row may have unaligned residues between
// two of them.
bool in_blocks(const AMAlignIndex& index) {
  return index.arrangement == Arrangement::kPartial || index.arrangement == Arrangement::kSegmented;
}

// The sequence of a row that the indexed alignment has.
const SeqId* id_of(const SeqAlign* align, int32_t row) {
  // Neither indexes nor checks the row, so callers ask for the number of rows first.
  const AMAlignIndex* index = parent_index(align);
  if (!index) return child_id(align, row);
  return index->lens.empty() ? index->sequences[row - 1].sip.get()
                             : index->rowsource[row - 1].sip.get();
}

}  // namespace

int32_t AlnMgrGetAlnLength(SeqAlign* align, bool with_unaligned) {
  switch (AlnMgrCheckAlignForParent(align)) {
    case Indexed::kNot:
      return 0;
    case Indexed::kChild:
      return child_length(align);
    case Indexed::kParent:
      break;
  }
  const AMAlignIndex& index = *parent_index(align);
  if (index.lens.empty()) return 0;
  // Summed in 64 bits because the unaligned stretches may take the total beyond 32;
  // `clamped_position` brings it back. Columns of 100 with stretches of 20 and 5 make 125.
  int64_t length = index.aligncoords.back() + index.lens.back();
  if (!with_unaligned || index.arrangement == Arrangement::kMerged) return int32_t(length);
  if (index.arrangement != Arrangement::kPartial) return 0;
  for (const int32_t unaligned : index.unaligned_lens) length += unaligned;
  return clamped_position(length);
}

int32_t AlnMgrGetNumRows(SeqAlign* align) {
  const Indexed indexed = AlnMgrCheckAlignForParent(align);
  if (indexed == Indexed::kNot) return kNone;
  if (indexed == Indexed::kChild) return child_rows(align);
  const AMAlignIndex& index = *parent_index(align);
  // Must choose between the two lists by the same test as `id_of`, or a row that passes here would
  // be out of range there.
  return int32_t(index.lens.empty() ? index.sequences.size() : index.rowsource.size());
}

int32_t AlnMgrGetNumSeqs(SeqAlign* align) {
  if (const AMAlignIndex* index = parent_of(align)) return int32_t(index->sequences.size());
  return child_index(align) ? child_rows(align) : 0;
}

SeqId* AlnMgrGetUniqueSeqs(SeqAlign* align, int32_t* count) {
  *count = 0;
  // The rows of an only child come in its own order.
  const AMAlignIndex* index = parent_of(align);
  // The child takes the parent's place for the rest of the function, rows and ids alike.
  if (index && index->saps.size() == 1) align = index->saps[0];
  ListBuilder<SeqIdSetFree> unique;
  for (int32_t row = 1; row <= AlnMgrGetNumRows(align); ++row) {
    OwnedSeqId id = AlnMgrGetNthSeqIdPtr(align, row);
    const auto is_it = [&](const SeqId& other) { return SAM_OrderSeqID(&other, id.get()) == 0; };
    // A repeated id is freed with its owner at the end of the turn. The list thus keeps the order
    // in which sequences first appear.
    if (std::ranges::any_of(each(unique.head()), is_it)) continue;
    unique.append(id.release());
    ++*count;
  }
  return unique.release();
}

SeqId* AlnMgrPropagateUpSeqIdPtrs(const SeqAlign* aligns, int32_t* count) {
  *count = 0;
  ListBuilder<SeqIdSetFree> unique;
  const bool is_set = aligns && aligns->segtype == SEGS_DISC;
  // Works on the records without indexing them. The ids belong to the alignments, hence the
  // copies.
  for (const SeqAlign& align : each(is_set ? children_of(aligns) : aligns)) {
    for (const SeqId& id : each(SeqIdPtrFromSeqAlign(&align))) {
      if (SeqIdOrderInList(&id, unique.head()) > 0) continue;
      unique.append(SeqIdDup(&id));
      ++*count;
    }
  }
  return unique.release();
}

OwnedSeqId AlnMgrGetNthSeqIdPtr(SeqAlign* align, int32_t row) {
  return OwnedSeqId(has_row(align, row) ? SeqIdDup(id_of(align, row)) : nullptr);
}

int32_t AlnMgrGetNForSip(SeqAlign* align, const SeqId* id) {
  int32_t row = 0;
  // Starting from row 0 makes the search below return the first match.
  return AlnMgrGetAllNForSip(align, id, &row) ? row : kNone;
}

bool AlnMgrGetAllNForSip(SeqAlign* align, const SeqId* id, int32_t* row) {
  const int32_t rows = AlnMgrGetNumRows(align);
  // Calling again with the same `row` until the answer is false visits every matching row. On
  // failure `row` keeps its last value, and a negative start counts as 0.
  for (int32_t next = std::max(*row, 0) + 1; next <= rows; ++next) {
    if (!SeqIdMatch(id_of(align, next), id)) continue;
    *row = next;
    return true;
  }
  return false;
}

int32_t AlnMgrGetNForSap(const AMAlignIndex& parent, const SeqAlign* child) {
  // Compares pointers, so a copy of a child isn't found.
  const auto found = std::ranges::find(parent.saps, child);
  return found == parent.saps.end() ? kNone : int32_t(found - parent.saps.begin()) + 1;
}

int32_t AlnMgrGetSapForSip(const AMAlignIndex& parent, const SeqId* id, int32_t number) {
  for (size_t place = 0; place < parent.saps.size(); ++place) {
    // The number goes down only for children that have the sequence. If those are at places 0, 2
    // and 5, number 1 becomes 0 at place 0 and the answer is 2.
    if (AlnMgrContainsID(parent.saps[place], id) && number-- == 0) return int32_t(place);
  }
  return kNone;
}

uint8_t AlnMgrGetNthStrand(SeqAlign* align, int32_t row) {
  if (!has_row(align, row)) return STRAND_UNKNOWN;
  const AMAlignIndex* index = parent_of(align);
  if (!index) return strand_in_child(align, row);
  return index->lens.empty() ? uint8_t{STRAND_UNKNOWN} : index->rowsource[row - 1].strand;
}

uint8_t AlnMgrGetStrand(SeqAlign* align, const SeqId* id) {
  // A sequence that isn't found gives row `kNone`, for which the strand is unknown.
  return AlnMgrGetNthStrand(align, AlnMgrGetNForSip(align, id));
}

Span AlnMgrGetNthSeqRangeInSA(SeqAlign* align, int32_t row) {
  if (!has_row(align, row)) return {};
  const AMAlignIndex* index = parent_of(align);
  if (!index) return range_in_child(align, row);
  return index->lens.empty() ? Span{} : index->rowsource[row - 1].range;
}

int32_t AlnMgrGetNumSegments(SeqAlign* align) {
  // A parent without aligned columns has 0 segments, unlike an alignment that can't be indexed,
  // which gives `kNone`.
  if (const AMAlignIndex* index = parent_of(align)) return int32_t(index->lens.size());
  return child_index(align) ? dense_of(align)->numseg : kNone;
}

int32_t AlnMgrGetNumAlnBlocks(SeqAlign* align) {
  if (const AMAlignIndex* index = parent_of(align)) {
    if (in_blocks(*index)) return int32_t(index->lens.size());
    if (index->arrangement == Arrangement::kNull) return 0;
    // Merged columns form a single block however many segments they have. For the other
    // arrangements the number is unknown.
    return index->arrangement == Arrangement::kMerged ? 1 : kNone;
  }
  return child_index(align) ? 1 : kNone;
}

Span AlnMgrGetNthSegmentRange(SeqAlign* align, int32_t segment) {
  // This also turns away everything when the number of segments is `kNone`, so one of the two
  // indexes exists below.
  if (segment < 1 || segment > AlnMgrGetNumSegments(align)) return {};
  const AMAlignIndex* index = parent_index(align);
  const auto& columns = index ? index->aligncoords : child_index(align)->segments.aligncoords;
  const int32_t length = index ? index->lens[segment - 1] : dense_of(align)->lens[segment - 1];
  // Both ends count: a segment of 5 columns from column 10 gives 10 to 14.
  return {columns[segment - 1], columns[segment - 1] + length - 1};
}

Span AlnMgrGetNthBlockRange(SeqAlign* align, int32_t block) {
  const int32_t blocks = AlnMgrGetNumAlnBlocks(align);
  if (block < 1 || block > blocks) return {};
  // A single block may consist of many segments, so it is measured by the whole alignment and not
  // by segment 1.
  if (blocks == 1) return {0, AlnMgrGetAlnLength(align, false) - 1};
  return AlnMgrGetNthSegmentRange(align, block);
}

bool AlnMgrGetNthRowTail(SeqAlign* align, int32_t row, Tail which, Span* tail) {
  const Span range = AlnMgrGetNthSeqRangeInSA(align, row);
  if (range.empty()) return false;
  const bool minus = AlnMgrGetNthStrand(align, row) == STRAND_MINUS;
  // The low end of the sequence comes before the alignment on the plus strand and after it on the
  // minus strand. For 10-89 of a sequence of 100, that end is 0-9 and the other one 90-99. A range
  // that starts at 0 yields an empty tail and still true.
  if ((which == Tail::kBefore) != minus) {
    *tail = {0, range.from - 1};
    return true;
  }
  const OwnedSeqId id = AlnMgrGetNthSeqIdPtr(align, row);
  // Only the high end needs the length of the sequence, so only here can a sequence that isn't
  // available make the call fail.
  const int32_t length = sequence_length(id.get(), true);
  if (length < 0) return false;
  *tail = {range.to + 1, length - 1};
  return true;
}

int32_t AlnMgrGetMaxTailLength(SeqAlign* align, Tail which) {
  int32_t longest = kNone;
  for (int32_t row = 1; row <= AlnMgrGetNumRows(align); ++row) {
    Span tail;
    if (!AlnMgrGetNthRowTail(align, row, which, &tail)) return kNone;
    // The 1 sets the lower limit even when all tails are empty. `kNone` is left only if there are
    // no rows.
    longest = std::max({longest, tail.length(), 1});
  }
  return longest;
}

bool AlnMgrGetNthUnalignedForNthRow(SeqAlign* align, int32_t number, int32_t row, Span* stretch) {
  const AMAlignIndex* index = parent_of(align);
  if (!index || !has_row(align, row)) return false;
  // No blocks here, so `number` isn't looked at and each row has its whole sequence.
  if (index->arrangement == Arrangement::kNull) {
    const int32_t length = sequence_length(index->sequences[row - 1].sip.get(), true);
    if (length < 0) return false;
    *stretch = {0, length - 1};
    return true;
  }
  // The last block has nothing behind it, so 3 blocks allow the numbers 1 and 2. Segments count
  // from 0 in `unaligned_before`, which is why block `number` fits as the segment after the
  // stretch.
  if (!in_blocks(*index) || number < 1 || number >= int32_t(index->lens.size())) return false;
  *stretch = unaligned_before(*index, index->rowsource[row - 1], number);
  return true;
}

int32_t AlnMgrGetMaxUnalignedLength(SeqAlign* a, SeqAlign* b) {
  const int32_t rows = AlnMgrGetNumRows(a);
  if (rows != AlnMgrGetNumRows(b)) return 0;
  int32_t longest = 0;
  for (int32_t row = 1; row <= rows; ++row) {
    // `id_of` may be used since counting the rows has indexed both alignments.
    if (!SeqIdMatch(id_of(a, row), id_of(b, row))) return 0;
    const Span first = AlnMgrGetNthSeqRangeInSA(a, row), second = AlnMgrGetNthSeqRangeInSA(b, row);
    if (first.empty() || second.empty()) continue;
    // Rows at 0-9 and 20-29 give 20 - 9 - 1 = 10, and the other difference is negative. When the
    // ranges overlap both are, and the maximum stays as it was.
    longest = std::max({longest, second.from - first.to - 1, first.from - second.to - 1});
  }
  return longest;
}

bool AlnMgrGetNextNthSeqRange(SeqAlign* align, int32_t row, bool with_unaligned, int32_t* state,
                              SequenceStretch* stretch) {
  if (!has_row(align, row)) return false;
  const AMAlignIndex* index = parent_of(align);
  if (!index || !in_blocks(*index)) {
    // Without blocks the row is one aligned stretch, and the state only records that it was given
    // out.
    if (*state != 0) return false;
    *state = 1;
    *stretch = {AlnMgrGetNthSeqRangeInSA(align, row), true};
    return true;
  }
  // 0, -1, 1, -2, 2 ...: a segment, and the stretch behind it.
  const RowSource& source = index->rowsource[row - 1];
  // A negative state -n asks for the stretch before segment n, a state from 0 up for the segment
  // itself. With two segments and the flag set, the states are 0, -1, 1 and -2, and the last one
  // ends the walk because 2 isn't below the number of slots.
  if (*state < 0) {
    const int32_t segment = -*state;
    if (segment >= int32_t(source.slots.size())) return false;
    *stretch = {unaligned_before(*index, source, segment), false};
    *state = segment;
    return true;
  }
  if (*state >= int32_t(source.slots.size())) return false;
  *stretch = {range_of(*index, source.slots[*state]), true};
  *state = with_unaligned ? -(*state + 1) : *state + 1;
  return true;
}

int32_t AlnMgrMapRowCoords(SeqAlign* align, int32_t column, int32_t row) {
  // Asks for one column only, so a single step of the walk brings the whole answer and `from` is
  // the position on either strand.
  AlnMsg message{.from_aln = column, .to_aln = column, .row_num = row};
  if (column < 0 || !AlnMgrGetNextAlnBit(align, &message)) return kNone;
  return message.piece.kind == PieceKind::kResidues ? message.piece.from : kNone;
}

int32_t AlnMgrMapToBsqCoords(SeqAlign* align, int32_t column, const SeqId* id) {
  if (id) return AlnMgrMapRowCoords(align, column, AlnMgrGetNForSip(align, id));
  // Comes before `child_index`, because a child without an index gets it from this call.
  const AMAlignIndex* parent = parent_of(align);
  const SAIndex* child = child_index(align);
  return AlnMgrMapRowCoords(align, column, parent ? parent->master : child ? child->master : kNone);
}

int32_t AlnMgrMapBioseqToSeqAlign(SeqAlign* align, int32_t position, int32_t row,
                                  int32_t first_column) {
  if (!has_row(align, row)) return kNone;
  const AMAlignIndex* index = parent_of(align);
  // The column searches say `kNone` for a position without a column. It becomes `kNotAligned`
  // here, so that `kNone` is left to mean that there is no such row.
  const auto answer = [](int32_t column) { return column == kNone ? kNotAligned : column; };
  if (!index) return answer(column_in_child(align, row, position));
  if (index->lens.empty()) return kNotAligned;
  return answer(column_in_parent(*index, row, position, first_column));
}

int32_t AlnMgrMapBioseqToBioseq(SeqAlign* align, int32_t position, int32_t row, int32_t other,
                                int32_t* next_position) {
  const int32_t column = AlnMgrMapBioseqToSeqAlign(align, position, row);
  // Passes on `kNone` and `kNotAligned` alike, before `next_position` is touched.
  if (column < 0) return column;
  const int32_t found = AlnMgrMapRowCoords(align, column, other);
  if (found != kNone || !next_position) return found;
  *next_position = kNone;
  // Without an end the walk runs on from the gap, and the first piece with residues decides. On
  // the minus strand its `to` comes first along the alignment. If only gaps follow,
  // `next_position` stays `kNone`.
  AlnMsg message{.from_aln = column, .row_num = other};
  while (AlnMgrGetNextAlnBit(align, &message)) {
    const RowPiece& piece = message.piece;
    if (piece.kind != PieceKind::kResidues) continue;
    *next_position = piece.strand == STRAND_MINUS ? piece.to : piece.from;
    break;
  }
  return kNone;
}

bool AlnMgrIsSAPDiscAli(const SeqAlign* align) {
  // Takes the index as it finds it and creates none, so an alignment that hasn't been indexed
  // gives false, here and in the next function.
  const AMAlignIndex* index = parent_index(align);
  return index && in_blocks(*index);
}

bool AlnMgrIsSAPNULL(const SeqAlign* align) {
  const AMAlignIndex* index = parent_index(align);
  return index && (index->arrangement == Arrangement::kNull || !align->segs);
}

}  // namespace quorl
