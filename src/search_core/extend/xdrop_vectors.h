// The X-drop aligner with many columns at a time.
//
// It gives what the plain form gives, to the last traceback operation on an alignment's path. What
// makes that possible: a score below the drop-off limit can never come back above it, because gaps
// only lose and the limit only rises. So it does not matter how gaps go on from dropped cells, and
// a row's gaps can be found by a prefix scan. Only the dropping itself depends on the order of the
// cells, in the few blocks where the best score rises.
//
// Each set of instructions has a file of its own, which includes this one. There QUORL_XDROP marks
// functions that use them, and QUORL_XDROP_INLINE those that become part of others.
#pragma once

#include <algorithm>
#include <cstring>
#include <limits>

#include "search_core/engine/residue_codes.h"
#include "search_core/extend/xdrop_core.h"

namespace quorl {
namespace {

// `Lanes` is a vector of cells, one for each column, and what can be done with it.
template <XDropMode kMode, class Lanes>
class VectorAligner {
 public:
  VectorAligner(const XDropProblem& problem, GapDPMemory* memory)
      : problem_(problem),
        memory_(*memory),
        blocks_(memory->blocks),
        range_(problem, kHighest, Lanes::kHighestScore, kLanes),
        longest_gap_(problem.longest_gap()),
        base_(-range_.lowest),
        best_(range_.lowest) {}

  // False when the cells cannot hold the scores.
  QUORL_XDROP bool run(XDropResult* result) {
    if (!range_.fits) return false;
    fill_first_row();
    return fill_rows(1, result);
  }
  // The same from behind a row on.
  template <class State>
  QUORL_XDROP bool go_on(const State& state, XDropResult* result) {
    if (!range_.fits) return false;
    const int32_t first = std::max(state.first_column, 0);
    const int32_t end = std::min(state.first_column + static_cast<int32_t>(state.best.size()),
                                 problem_.column_count + 1);
    first_block_ = ready_ = first / kLanes;
    prepare_blocks(end - 1);
    for (int32_t column = first; column < end; ++column) {
      GapDPBlock& block = blocks_[static_cast<size_t>(column / kLanes)];
      const auto from = static_cast<size_t>(column - state.first_column);
      cells(block.best)[column % kLanes] = state.best[from];
      cells(block.best_gap)[column % kLanes] = state.best_gap[from];
      if (state.best[from] != kDead) last_live_ = column;
    }
    base_ = state.base;
    best_ = state.best_score;
    result_ = state.result;
    return fill_rows(state.row + 1, result);
  }

 private:
  using Vector = typename Lanes::Vector;
  using Cell = typename Lanes::Cell;
  using Scores = typename Lanes::Scores;
  static constexpr int32_t kLanes = sizeof(Vector) / sizeof(Cell);
  static constexpr int32_t kHighest = std::numeric_limits<Cell>::max();
  static constexpr Cell kDead = std::numeric_limits<Cell>::min();

  // What all rows have in common.
  struct Costs {
    Vector gap_first, gap_next, gap_over_block, dropoff;
    // Measured against a line that falls like a gap, gaps keep their height. From the score of a
    // cell to the gap that it opens, and from that to the score of the cell that it leads to:
    Vector to_line, from_line;
  };
  QUORL_XDROP_INLINE Costs costs() const {
    const int32_t first = problem_.gap_first, next = problem_.gap_next;
    alignas(Vector) Cell to_line[kLanes], from_line[kLanes];
    for (int32_t i = 0; i < kLanes; ++i) {
      to_line[i] = static_cast<Cell>(i * next - first);
      from_line[i] = static_cast<Cell>(next - i * next);
    }
    return {Lanes::all(first),         Lanes::all(next),
            Lanes::all(kLanes * next), Lanes::all(problem_.x_dropoff),
            Lanes::load(to_line),      Lanes::load(from_line)};
  }

