// What the forms of the X-drop aligner share: an extension in one direction, whatever the sequences
// are and whichever way they are walked.
#pragma once

#include <cstdint>

#include "search_core/extend/gap_workspace.h"

namespace quorl {

// The score row of each dynamic-programming row, counted from 1. A row stands for a letter, a base
// of a packed sequence, or a position with scores of its own; `first + step * row` tells which.
struct XDropRows {
  enum Kind { kLetters, kPackedBases, kPositions };

  ScoreRows scores;
  const uint8_t* letters;  // not used by positions
  int32_t first;
  int32_t step;  // 1 forward, -1 backward
  Kind kind;

  const int32_t* operator[](int32_t row) const {
    const int32_t at = first + step * row;
    switch (kind) {
      case kLetters:
        return scores[letters[at]];
      case kPackedBases:
        return scores[(letters[at / 4] >> (6 - 2 * (at % 4))) & 3];
      default:
        return scores[static_cast<size_t>(at)];
    }
  }
};

enum class XDropMode {
  kScore,
  kRestricted,  // score only; gaps start only in rows and columns that are multiples of 10
  kTraceback,
};
inline constexpr int32_t kRestrictedMultiple = 10;

struct XDropProblem {
  XDropRows rows;
  int32_t row_count;       // at least 1
  const uint8_t* columns;  // the letter of column k, from 1, is columns[column_step * k]
  int32_t column_step;
  int32_t column_count;  // at least 1
  int32_t gap_first;     // cost of a gap's first letter
  int32_t gap_next;      // cost of each further one
  int32_t x_dropoff;     // at least gap_first
};

struct XDropResult {
  int32_t score;
  int32_t row;  // the cell with the best score, (0, 0) when nothing scores
  int32_t column;
  bool fence_hit;  // the subject ends before the alignment does
};

// How the score of a cell came about, one byte a cell: the operation and whether the gaps that lead
// on from it continue an older one.
inline constexpr uint8_t kTraceOperation = 7;
inline constexpr uint8_t kTraceRowGapContinues = 16;
inline constexpr uint8_t kTraceColumnGapContinues = 64;

// The alignment on machines with AVX2 instructions. False when the scores may exceed 16 bits; then
// nothing is found.
bool xdrop_align_avx2(const XDropProblem& problem, XDropMode mode, QUORL_GapAlignStruct* gap_align,
                      XDropResult* result);
// The same with plain instructions, for all other cases.
XDropResult xdrop_align_plain(const XDropProblem& problem, XDropMode mode,
                              QUORL_GapAlignStruct* gap_align);

// After either: adds the operations from the best cell back to the start point.
void xdrop_trace_back(const XDropResult& end, const QUORL_GapAlignStruct& gap_align,
                      GapPrelimEditBlock* edit_block);

}  // namespace quorl
