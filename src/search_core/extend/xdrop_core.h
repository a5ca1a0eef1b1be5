// What the forms of the X-drop aligner share: an extension in one direction, whatever the sequences
// are and whichever way they are walked.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "search_core/hsp/edit_script.h"
#include "search_core/stats/score_table.h"

namespace quorl {

inline constexpr int32_t kScoredLetters = 28;  // the codes below have scores in a row

// The score row of each dynamic-programming row, counted from 1. A row stands for a letter, a base
// of a packed sequence, or a position with scores of its own; `at = first + step * row` tells
// which.
struct XDropRows {
  enum Kind { kLetters, kPackedBases, kPositions, kShortPositions };

  ScoreRows scores;
  const uint8_t* letters;  // not used by positions
  int32_t first;
  int32_t step;  // 1 forward, -1 backward
  Kind kind;
  ShortScoreRows short_scores = {};  // of kShortPositions, which have no others

  // Whether kScoredLetters scores can be read from each row.
  bool are_wide() const { return kind == kShortPositions || scores.stride >= kScoredLetters; }

  // The scores of a row, of kShortPositions and of all others.
  const int16_t* short_row(int32_t row) const { return short_scores[first + step * row]; }
  const int32_t* operator[](int32_t row) const { return of(first + step * row); }
  const int32_t* of(int32_t at) const {
    switch (kind) {
      case kLetters:
        return scores[letters[at]];
      case kPackedBases:
        return scores[(letters[at / 4] >> (6 - 2 * (at % 4))) & 3];
      default:
        return scores[static_cast<size_t>(at)];
    }
  }

  // For all kinds. The first one puts short scores into `copy`.
  using Copy = std::array<int32_t, ShortScoreRows::kStride>;
  const int32_t* scores_of(int32_t row, Copy* copy) const {
    if (kind != kShortPositions) return (*this)[row];
    std::copy_n(short_row(row), copy->size(), copy->data());
    return copy->data();
  }
  int32_t score(int32_t row, uint8_t letter) const {
    return kind == kShortPositions ? short_row(row)[letter] : (*this)[row][letter];
  }
};

enum class XDropMode {
  kScore,
  kRestricted,  // score only; gaps start only in rows and columns that are multiples of 10
  kTraceback,
};
inline constexpr int32_t kRestrictedMultiple = 10;

inline constexpr int32_t kNeverDeclined = 1 << 29;

struct XDropProblem {
  XDropRows rows;
  int32_t row_count;       // at least 1
  const uint8_t* columns;  // the letter of column k, from 1, is columns[column_step * k]
  int32_t column_step;
  int32_t column_count;  // at least 1
  int32_t gap_first;     // cost of a gap's first letter
  int32_t gap_next;      // cost of each further one
  int32_t x_dropoff;     // at least gap_first

  // What it costs to leave a pair unaligned, too much by default. The first pair of a run opens a
  // gap as well, which may go on behind the run. Not for kRestricted.
  int32_t decline = kNeverDeclined;
  int32_t decline_at_start = kNeverDeclined;  // all that the pair at the start point costs

  bool declines() const { return std::min(decline, decline_at_start) <= x_dropoff; }
  // Most columns that a gap can cross, or one more.
  int32_t longest_gap() const {
    return gap_next > 0 ? std::min(x_dropoff / gap_next + 1, column_count) : column_count;
  }
};

struct XDropResult {
  int32_t score;
  int32_t row;  // the cell with the best score, (0, 0) when nothing scores
  int32_t column;
  bool fence_hit;  // the subject ends before the alignment does
};

// Low enough to lose every comparison, high enough that adding a score cannot wrap around.
inline constexpr int32_t kGapMinusInfinity = -1073741824;

// One column of the row that was computed last.
struct GapDPCell {
  int32_t best;      // best score of an alignment that ends here
  int32_t best_gap;  // the same, ending with a letter of the first sequence against a gap
};

// Some columns of that row in a vector form, with their letters: as many as a vector has cells, of
// a byte or two. Scores are relative to a base that follows the best score, so that they fit.
struct alignas(64) GapDPBlock {
  uint8_t best[64];
  uint8_t best_gap[64];
  uint8_t letters[64];
};

// Where the best score must lie at the start of a row, so that cells of a small type hold all that
// matters: a dropped cell stays below the limit whatever the next pair scores, and no sum passes
// the type's highest number.
struct XDropRange {
  int32_t lowest = 0;
  int32_t highest = 0;
  bool fits = false;

