/*
 * Aligns two sequences with affine gap costs by dynamic programming, keeping only cells whose
 * score lies within a drop-off of the best so far. The entry points turn their arguments into an
 * XDropProblem through make_problem and pass it to xdrop_align or xdrop_align_both_ways, which try
 * vector code where it applies and otherwise fall back on PlainAligner. The aligners work in the
 * cells and trace of a GapDPMemory, so one memory serves one alignment at a time. After a run with
 * traceback, xdrop_trace_back must read the trace before the next alignment forgets it.
 */
#include "search_core/extend/xdrop_align.h"

#include <algorithm>
#include <utility>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/xdrop_core.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

// One row after another, over the band of columns whose score is near enough to the best one.
// Declined pairs take a third score in each cell.
template <XDropMode kMode, bool kDeclines = false>
class PlainAligner {
 public:
  PlainAligner(const XDropProblem& problem, GapDPMemory* memory)
      : problem_(problem), memory_(*memory), cells_(memory->cells), declined_(memory->declined) {
    // The cost of opening alone: a first gap letter at 12 and further ones at 1 give 11.
    gap_open_ = problem.gap_first - problem.gap_next;
  }

  // One array of cells does for all rows: cells_[k] holds the previous row's scores until the loop
  // reaches column k, and this row's afterwards. What column k + 1 needs from the previous row is
  // therefore carried along in `diagonal` and `declined` before the cell is overwritten.
  XDropResult run() {
    XDropResult result{};
    fill_first_row();
    int32_t first = 0;  // the band, its end exclusive
    for (int32_t row = 1; row <= problem_.row_count && first < band_end_; ++row) {
      uint8_t* trace = nullptr;
      if constexpr (kMode == XDropMode::kTraceback) {
        // Reserves for the widest this row can get, the band plus a gap leading out of it. Only
        // the bytes up to the final band end are taken after the row.
        trace = memory_.state_list.reserve(size_t(band_end_ - first + problem_.longest_gap() + 3));
        memory_.trace_rows.push_back({trace, first});
      }
      const int32_t row_first = first;
      const bool row_gaps = kMode != XDropMode::kRestricted || row % kRestrictedMultiple == 0;
      const int32_t* scores = problem_.rows.scores_of(row, &copied_row_);
      int32_t diagonal = kGapMinusInfinity;
      int32_t row_gap = kGapMinusInfinity;
      [[maybe_unused]] int32_t declined = kGapMinusInfinity;
      int32_t last_live = first;

      for (int32_t k = first; k < band_end_; ++k) {
        // Cell k looks up the letter of column k + 1, because its old score plus that pair is the
        // diagonal score of the next cell. At k = column_count this reads one letter past the
        // stretch, which must be readable; the sum is then not used.
        const uint8_t letter = problem_.columns[problem_.column_step * (k + 1)];
        if constexpr (kMode == XDropMode::kTraceback) {
          // Gives up at once, with the best result so far and an incomplete trace, so the caller
          // must not trace back.
          if (letter == kFenceCode) {
            result.fence_hit = true;
            return result;
          }
        }
        GapDPCell& cell = cells_[k];
        const int32_t next_diagonal = cell.best + scores[letter];
        const bool column_gaps = kMode != XDropMode::kRestricted || k % kRestrictedMultiple == 0;
        int32_t score = diagonal;
        uint8_t op = OpSub;
        uint8_t column_gap_continues = kTraceColumnGapContinues;
        uint8_t row_gap_continues = kTraceRowGapContinues;
        [[maybe_unused]] int32_t next_declined;
        if constexpr (kDeclines) {
          // Takes the previous row's value for the next column and clears the slot. A cell that
          // falls below the drop-off then passes no declined score on to the next row.
          next_declined = std::exchange(declined_[k], kGapMinusInfinity);
          if (score < declined) {
            score = declined;
            op = OpDeclined;
          }
          // A gap next to a declined pair goes on from the declined score, in which the opening
          // cost is already paid, so each of its letters costs only gap_next. The flag tells the
          // traceback which state the gap came from.
          if (cell.best_gap < declined) {
            cell.best_gap = declined;
            column_gap_continues = kTraceColumnGapAfterDecline;
          }
          if (row_gap < declined) {
            row_gap = declined;
            row_gap_continues = kTraceRowGapAfterDecline;
          }
        }
        // The comparisons are strict, so on equal scores the aligned pair wins over a gap, and a
        // column gap over a row gap.
        if (column_gaps && score < cell.best_gap) {
          score = cell.best_gap;
          op = OpIns;
        }
        if (row_gaps && score < row_gap) {
          score = row_gap;
          op = OpDel;
        }

        // With a best score of 40 and a drop-off of 15, a score of 25 stays and 24 is dropped.
        if (result.score - score > problem_.x_dropoff) {
          if (k == first) {
            // Dropped cells at the front leave the band for good. One further in must keep its
            // column, so its score is set to minus infinity instead.
            ++first;
          } else {
            cell.best = kGapMinusInfinity;
          }
        } else {
          last_live = k;
          // Only a higher score replaces the best, so among equal ones the first in row order
          // gives the end point.
          if (score > result.score) result = {score, row, k, false};
          if constexpr (kDeclines) {
            // Compares before the slot is overwritten: either the run of declined pairs goes on,
            // or a new one starts here and pays the opening cost.
            if (declined >= score - gap_open_) op |= kTraceDeclineContinues;
            declined_[k] = std::max(declined, score - gap_open_) - problem_.decline;
          }
          if (column_gaps && extend_gap(&cell.best_gap, score)) op |= column_gap_continues;
          if (row_gaps && extend_gap(&row_gap, score)) op |= row_gap_continues;
          cell.best = score;
        }
        if constexpr (kMode == XDropMode::kTraceback) trace[k - row_first] = op;
        diagonal = next_diagonal;
        if constexpr (kDeclines) declined = next_declined;
      }
      // Every cell was dropped, so no path can go on.
      if (first == band_end_) break;

      if (last_live < band_end_ - 1) {
        band_end_ = last_live + 1;
      } else {
        // A gap may lead out of the band. Without gaps in this row, what the diagonal would have
        // given stands in for it.
        int32_t score = row_gaps ? row_gap : diagonal;
        // Each added cell lies one gap letter further. If the best score is 40, the drop-off 15,
        // the last cell 38 and the gap costs 12 and then 1, row_gap is 26 here: cells with 26 and
        // 25 are added, and 24 ends the loop.
        while (score >= result.score - problem_.x_dropoff && band_end_ <= problem_.column_count) {
          if constexpr (kMode == XDropMode::kTraceback) trace[band_end_ - row_first] = OpDel;
          add_cell({score, score - problem_.gap_first}, score - gap_open_ - problem_.decline);
          score -= problem_.gap_next;
        }
      }
      if constexpr (kMode == XDropMode::kTraceback) {
        memory_.state_list.take(size_t(band_end_ - row_first));
      }
      // One dead cell past the end lets the next row reach that column by the diagonal. Without
      // it, the band could grow to the right only through gaps.
      if (band_end_ <= problem_.column_count) {
        add_cell({kGapMinusInfinity, kGapMinusInfinity});
      }
    }
    return result;
  }