  QUORL_XDROP bool fill_rows(int32_t first_row, XDropResult* result) {
    const Costs costs = this->costs();
    for (int32_t row = first_row; row <= problem_.row_count; ++row) {
      const int32_t last_column =
          row == 1 ? last_live_ : std::min(last_live_ + 1, problem_.column_count);
      prepare_blocks(std::min(last_column + 1, problem_.column_count));
      if (kMode == XDropMode::kTraceback && fence_column_ <= last_column + 1) {
        result_.fence_hit = true;
        break;
      }
      const Scores scores = problem_.rows.kind == XDropRows::kShortPositions
                                ? Scores(problem_.rows.short_row(row))
                                : Scores(problem_.rows[row]);
      if (scores.too_high) return false;
      const bool row_gaps = kMode != XDropMode::kRestricted || row % kRestrictedMultiple == 0;
      if (!(row_gaps ? fill_row<true>(row, last_column, scores, costs)
                     : fill_row<false>(row, last_column, scores, costs))) {
        break;
      }
      if (best_ > range_.highest) rebase();
    }
    result_.score = base_ + best_;
    *result = result_;
    return true;
  }

  static Cell* cells(uint8_t* bytes) { return reinterpret_cast<Cell*>(bytes); }

  static bool has_column_gaps(int32_t column) {
    return kMode != XDropMode::kRestricted || column % kRestrictedMultiple == 0;
  }
  // Scalar access to one cell, for the first two rows.
  void set_cell(int32_t column, int32_t score) {
    GapDPBlock& block = blocks_[static_cast<size_t>(column / kLanes)];
    cells(block.best)[column % kLanes] = static_cast<Cell>(score - base_);
    if (has_column_gaps(column)) {
      const int32_t gap = std::max(score - base_ - problem_.gap_first, int32_t{kDead});
      cells(block.best_gap)[column % kLanes] = static_cast<Cell>(gap);
    }
  }

  // Makes the blocks up to a column ready: no live cells yet, and a copy of the letters, which need
  // not have anything readable around them.
  void prepare_blocks(int32_t column) {
    while (ready_ <= column / kLanes) [[unlikely]] prepare_block();
  }
  [[gnu::noinline]] void prepare_block() {
    const int32_t count = problem_.column_count;
    if (blocks_.size() <= static_cast<size_t>(ready_)) {
      blocks_.resize(2 * static_cast<size_t>(ready_) + 16);
    }
    GapDPBlock& block = blocks_[static_cast<size_t>(ready_)];
    std::fill_n(cells(block.best), kLanes, kDead);
    std::fill_n(cells(block.best_gap), kLanes, kDead);
    const int32_t begin = ready_++ * kLanes;
    const int32_t from = std::max(begin, 1);
    const int32_t to = std::min(begin + kLanes - 1, count);
    if (from > begin || to < begin + kLanes - 1) std::fill_n(block.letters, kLanes, uint8_t{0});
    for (int32_t k = from; k <= to; ++k) {
      block.letters[k - begin] = problem_.columns[problem_.column_step * k];
    }
    if constexpr (kMode == XDropMode::kTraceback) {
      const auto* fence = static_cast<const uint8_t*>(
          std::memchr(block.letters, kFenceCode, static_cast<size_t>(kLanes)));
      if (fence) {
        fence_column_ =
            std::min(fence_column_, begin + static_cast<int32_t>(fence - block.letters));
      }
      if (to == count && problem_.columns[problem_.column_step * (count + 1)] == kFenceCode) {
        fence_column_ = std::min(fence_column_, count + 1);
      }
    }
  }

