// Parts of alignments that are indexed for display, and rows taken out of them.
#pragma once

#include <vector>

#include "align/display_index/records.h"
#include "align/segment_table.h"
#include "align/span.h"

namespace quorl {

// What all rows have in a range of columns.
SegmentTable segments_in(SeqAlign* align, const Span& columns);

// New alignments without an index: one for each block that the columns touch. `to` of -1 stands for
// the last column. Null for none.
SeqAlign* AlnMgrGetSubAlign(SeqAlign* align, int32_t from, int32_t to);
// Diagonals of a row with each other one, an alignment for each.
SeqAlign* AlnMgrGetSubAlignSpecial(SeqAlign* align, int32_t row, int32_t from, int32_t to);

// From a child of more than two rows; it has no index afterwards. From a parent: from all children
// that have the row; those of two rows are freed. The parent must then be indexed again. False when
// there is no such row, or nothing would be left.
bool AlnMgrDeleteNthRow(SeqAlign* align, int32_t row);
bool AlnMgrDeleteChildByPointer(SeqAlign* parent, SeqAlign* child);
// Frees the children that the index doesn't list, or hands them over, and indexes the others again,
// in the order of the list.
bool AlnMgrDeleteHidden(SeqAlign* parent);
bool AlnMgrDeleteHiddenEx(SeqAlign* parent, std::vector<SeqAlign*>* hidden);

}  // namespace quorl
