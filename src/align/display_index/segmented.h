// Children one after the other along their master, where several may lie over the same stretch of
// it. Pieces of the same sequence share a row as long as they follow each other.
#pragma once

#include <cstdint>
#include <vector>

#include "align/display_index/records.h"

namespace quorl {

// Arranges the listed children, which know their master and have it on the plus strand. False, and
// nothing changes, when stretches of the master overlap each other in part.
bool AlnMgrMakeSegmentedMasterSlave(SeqAlign* parent);

// The steps. Each segment has the children over one stretch of the master, by their places in the
// list; they get the same columns, and the master its row.
void lay_out_segments(SeqAlign* parent, const std::vector<std::vector<int32_t>>& segments);
// Can the row have what the child's row has in the segment? It must be free there, and what it has
// beside the segment must leave the place.
bool can_take(const AMAlignIndex& index, const RowSource& row, const ChildRow& piece,
              int32_t segment);
void take(const AMAlignIndex& index, const ChildRow& piece, int32_t segment, RowSource* row);
RowSource new_row_for(const AMAlignIndex& index, const ChildRow& piece);  // has no piece yet

}  // namespace quorl