  XDropRange(const XDropProblem& problem, int32_t highest_cell, int32_t highest_score,
             int32_t lanes) {
    if (problem.x_dropoff > highest_cell || problem.gap_next > highest_cell / lanes) return;
    lowest = highest_score + problem.x_dropoff - highest_cell;
    highest =
        highest_cell - highest_score - std::max(lanes * problem.gap_next - problem.gap_first, 0);
    fits = highest - lowest >= 2 * highest_score;
  }
};

// The highest score of a pair that cells of a byte and of two are used for.
inline constexpr int32_t kHighestByteScore = 20;
inline constexpr int32_t kHighestWordScore = 8000;

// An alignment behind one of its rows, in cells of a byte or two: all its live ones are among them.
template <class Cell, size_t kCount = 64>
struct XDropState {
  int32_t row;           // at least 1
  int32_t first_column;  // of the first cell, and may lie before the sequence
  alignas(64) std::array<Cell, kCount> best, best_gap;  // as in GapDPCell, relative to base
  int32_t base;
  int32_t best_score;  // relative to it, too
  XDropResult result;  // where that is
};

// The traceback bytes of one row, from `first_column` on.
struct GapTraceRow {
  const uint8_t* bytes;
  int32_t first_column;
};

// What the aligner keeps between alignments, so that it need not ask for memory each time.
struct GapDPMemory {
  std::vector<GapDPCell> cells;
  std::vector<int32_t> declined;  // by column, best score that ends with a declined pair
  std::vector<GapDPBlock> blocks;
  std::array<std::vector<uint8_t>, 2> letters;  // of columns that are walked backward and forward
  std::vector<GapTraceRow> trace_rows;
  GapStateList state_list;  // the traceback bytes themselves

  void forget_trace() {
    trace_rows.clear();
    state_list.purge();
  }
};

// How the score of a cell came about, one byte a cell: the operation and whether the gaps that lead
// on from it continue an older one, or follow a declined pair that ends here.
inline constexpr uint8_t kTraceOperation = 7;
inline constexpr uint8_t kTraceDeclineContinues = 8;
inline constexpr uint8_t kTraceRowGapContinues = 16;
inline constexpr uint8_t kTraceRowGapAfterDecline = 32;
inline constexpr uint8_t kTraceColumnGapContinues = 64;
inline constexpr uint8_t kTraceColumnGapAfterDecline = 128;

// The best alignment from the start point on. After kTraceback, xdrop_trace_back has its
// operations.
XDropResult xdrop_align(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory);
// Adds the operations from the best cell back to the start point.
void xdrop_trace_back(const XDropResult& end, const GapDPMemory& memory,
                      GapPrelimEditBlock* edit_block);

// The scores of both halves of an extension, the left one backward.
struct XDropBothWays {
  XDropResult left, right;
};
XDropBothWays xdrop_align_both_ways(const XDropProblem& left, const XDropProblem& right,
                                    GapDPMemory* memory);

// ---- The forms of the aligner, which these two choose from

XDropResult xdrop_align_plain(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory);
// With the best vectors of the processor; false where it has none or the scores are too large.
bool xdrop_align_in_vectors(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory,
                            XDropResult* result);

#ifdef __x86_64__
// All of them need wide rows and no declined pairs, and give false for scores that are too large.
// With cells of a byte, and of two.
bool xdrop_align_bytes_avx2(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory,
                            XDropResult* result);
bool xdrop_align_words_avx2(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory,
                            XDropResult* result);
bool xdrop_align_words_avx512(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory,
                              XDropResult* result);  // not for kRestricted
bool xdrop_both_ways_avx2(const XDropProblem& left, const XDropProblem& right, GapDPMemory* memory,
                          XDropBothWays* result);
bool xdrop_both_ways_avx512(const XDropProblem& left, const XDropProblem& right,
                            GapDPMemory* memory, XDropBothWays* result);
// One half with a traceback in the same way, for scores that need cells of two bytes.
bool xdrop_one_way_avx512(const XDropProblem& problem, GapDPMemory* memory, XDropResult* result);

// Goes on with an alignment that needs only the score, with AVX2 or AVX-512 instructions.
XDropResult xdrop_go_on(const XDropProblem& problem, const XDropState<int8_t, 64>& state,
                        GapDPMemory* memory);
XDropResult xdrop_go_on(const XDropProblem& problem, const XDropState<int8_t, 128>& state,
                        GapDPMemory* memory);
XDropResult xdrop_go_on(const XDropProblem& problem, const XDropState<int16_t>& state,
                        GapDPMemory* memory);
// The same for one with a traceback, false where the scores are too large.
bool xdrop_go_on_tracing(const XDropProblem& problem, const XDropState<int16_t, 96>& state,
                         GapDPMemory* memory, XDropResult* result);
#endif

}  // namespace quorl
