#include "align/index/segment_index.h"

#include <algorithm>
#include <utility>

#include "align/alignment_access.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

SegmentIndex index_segments(const DenseSeg& dense) {
  const DenseTable table{dense};
  SegmentIndex index;
  index.rows.resize(table.rows);
  index.aligncoords.reserve(dense.numseg);
  int32_t column = 0;
  for (int32_t segment = 0; segment < dense.numseg; ++segment) {
    index.aligncoords.push_back(column);
    column += table.length(segment);
    for (int row = 0; row < table.rows; ++row) {
      RowSegments& segments = index.rows[row];
      (table.has_letters(segment, row) ? segments.sect : segments.unsect).push_back(segment);
    }
  }
  return index;
}

int32_t binary_search_on_uint4_list(std::span<const int32_t> list, int32_t value) {
  const auto above = std::ranges::upper_bound(list, value);
  return above == list.begin() ? 0 : int32_t(above - list.begin()) - 1;
}

int32_t binary_search_on_uint2_list(std::span<const int32_t> list, int32_t value) {
  const auto found = std::ranges::lower_bound(list, value);
  return found != list.end() && *found == value ? int32_t(found - list.begin()) : -1;
}

void fill_strands(DenseSeg* dense) {
  if (dense->strands) return;
  const size_t count = size_t(rows_of(dense->dim)) * size_t(dense->numseg);
  dense->strands = new_array<uint8_t>(count);
  std::fill_n(dense->strands, count, uint8_t{STRAND_PLUS});
}

SeqAlign* dense_alignments_of(DenseDiag* diagonals) {
  ListBuilder<SeqAlignSetFree, SeqAlign> aligns;
  for (DenseDiag& diagonal : each(diagonals)) {
    DenseSeg* dense = DenseSegNew();
    dense->dim = int16_t(rows_of(diagonal.dim));
    dense->numseg = 1;
    dense->ids = std::exchange(diagonal.id, nullptr);
    dense->starts = std::exchange(diagonal.starts, nullptr);
    dense->lens = new_array<int32_t>(1);
    dense->lens[0] = diagonal.len;
    dense->strands = std::exchange(diagonal.strands, nullptr);
    dense->scores = std::exchange(diagonal.scores, nullptr);
    fill_strands(dense);
    diagonal.next = nullptr;
    DenseDiagFree(&diagonal);
    aligns.append(SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENSEG, dense, dense->dim));
  }
  return aligns.release();
}

}  // namespace quorl