 private:
  // The better of going on with the gap and opening one here; true when it goes on.
  bool extend_gap(int32_t* gap, int32_t score) const {
    // With costs of 12 and 1, a gap at 20 in a cell scoring 30 goes on with 19, as opening a new
    // one gives only 18. A tie counts as going on, and the trace flags rely on the same answer.
    const int32_t continued = *gap - problem_.gap_next;
    const int32_t opened = score - problem_.gap_first;
    *gap = std::max(continued, opened);
    return continued >= opened;
  }

  // Appends at the band's end. Resizing may move the arrays, so no reference to a cell may be held
  // across this call. The arrays are never shrunk, and old contents do no harm because a cell is
  // written here before the band reaches it.
  void add_cell(GapDPCell cell, [[maybe_unused]] int32_t declined = kGapMinusInfinity) {
    const auto at = static_cast<size_t>(band_end_++);
    if (at >= cells_.size()) cells_.resize(2 * at + 100);
    cells_[at] = cell;
    if constexpr (kDeclines) {
      if (at >= declined_.size()) declined_.resize(cells_.size());
      declined_[at] = declined;
    }
  }

  // A gap from the start point on, as far as it may fall.
  void fill_first_row() {
    // With gap costs of 12 and 1 and a drop-off of 15, the row gets 0, -12, -13, -14 and -15, so
    // band_end_ becomes 5.
    band_end_ = 0;
    add_cell({0, -problem_.gap_first}, -problem_.decline_at_start);
    for (int32_t score = -problem_.gap_first;
         band_end_ <= problem_.column_count && score >= -problem_.x_dropoff;
         score -= problem_.gap_next) {
      add_cell({score, score - problem_.gap_first}, score - problem_.gap_first - problem_.decline);
    }
    // Row 0 needs its own trace entry, since xdrop_trace_back uses the row number as index into
    // trace_rows. In this row a path can only go back along the gap, hence OpDel throughout.
    if constexpr (kMode == XDropMode::kTraceback) {
      uint8_t* trace = memory_.state_list.reserve(size_t(band_end_));
      std::fill_n(trace, band_end_, uint8_t{OpDel});
      memory_.state_list.take(size_t(band_end_));
      memory_.trace_rows.push_back({trace, 0});
    }
  }