  void fill_first_row() {
    prepare_blocks(0);
    set_cell(0, 0);
    last_live_ = 0;
    for (int32_t score = -problem_.gap_first;
         last_live_ < problem_.column_count && score >= -problem_.x_dropoff;
         score -= problem_.gap_next) {
      prepare_blocks(++last_live_);
      set_cell(last_live_, score);
      first_row_end_score_ = score;
    }
    if constexpr (kMode == XDropMode::kTraceback) {
      const auto bytes = static_cast<size_t>(last_live_ + 1);
      uint8_t* trace = memory_.state_list.reserve(bytes);
      std::fill_n(trace, bytes, uint8_t{OpDel});
      memory_.state_list.take(bytes);
      memory_.trace_rows.push_back({trace, 0});
    }
  }

  // The columns from first_block_ to last_column, and further as far as a gap leads. False when no
  // cell is live.
  template <bool kRowGaps>
  QUORL_XDROP_INLINE bool fill_row(int32_t row, int32_t last_column, const Scores& scores,
                                   const Costs& costs) {
    const Vector dead = Lanes::all(kDead);
    const Vector lane = Lanes::lane_numbers();
    Vector best = Lanes::all(best_);
    Vector limit = Lanes::subtract(best, costs.dropoff);

    Vector left_block = dead;  // the previous row's scores, one block to the left
    Vector gap_before = dead;  // the best gap that leads into the block, see below
    int32_t first_live_block = -1;
    int32_t last_live = 0;

    uint8_t* trace = nullptr;
    uint8_t* trace_start = nullptr;
    if constexpr (kMode == XDropMode::kTraceback) {
      trace = trace_start = memory_.state_list.reserve(
          static_cast<size_t>(last_column - first_block_ * kLanes + longest_gap_ + 3 * kLanes));
      memory_.trace_rows.push_back({trace, first_block_ * kLanes});
    }

    for (int32_t at = first_block_;; ++at) {
      const int32_t begin = at * kLanes;
      GapDPBlock& block = blocks_[static_cast<size_t>(at)];

      const Vector above = Lanes::load(block.best);
      Vector diagonal = Lanes::shift_up(above, left_block);
      left_block = above;
      if (row == 1) {
        // The first row has no cell past its end from which the diagonal could go on.
        const auto past_end =
            Lanes::greater(lane, Lanes::all(std::min(last_column - begin, kLanes)));
        diagonal = Lanes::select(diagonal, dead, past_end);
      }
      diagonal = Lanes::add(diagonal, scores.of(block.letters));
      const Vector column_gap = Lanes::load(block.best_gap);
      Vector score = Lanes::max(diagonal, column_gap);
      const Vector without_row_gap = score;
      Vector row_gap = dead;
      if constexpr (kRowGaps) {
        const Vector opened = Lanes::running_max(Lanes::add(score, costs.to_line));
        row_gap =
            Lanes::add(Lanes::max(Lanes::shift_up(opened, dead), gap_before), costs.from_line);
        gap_before = Lanes::subtract(Lanes::max(Lanes::broadcast_last(opened), gap_before),
                                     costs.gap_over_block);
        score = Lanes::max(score, row_gap);
      }
      if (begin + kLanes > problem_.column_count) {
        const auto past_end = Lanes::greater(lane, Lanes::all(problem_.column_count - begin));
        score = Lanes::select(score, dead, past_end);
      }

      if (Lanes::any(Lanes::greater(score, best))) {
        // Each cell is held against the best one up to it.
        const Vector running = Lanes::running_max(Lanes::max(score, best));
        best = Lanes::broadcast_last(running);
        result_.row = row;
        result_.column = begin + Lanes::first(Lanes::equal(score, best));
        limit = Lanes::subtract(running, costs.dropoff);
      }
      const auto dropped = Lanes::greater(limit, score);
      limit = Lanes::subtract(best, costs.dropoff);

      const Vector opened = Lanes::subtract(score, costs.gap_first);
      const Vector continued = Lanes::subtract(column_gap, costs.gap_next);
      Vector next_column_gap = Lanes::max(continued, opened);
      if constexpr (kMode == XDropMode::kRestricted) {
        next_column_gap = Lanes::select(dead, next_column_gap, Lanes::restricted_columns(begin));
      }
      Lanes::store(block.best_gap, next_column_gap);
      Lanes::store(block.best, Lanes::select(score, dead, dropped));
      if (const int32_t last = Lanes::last_outside(dropped); last >= 0) {
        if (first_live_block < 0) first_live_block = at;
        last_live = begin + last;
      }

      if constexpr (kMode == XDropMode::kTraceback) {
        const auto takes_column_gap = Lanes::greater(column_gap, diagonal);
        const auto takes_row_gap = Lanes::greater(row_gap, without_row_gap);
        const auto column_opens = Lanes::greater(opened, continued);
        const auto row_opens = Lanes::greater(opened, Lanes::subtract(row_gap, costs.gap_next));
        static_assert(OpDel == 0);
        Vector cell = Lanes::select(Lanes::all(OpSub), Lanes::all(OpIns), takes_column_gap);
        cell = Lanes::clear(cell, takes_row_gap);
        cell = Lanes::unite(cell, Lanes::clear(Lanes::all(kTraceColumnGapContinues), column_opens));
        cell = Lanes::unite(cell, Lanes::clear(Lanes::all(kTraceRowGapContinues), row_opens));
        Lanes::store_trace(trace, cell);
        trace += kLanes;
      }

      const int32_t next = begin + kLanes;
      if (next > last_column) {
        if (!kRowGaps || next > problem_.column_count ||
            Lanes::any(Lanes::greater(limit, Lanes::add(gap_before, costs.gap_next)))) {
          break;
        }
        prepare_blocks(next);
      }
    }

    best_ = Lanes::first_cell(best);
    if constexpr (kMode == XDropMode::kTraceback) {
      memory_.state_list.take(static_cast<size_t>(trace - trace_start));
    }
    if (first_live_block < 0) return false;
    if (kMode == XDropMode::kRestricted && row == 1 && last_live == last_column) {
      last_live = extend_restricted_row(last_column);
    }
    first_block_ = first_live_block;
    last_live_ = last_live;
    return true;
  }

