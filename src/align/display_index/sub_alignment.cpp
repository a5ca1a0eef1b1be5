#include "align/display_index/sub_alignment.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <set>
#include <utility>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/display_index/build.h"
#include "align/display_index/queries.h"
#include "align/display_index/row_walk.h"
#include "align/display_index/shared_columns.h"
#include "align/edit/diagonals.h"
#include "objects/ids/seqid.h"

namespace quorl {

namespace {

Owned<SeqId, SeqIdSetFree> row_ids(SeqAlign* align) {
  ListBuilder<SeqIdSetFree> ids;
  for (int32_t row = 1; row <= AlnMgrGetNumRows(align); ++row) {
    ids.append(AlnMgrGetNthSeqIdPtr(align, row).release());
  }
  return Owned<SeqId, SeqIdSetFree>(ids.release());
}

bool delete_row(SeqAlign* child, int32_t row) {
  DenseSeg* dense = editable_segments(child);
  if (!dense) return false;
  SegmentTable table(*dense);
  if (row < 1 || row > table.rows() || table.rows() <= 2) return false;
  table.remove_row(row - 1);
  table.drop_empty();
  if (table.empty()) return false;
  table.fuse();
  table.store(dense);
  child->dim = dense->dim;
  SeqId** link = &dense->ids;
  while (*link && --row > 0) link = &(*link)->next;
  if (SeqId* id = *link) {
    *link = std::exchange(id->next, nullptr);
    SeqIdFree(id);
  }
  free_index(child);
  return true;
}

}  // namespace

SegmentTable segments_in(SeqAlign* align, const Span& columns) {
  const int32_t rows = AlnMgrGetNumRows(align);
  std::vector<std::vector<RowPiece>> pieces(size_t(std::max(rows, 0)));
  std::vector<int32_t> ends;  // columns behind a piece of any row
  for (int32_t row = 1; row <= rows; ++row) {
    AlnMsg message{.from_aln = columns.from, .to_aln = columns.to, .row_num = row};
    std::vector<int32_t> known = std::move(ends), own;
    while (AlnMgrGetNextAlnBit(align, &message)) {
      pieces[row - 1].push_back(message.piece);
      own.push_back(message.next_from);
    }
    ends.clear();
    std::ranges::set_union(known, own, std::back_inserter(ends));
  }
  SegmentTable table(rows);
  table.reserve(ends.size());
  std::vector<size_t> next(pieces.size());
  std::vector<SegmentTable::Cell> cells(pieces.size());
  int32_t column = columns.from;
  for (const int32_t end : ends) {
    for (size_t row = 0; row < pieces.size(); ++row) {
      RowPiece& piece = pieces[row][next[row]];
      RowPiece part = piece;
      part.shorten(end - column);
      const bool has_residues = piece.kind == PieceKind::kResidues;
      cells[row] = {has_residues ? part.from : kNone, piece.strand};
      if (part.length() == piece.length()) {
        ++next[row];
      } else if (has_residues && piece.strand == STRAND_MINUS) {
        piece.to -= part.length();
      } else {
        piece.from += part.length();
      }
    }
    table.append(end - column, cells);
    column = end;
  }
  return table;
}

SeqAlign* AlnMgrGetSubAlign(SeqAlign* align, int32_t from, int32_t to) {
  const int32_t length = AlnMgrGetAlnLength(align, false);
  if (to < 0) to = length - 1;
  if (from < 0 || from > to || to >= length) return nullptr;
  if (size_t(AlnMgrGetNumRows(align)) > kMostRecordRows) return nullptr;
  const auto ids = row_ids(align);
  ListBuilder<SeqAlignSetFree, SeqAlign> parts;
  for (int32_t block = 1; block <= AlnMgrGetNumAlnBlocks(align); ++block) {
    const Span columns = AlnMgrGetNthBlockRange(align, block);
    const Span wanted = columns.common({from, to});
    if (wanted.empty()) continue;
    SegmentTable table = segments_in(align, wanted);
    table.drop_empty();
    if (!table.empty()) parts.append(new_dense_align(table, ids.get()));
  }
  if (parts.empty()) return nullptr;
  parts.head()->master = SeqIdDup(align->master);
  const AMAlignIndex* parent = parent_index(align);
  if (parent && parent->arrangement == Arrangement::kMerged) parts.head()->type = ALIGN_DISC;
  return parts.release();
}

SeqAlign* AlnMgrGetSubAlignSpecial(SeqAlign* align, int32_t row, int32_t from, int32_t to) {
  const int32_t rows = AlnMgrGetNumRows(align), length = AlnMgrGetAlnLength(align, false);
  if (to < 0) to = length - 1;
  if (row < 1 || row > rows || from < 0 || from > to || to >= length) return nullptr;
  const SegmentTable table = segments_in(align, {from, to});
  ListBuilder<SeqAlignSetFree, SeqAlign> pairs;
  for (int32_t other = 1; other <= rows; ++other) {
    if (other == row) continue;
    const SegmentTable pair = table.only_rows(std::array{row - 1, other - 1});
    ListBuilder<SeqIdSetFree> ids;
    for (const int32_t which : {row, other}) {
      ids.append(AlnMgrGetNthSeqIdPtr(align, which).release());
    }
    const Owned<SeqAlign, SeqAlignFree> dense(new_dense_align(pair, ids.head()));
    pairs.append(DenseSegToDenseDiag(dense.get()));
  }
  return pairs.release();
}

bool AlnMgrDeleteNthRow(SeqAlign* align, int32_t row) {
  const AMAlignIndex* index = parent_index(align);
  if (!index) return align && delete_row(align, row);
  if (row < 1 || row > int32_t(index->rowsource.size())) return false;
  std::vector<std::pair<SeqAlign*, int32_t>> sources;
  for (const ChildRow& slot : index->rowsource[row - 1].slots) {
    if (slot.child != kNone) sources.emplace_back(index->saps[slot.child], slot.row);
  }
  for (SeqAlign& child : each(children_of(align))) leave_shared_columns(&child);
  for (const auto& [child, own_row] : sources) {
    const bool is_pair = SegmentTable(*dense_of(child)).rows() <= 2;
    if (!(is_pair ? AlnMgrDeleteChildByPointer(align, child) : delete_row(child, own_row))) {
      return false;
    }
  }
  return true;
}

bool AlnMgrDeleteChildByPointer(SeqAlign* parent, SeqAlign* child) {
  if (!parent || parent->segtype != SEGS_DISC) return false;
  SeqAlign* children = children_of(parent);
  if (!SAM_SeqAlignExtract(&children, child)) return false;
  parent->segs = children;
  SeqAlignFree(child);
  return true;
}

bool AlnMgrDeleteHiddenEx(SeqAlign* parent, std::vector<SeqAlign*>* hidden) {
  const AMAlignIndex* index = parent_index(parent);
  if (!index) return false;
  const std::set<const SeqAlign*> listed(index->saps.begin(), index->saps.end());
  for (SeqAlign& child : each(children_of(parent))) {
    if (!listed.contains(&child)) hidden->push_back(&child);
  }
  if (hidden->empty()) return true;
  for (SeqAlign& child : each(children_of(parent))) child.next = nullptr;
  ListBuilder<SeqAlignSetFree, SeqAlign> used;
  for (SeqAlign* child : index->saps) used.append(child);
  parent->segs = used.release();
  return AlnMgrReIndexSeqAlign(parent);
}

bool AlnMgrDeleteHidden(SeqAlign* parent) {
  std::vector<SeqAlign*> hidden;
  const bool indexed = AlnMgrDeleteHiddenEx(parent, &hidden);
  std::ranges::for_each(hidden, SeqAlignFree);
  return indexed;
}

}  // namespace quorl
