/*
 * Walks a dense alignment once, summing segment lengths into starting columns and sorting segment
 * numbers, row by row, into those with residues and those with gaps; the two searches read
 * ascending lists such as these.
 */
#include "align/index/segment_index.h"

#include <algorithm>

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
      // Segments come in order and go into exactly one of the two lists, so both are ascending, as
      // the searches need.
      RowSegments& segments = index.rows[row];
      (table.has_letters(segment, row) ? segments.sect : segments.unsect).push_back(segment);
    }
  }
  return index;
}

int32_t binary_search_on_uint4_list(std::span<const int32_t> list, int32_t value) {
  // In 0, 10, 25 the first entry above 12 is 25, at place 2, so the answer is 1.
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

}  // namespace quorl
