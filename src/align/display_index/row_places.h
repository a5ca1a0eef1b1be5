// Finds the column of a position in a parent by binary search, however many children it has.
#pragma once

#include <cstdint>

#include "align/display_index/records.h"

namespace quorl {

// For all rows of an arranged parent.
void index_row_places(AMAlignIndex* index);

// The first column from `first_column` on, where blocks overlap on the sequence; kNone for none.
int32_t column_in_parent(const AMAlignIndex& index, int32_t row, int32_t position,
                         int32_t first_column);

}  // namespace quorl