  const XDropProblem& problem_;
  XDropRows::Copy copied_row_;
  GapDPMemory& memory_;
  std::vector<GapDPCell>& cells_;
  std::vector<int32_t>& declined_;
  int32_t gap_open_;
  int32_t band_end_;
};

// The operation that ends in a cell, where the path leaves it with `op`.
int32_t operation_before(int32_t op, uint8_t byte) {
  // A cell's byte holds the operation of its best score, plus flags for the gaps and declined runs
  // that leave it. If the path leaves by a gap that was already open, the flag decides, not the
  // best score. Without a matching flag the gap was opened here, from the best score.
  switch (op) {
    case OpDel:
      if (byte & kTraceRowGapContinues) return OpDel;
      if (byte & kTraceRowGapAfterDecline) return OpDeclined;
      break;
    case OpIns:
      if (byte & kTraceColumnGapContinues) return OpIns;
      if (byte & kTraceColumnGapAfterDecline) return OpDeclined;
      break;
    case OpDeclined:
      if (byte & kTraceDeclineContinues) return OpDeclined;
      break;
  }
  return byte & kTraceOperation;
}

// Walking backward, columns start at B + N with step -1, so index 1 is B[N - 1], the letter
// nearest the start point. Position-specific rows count back from M in the same way, so
// query_offset matters only forward, and a backward stretch must begin at query position 0.
XDropProblem make_problem(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N,
                          const QUORL_GapAlignStruct& gap_align,
                          const QuorlScoringParameters& score_params, int32_t query_offset,
                          bool reversed, bool reverse_sequence) {
  const PairScores& scores = gap_align.scores;
  XDropProblem problem;
  if (scores.by_position) {
    const bool backward = reversed || reverse_sequence;
    problem.rows = {scores.rows,
                    nullptr,
                    backward ? M : query_offset,
                    backward ? -1 : 1,
                    scores.short_rows ? XDropRows::kShortPositions : XDropRows::kPositions,
                    scores.short_rows};
  } else {
    problem.rows = {scores.rows, A, reverse_sequence ? M : 0, reverse_sequence ? -1 : 1,
                    XDropRows::kLetters};
  }
  problem.row_count = M;
  problem.columns = reverse_sequence ? B + N : B;
  problem.column_step = reverse_sequence ? -1 : 1;
  problem.column_count = N;
  problem.gap_first = score_params.gap_open + score_params.gap_extend;
  problem.gap_next = score_params.gap_extend;
  // The drop-off is at least the cost of a one-letter gap: a setting of 7 with costs of 11 and 1
  // is raised to 12. Otherwise the first row could hold no gap at all.
  problem.x_dropoff = std::max(gap_align.gap_x_dropoff, problem.gap_first);
  return problem;
}

}  // namespace

