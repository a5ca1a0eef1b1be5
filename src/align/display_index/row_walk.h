// Reads a row of an indexed alignment piece by piece.
//
//   AlnMsg message{.from_aln = 0, .to_aln = 59, .row_num = 1};
//   while (AlnMgrGetNextAlnBit(align, &message)) use(message.piece);
#pragma once

#include <cstdint>

#include "align/display_index/child_rows.h"

namespace quorl {

struct AlnMsg {
  int32_t from_aln = 0;           // the columns that are wanted
  int32_t to_aln = -1;            // inclusive; -1 for the last one, which it becomes
  const SeqId* row_id = nullptr;  // names the row when there is no number
  int32_t row_num = kNone;
  RowPiece piece = {};        // the answer
  int32_t next_from = kNone;  // where the next piece begins; kNone before the first one
};

// False behind the last column, and when there is no such row or column.
bool AlnMgrGetNextAlnBit(SeqAlign* align, AlnMsg* message);
// The same over the columns of a segment, counted from 1; then the message is ready for another.
bool AlnMgrGetNthAlignedSegInNthRow(SeqAlign* align, AlnMsg* message, int32_t segment);

// The lengths of the aligned blocks and, below 0 or 0, of the unaligned stretches between them. The
// state is 0 before the first call.
bool AlnMgrGetNextLengthBit(SeqAlign* align, int32_t* length, int32_t* state);

}  // namespace quorl
