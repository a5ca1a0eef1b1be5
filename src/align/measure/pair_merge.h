// Joins pairwise alignments of dense segments that share a diagonal within a region of interest.
#pragma once

#include <cstdint>

#include "align/span.h"
#include "objects/alignment.h"

namespace quorl {

// The one that begins first on the first sequence goes on with the segments of the other from where
// they meet in the region of a row, unless its own reach further. `first` receives that. False, and
// nothing changes, when they don't meet. `second` stays the caller's.
bool merge_two_align(SeqAlign* first, const SeqAlign* second, const Span& region, int row);
// The same between two lists, those with most residues in the region first. Alignments with 20 or
// fewer take no part. What was merged leaves the second list.
bool MergeTwoAlignList(SeqAlign* first, SeqAlign** second, const Span& region, int row);

int32_t find_matching_position(const DenseSeg& dense, int32_t position, int row);  // in the other
// Positions of a row in the region that are aligned.
int32_t get_align_len_in_overlap(const SeqAlign* align, const Span& region, int row);

}  // namespace quorl
