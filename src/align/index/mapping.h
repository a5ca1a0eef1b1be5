// Columns and positions of an indexed alignment, and the row that the columns follow.
#pragma once

#include <cstdint>

#include "align/index/index_records.h"
#include "align/span.h"

namespace quorl {

// With an anchor, the columns are those in which this row has residues; what others have beside
// them are insertions. 0 or less takes the anchor away. Rows without residues can't be anchors.
void AlnMgr2AnchorSeqAlign(SeqAlign* align, int32_t row);
int32_t AlnMgr2FindAnchor(const SeqAlign* align);  // kNone for none

// kNone when there is no such row, position or column; kNotInRow for a gap and for positions that
// are not aligned.
inline constexpr int32_t kNotInRow = -2;
int32_t AlnMgr2MapBioseqToSeqAlign(const SeqAlign* align, int32_t position, int32_t row);
int32_t AlnMgr2MapSeqAlignToBioseq(const SeqAlign* align, int32_t column, int32_t row);
int32_t AlnMgr2MapRowToRow(const SeqAlign* align, int32_t position, int32_t from_row,
                           int32_t to_row);

}  // namespace quorl
