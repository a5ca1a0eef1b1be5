#include "align/display_index/gapped_diagonals.h"

#include <algorithm>

#include "align/display_index/build.h"
#include "align/display_index/queries.h"
#include "align/display_index/sub_alignment.h"
#include "align/edit/diagonals.h"
#include "objects/ids/seqid.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

using Diagonals = ListBuilder<DenseDiagFree, DenseDiag>;

void add_segment(const DenseDiag& diagonal, int rows, SegmentTable* table) {
  std::vector<SegmentTable::Cell> cells;
  for (int row = 0; row < rows; ++row) {
    cells.push_back({diagonal.starts[row], diagonal_piece(diagonal, row).strand});
  }
  table->append(diagonal.len, cells);
}

void add_diagonals(const SegmentTable& table, const SeqId* ids, Diagonals* diagonals) {
  for (size_t i = 0; i < table.size(); ++i) {
    std::vector<int32_t> starts;
    std::vector<uint8_t> strands;
    for (const SegmentTable::Cell& cell : table.segment(i)) {
      starts.push_back(cell.start);
      strands.push_back(cell.strand);
    }
    diagonals->append(DenseDiagCreate(ids, starts, table.length(i), strands));
  }
}

}  // namespace

DenseDiag* AlnMgrSeqAlignToDDP(SeqAlign* align, int32_t from, int32_t to) {
  Diagonals diagonals;
  if (!align || !align->segs) return nullptr;
  if (align->segtype == SEGS_DENDIAG) {
    for (const DenseDiag& diagonal : each(static_cast<const DenseDiag*>(align->segs))) {
      SegmentTable table(rows_of(diagonal.dim));
      add_segment(diagonal, table.rows(), &table);
      table.keep(from, to);
      add_diagonals(table, diagonal.id, &diagonals);
    }
    return diagonals.release();
  }
  // A child as it stands: a parent would have its first row on the plus strand.
  if (!align->saip && align->segtype == SEGS_DENSEG) AlnMgrIndexSingleChildSeqAlign(align);
  const int32_t last = std::min(to, AlnMgrGetAlnLength(align, false) - 1);
  if (last < 0) return nullptr;
  const Owned<SeqAlign, SeqAlignSetFree> parts(AlnMgrGetSubAlign(align, std::max(from, 0), last));
  for (const SeqAlign& part : each(parts.get())) {
    add_diagonals(SegmentTable(*dense_of(&part)), dense_of(&part)->ids, &diagonals);
  }
  return diagonals.release();
}

DenseSeg* DenseDiagToGlobalDenseSeg(const DenseDiag* diagonals) {
  if (!diagonals) return nullptr;
  SegmentTable table(rows_of(diagonals->dim));
  for (const DenseDiag& diagonal : each(diagonals)) {
    if (rows_of(diagonal.dim) != table.rows()) return nullptr;
    add_segment(diagonal, table.rows(), &table);
  }
  DenseSeg* dense = DenseSegNew();
  dense->ids = SeqIdSetDup(diagonals->id);
  table.store(dense);
  return dense;
}

}  // namespace quorl
