// Where the segments of a dense alignment begin, and which of them hold residues of a row: the part
// that all indexes of alignments have in common.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "objects/alignment.h"

namespace quorl {

// Segment numbers, ascending.
struct RowSegments {
  std::vector<int32_t> sect;    // with residues of the row
  std::vector<int32_t> unsect;  // gaps
};

struct SegmentIndex {
  std::vector<int32_t> aligncoords;  // the first column of each segment
  std::vector<RowSegments> rows;
};
SegmentIndex index_segments(const DenseSeg& dense);

// The last entry that is not above the value; 0 for an empty list or a value below all.
int32_t binary_search_on_uint4_list(std::span<const int32_t> list, int32_t value);
// The place of the value in an ascending list, -1 when it isn't there.
int32_t binary_search_on_uint2_list(std::span<const int32_t> list, int32_t value);

// Dense segments without strands get plus ones.
void fill_strands(DenseSeg* dense);

}  // namespace quorl