  // Without row gaps the first row goes on with what the diagonal would have given past its end.
  int32_t extend_restricted_row(int32_t last_column) {
    int32_t column = last_column;
    if (column == problem_.column_count) return column;
    const uint8_t letter = problem_.columns[problem_.column_step * (column + 1)];
    for (int32_t score = first_row_end_score_ + problem_.rows.score(1, letter);
         column < problem_.column_count && score >= base_ + best_ - problem_.x_dropoff;
         score -= problem_.gap_next) {
      prepare_blocks(++column);
      set_cell(column, score);
    }
    return column;
  }

  // Moves the cells down, so that the best score can go on rising.
  QUORL_XDROP void rebase() {
    const int32_t shift = std::min(best_ - range_.lowest, kHighest);
    const Vector shifts = Lanes::all(shift);
    for (int32_t at = first_block_; at < ready_; ++at) {
      GapDPBlock& block = blocks_[static_cast<size_t>(at)];
      for (uint8_t* bytes : {block.best, block.best_gap}) {
        Lanes::store(bytes, Lanes::subtract(Lanes::load(bytes), shifts));
      }
    }
    base_ += shift;
    best_ -= shift;
  }

  const XDropProblem& problem_;
  GapDPMemory& memory_;
  std::vector<GapDPBlock>& blocks_;
  const XDropRange range_;
  const int32_t longest_gap_;
  XDropResult result_{};
  int32_t ready_ = 0;        // blocks that are ready for use
  int32_t first_block_ = 0;  // the first one with a live cell
  int32_t last_live_ = 0;    // the last column with one
  int32_t base_;             // what the scores of the cells are relative to
  int32_t best_;             // best score, relative to it
  int32_t first_row_end_score_ = 0;
  int32_t fence_column_ = INT32_MAX;
};

}  // namespace
}  // namespace quorl
