// Subjects under one query: every letter stands below the letter of the query that it is aligned
// to.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "search_api/report/aligned_letters.h"
#include "search_api/report/display/text_rows.h"

namespace quorl {

// A subject as a row under the whole query, whose positions are the columns. What the subject has
// more than the query becomes insertions.
AlignNode coll_align_data(const AlignedPair& pair, std::string label);
// Columns count from this position of the query on. Rows that begin further left come first, then
// longer ones.
void SortAlignNode(std::vector<AlignNode>& rows, int32_t first);
// Opens room in all rows, so that the insertions have columns of their own.
void FlatAlignNode(AlignNodes& rows);

}  // namespace quorl
