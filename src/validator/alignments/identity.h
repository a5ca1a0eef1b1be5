// How alike the rows of an alignment are, letter by letter.
//
// There are figures for dense segments and for diagonals, of which the first one counts.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// The percentage of columns in which one letter can stand for all: "A" for "A" and "R". Gaps at the
// ends of a row never count against it, those within only with `internal_gaps`. -1 when it can't be
// told; a user hears why, unless the question is one of many (`quiet`).
int AlignmentPercentIdentity(const SeqAlign* align, bool internal_gaps, bool quiet = false);

// The share that the most frequent base has in each of the columns start..stop, 0 where there is
// none. Empty when it can't be told.
std::vector<double> GetAlignmentColumnPercentIdentities(const SeqAlign* align, int32_t start,
                                                        int32_t stop, bool count_gaps);
// The mean of all columns in percent; -1 when it can't be told.
int WeightedAlignmentPercentIdentity(const SeqAlign* align, bool count_gaps);

}  // namespace quorl
