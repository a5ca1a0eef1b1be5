// Reads a row of an indexed alignment piece by piece: runs of residues that follow each other on
// the sequence, and gaps.
//
//   AlnMsg2 message{.from_aln = 0, .row_num = 1};
//   while (AlnMgr2GetNextAlnBit(align, &message)) use(message.from_row, message.to_row);
#pragma once

#include <cstdint>
#include <vector>

#include "align/index/index_records.h"
#include "align/span.h"

namespace quorl {

// What a row has next to a piece that no column shows.
struct AlnInterrupt {
  int32_t insertlen = 0;     // residues where the anchor row has a gap
  int32_t unalignedlen = 0;  // residues that nobody aligns
  bool empty() const { return insertlen == 0 && unalignedlen == 0; }
};

struct AlnMsg2 {
  int32_t from_aln = 0;  // the columns that are wanted
  int32_t to_aln = -1;   // inclusive; -1 for the last one, which it becomes
  int32_t row_num = 1;

  // The answer.
  int32_t from_row = 0, to_row = -1;  // positions, or the columns of a gap
  uint8_t strand = STRAND_UNKNOWN;
  bool is_gap = false;
  AlnInterrupt left_interrupt = {}, right_interrupt = {};  // as the alignment runs
  int32_t length() const { return to_row - from_row + 1; }

  int32_t real_from = kNone;  // where the next piece begins; kNone before the first one
};

// False behind the last column, and when there is no such row or column.
bool AlnMgr2GetNextAlnBit(const SeqAlign* align, AlnMsg2* message);

// The parts of an interruption, in the direction of the alignment.
struct InterruptPart {
  Span range;  // positions
  bool is_insertion;
};
// Behind a column, up to the next one in which the row has residues or a gap.
std::vector<InterruptPart> AlnMgr2GetInterruptInfo(const SeqAlign* align, int32_t row,
                                                   int32_t column);

}  // namespace quorl