XDropResult xdrop_align(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory) {
  XDropResult result{};
  // An empty side gives score 0 and offsets 0. The old trace stays in memory, but tracing back
  // from (0, 0) reads none of it.
  if (problem.row_count < 1 || problem.column_count < 1) return result;
  // Declined pairs are handled by the plain aligner alone. It has no restricted form with them, so
  // kRestricted runs the full aligner here.
  if (problem.declines()) {
    memory->forget_trace();
    return mode == XDropMode::kScore
               ? PlainAligner<XDropMode::kScore, true>(problem, memory).run()
               : PlainAligner<XDropMode::kTraceback, true>(problem, memory).run();
  }
  if (xdrop_align_in_vectors(problem, mode, memory, &result)) return result;
  return xdrop_align_plain(problem, mode, memory);
}

// Tries narrow cells first, as more of them fit in a vector. False means that `result` is not to
// be used and the caller must align by other means.
bool xdrop_align_in_vectors([[maybe_unused]] const XDropProblem& problem,
                            [[maybe_unused]] XDropMode mode, [[maybe_unused]] GapDPMemory* memory,
                            [[maybe_unused]] XDropResult* result) {
#ifdef __x86_64__
  if (usable_instructions < Instructions::kAvx2 || !problem.rows.are_wide()) return false;
  if (xdrop_align_bytes_avx2(problem, mode, memory, result)) return true;
  // Restricted alignments stay with AVX2, because xdrop_align_words_avx512 treats every mode but
  // kScore as traceback.
  const bool widest =
      usable_instructions >= Instructions::kAvx512 && mode != XDropMode::kRestricted;
  return widest ? xdrop_align_words_avx512(problem, mode, memory, result)
                : xdrop_align_words_avx2(problem, mode, memory, result);
#else
  return false;
#endif
}

// Both sides are tried together in the widest vectors first. If that is declined, or the problems
// don't qualify, each side is aligned by itself.
XDropBothWays xdrop_align_both_ways(const XDropProblem& left, const XDropProblem& right,
                                    GapDPMemory* memory) {
#ifdef __x86_64__
  if (left.rows.are_wide() && !left.declines() && !right.declines()) {
    XDropBothWays result;
    if (usable_instructions >= Instructions::kAvx512 &&
        xdrop_both_ways_avx512(left, right, memory, &result)) {
      return result;
    }
    if (usable_instructions >= Instructions::kAvx2 &&
        xdrop_both_ways_avx2(left, right, memory, &result)) {
      return result;
    }
  }
#endif
  return {xdrop_align(left, XDropMode::kScore, memory),
          xdrop_align(right, XDropMode::kScore, memory)};
}

XDropResult xdrop_align_plain(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory) {
  // Rows left by an earlier or abandoned run would shift trace_rows, whose index must equal the
  // row number.
  memory->forget_trace();
  switch (mode) {
    case XDropMode::kScore:
      return PlainAligner<XDropMode::kScore>(problem, memory).run();
    case XDropMode::kRestricted:
      return PlainAligner<XDropMode::kRestricted>(problem, memory).run();
    default:
      return PlainAligner<XDropMode::kTraceback>(problem, memory).run();
  }
}

// Walks from the end point to (0, 0). OpDel uses up a column only, OpIns a row only, and the other
// operations one of each. Starting with OpSub makes the first step take the end cell's own best
// operation.
void xdrop_trace_back(const XDropResult& end, const GapDPMemory& memory,
                      GapPrelimEditBlock* edit_block) {
  int32_t row = end.row;
  int32_t column = end.column;
  int32_t op = OpSub;
  while (row > 0 || column > 0) {
    const GapTraceRow& trace = memory.trace_rows[static_cast<size_t>(row)];
    op = operation_before(op, trace.bytes[column - trace.first_column]);
    if (op != OpDel) --row;
    if (op != OpIns) --column;
    GapPrelimEditBlockAdd(edit_block, op, 1);
  }
}

