// Subjects under one query: every letter stands below the letter of the query that it is aligned
// to.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "search_api/report/aligned_letters.h"
#include "search_api/report/display/text_rows.h"

namespace quorl {

// What stands before a row. Alignments may name a sequence by number; people know it by its
// accession. Null for a sequence that can't be had.
std::string row_label(const SeqId* id, const Bioseq* sequence, size_t longest = 31);

// A subject as a row under the whole query, whose positions are the columns. What the subject has
// more than the query becomes insertions.
AlignNode coll_align_data(const AlignedPair& pair, std::string label);
void AddOffsetToAlignNode(AlignNode& row, int32_t offset);  // moves it by so many columns
// Columns count from this position of the query on. Rows that begin further left come first, then
// longer ones; but those with numbered blocks stand before all others.
void SortAlignNode(std::span<AlignNode> rows, int32_t first);
// Opens room in all rows, so that the insertions have columns of their own.
void FlatAlignNode(AlignNodes& rows);

}  // namespace quorl