int32_t ALIGN_EX(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N, int32_t* a_offset,
                 int32_t* b_offset, GapPrelimEditBlock* edit_block, QUORL_GapAlignStruct* gap_align,
                 const QuorlScoringParameters* score_params, int32_t query_offset, bool reversed,
                 bool reverse_sequence, bool* fence_hit) {
  const XDropResult result = xdrop_align(
      make_problem(A, B, M, N, *gap_align, *score_params, query_offset, reversed, reverse_sequence),
      XDropMode::kTraceback, &gap_align->dp);
  *a_offset = result.row;
  *b_offset = result.column;
  // The flag is only ever set here, so the caller must clear it beforehand. The score and offsets
  // are those of the best cell before the fence, and edit_block gets nothing.
  if (result.fence_hit) {
    if (fence_hit) *fence_hit = true;
  } else {
    xdrop_trace_back(result, gap_align->dp, edit_block);
  }
  return result.score;
}

// With `score_only`, neither edit_block nor fence_hit is touched.
int32_t Quorl_SemiGappedAlign(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N,
                              int32_t* a_offset, int32_t* b_offset, bool score_only,
                              GapPrelimEditBlock* edit_block, QUORL_GapAlignStruct* gap_align,
                              const QuorlScoringParameters* score_params, int32_t query_offset,
                              bool reversed, bool reverse_sequence, bool* fence_hit) {
  if (!score_only) {
    return ALIGN_EX(A, B, M, N, a_offset, b_offset, edit_block, gap_align, score_params,
                    query_offset, reversed, reverse_sequence, fence_hit);
  }
  const XDropResult result = xdrop_align(
      make_problem(A, B, M, N, *gap_align, *score_params, query_offset, reversed, reverse_sequence),
      XDropMode::kScore, &gap_align->dp);
  *a_offset = result.row;
  *b_offset = result.column;
  return result.score;
}

XDropBothWays align_both_ways(const uint8_t* query, const uint8_t* subject, int32_t q, int32_t s,
                              int32_t query_length, int32_t subject_length,
                              QUORL_GapAlignStruct* gap_align,
                              const QuorlScoringParameters& score_params) {
  // The left side takes q + 1 and s + 1 letters and so includes the start pair; the right one
  // begins after it. For a query of 100 letters and q = 40 that is 41 and 59 rows.
  // Position-specific scores need no query letters, so `query` may be null and is then not offset.
  const XDropProblem left =
      make_problem(query, subject, q + 1, s + 1, *gap_align, score_params, q, false, true);
  const XDropProblem right =
      make_problem(query ? query + q : nullptr, subject + s, query_length - q - 1,
                   subject_length - s - 1, *gap_align, score_params, q, false, false);
  return xdrop_align_both_ways(left, right, &gap_align->dp);
}

int32_t s_RestrictedGappedAlign(const uint8_t* A, const uint8_t* B, int32_t M, int32_t N,
                                int32_t* a_offset, int32_t* b_offset,
                                QUORL_GapAlignStruct* gap_align,
                                const QuorlScoringParameters* score_params, int32_t query_offset,
                                bool reverse_sequence) {
  const XDropResult result = xdrop_align(
      make_problem(A, B, M, N, *gap_align, *score_params, query_offset, false, reverse_sequence),
      XDropMode::kRestricted, &gap_align->dp);
  *a_offset = result.row;
  *b_offset = result.column;
  return result.score;
}

int32_t s_QuorlAlignPackedNucl(const uint8_t* query, const uint8_t* subject, int32_t query_length,
                               int32_t subject_length, int32_t* query_covered,
                               int32_t* subject_covered, QUORL_GapAlignStruct* gap_align,
                               const QuorlScoringParameters* score_params, bool reverse_sequence) {
  // The subject takes the place of A, so the offsets are swapped back below. The rows are replaced
  // because make_problem describes one letter a byte. Forward they start at 3, so row 1 reads base
  // 4, the first one in byte 1.
  XDropProblem problem = make_problem(subject, query, subject_length, query_length, *gap_align,
                                      *score_params, 0, false, reverse_sequence);
  // Forward, the first base is that of the byte after the start point's.
  problem.rows = {gap_align->score_block->matrix, subject, reverse_sequence ? subject_length : 3,
                  reverse_sequence ? -1 : 1, XDropRows::kPackedBases};
  const XDropResult result = xdrop_align(problem, XDropMode::kScore, &gap_align->dp);
  *subject_covered = result.row;
  *query_covered = result.column;
  return result.score;
}

}  // namespace quorl
