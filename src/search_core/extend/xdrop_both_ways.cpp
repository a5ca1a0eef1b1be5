// Both halves of an extension, row by row in turn, since neither keeps the processor busy alone:
// each step of a row waits for the one before it.
//
// A half that needs more lanes than it has goes on with twice as many or, if that is not enough, in
// the blocks of the other vector forms. The result is that of all forms of the aligner.
#include <algorithm>
#include <bit>
#include <limits>
#include <type_traits>

#include "search_core/engine/instructions.h"
#include "search_core/extend/xdrop_core.h"

namespace quorl {
namespace {

XDropBothWays align_in_turn(const XDropProblem& left, const XDropProblem& right,
                            GapDPMemory* memory) {
  return {xdrop_align(left, XDropMode::kScore, memory),
          xdrop_align(right, XDropMode::kScore, memory)};
}

}  // namespace
}  // namespace quorl

#ifdef __x86_64__
#include "search_core/extend/xdrop_registers_avx512.h"

namespace quorl {
namespace {

template <int32_t kStep, class Lanes>
class Half {
 public:
  using Cell = Lanes::Cell;
  using Cells = Lanes::Cells;
  using Sums = LaneSums<Cell>;
  using Start = quorl::Start<Lanes>;

  QUORL_AVX512 Half(const XDropProblem& problem, const Start& start)
      : problem_(problem),
        cells_(start.cells),
        column_gaps_(start.column_gaps),
        best_(Sums::all(start.range.lowest)),
        base_(-start.range.lowest),
        goes_on_(problem.row_count > 0 && problem.column_count > 0) {}

  bool goes_on() const { return goes_on_; }

  template <class Rows>
  QUORL_AVX512_INLINE void next_row(const Rows& scores, const Start& start) {
    const int32_t row = row_ + 1;
    const Cells pairs = Lanes::pairs(letters_of<kStep>(problem_, row - middle_),
                                     scores.row(problem_.rows, problem_.rows.first + kStep * row));
    highest_pair_ = higher(highest_pair_, pairs);
    const Cells column_gap = Lanes::one_down(column_gaps_);
    Cells score = higher(add(cells_, pairs), column_gap);
    // Behind its best cell an extension goes on for long until all others are dropped.
    const bool rises = row - result_.row <= kUnsettled || is_above(score, best_) != 0;
    // Each cell is held against the best one up to it. Gaps in the row only lose, so they don't
    // count for that.
    const Cells best = rises ? Lanes::running_max(higher(score, best_)) : best_;
    const Cells row_gap = Lanes::highest_before(add(score, start.to_line));
    score = higher(score, add(row_gap, start.from_line));
    const uint64_t live = ~is_above(subtract(best, start.dropoff), score);
    if ((live & kOuterLanes) != 0) [[unlikely]] {
      make_room(live);
      return;
    }
    row_ = row;
    cells_ = choose(Sums::all(kDead), live, score);
    column_gaps_ = higher(subtract(column_gap, start.gap_next), subtract(score, start.gap_first));
    goes_on_ = live != 0 && row < problem_.row_count;
    if (rises) take_best(score, best, start);
  }

  template <class Rows>
  QUORL_AVX512 XDropResult finish(const Rows& scores, const Start& start,
                                  GapDPMemory* memory) const {
    if (is_above(highest_pair_, Sums::all(Lanes::kHighestScore)) != 0) {
      return xdrop_align(problem_, XDropMode::kScore, memory);
    }
    if (outgrown_) {
      XDropState<Cell> state{row_, row_ - middle_, {}, {}, base_, best(), result_};
      store_sums(state.best.data(), cells_);
      store_sums(state.best_gap.data(), column_gaps_);
      if constexpr (std::is_same_v<Lanes, ByteCells>) {
        WideHalf<kStep> wide(problem_, start, state);
        const bool is_enough = wide.run(scores);
        if (!wide.scores_fit()) return xdrop_align(problem_, XDropMode::kScore, memory);
        return is_enough ? wide.result() : xdrop_go_on(problem_, wide.state(), memory);
      } else {
        return xdrop_go_on(problem_, state, memory);
      }
    }
    XDropResult result = result_;
    result.score = base_ + best();
    return result;
  }

 private:
  static constexpr Cell kDead = Start::kDead;
  static constexpr int32_t kUnsettled = 10;  // rows in which the best score may well rise again

  QUORL_AVX512_INLINE int32_t best() const { return Lanes::first(best_); }

  // Whether the best score rises is anybody's guess, so this is no branch.
  QUORL_AVX512_INLINE void take_best(const Cells& score, const Cells& best, const Start& start) {
    const Cells last_best = best_;
    best_ = Lanes::all_as_last(best);
    const auto rises = -static_cast<int32_t>(is_above(best_, last_best) & 1);
    const int32_t column = row_ - middle_ + std::countr_zero(Lanes::equal(score, best_));
    result_.row ^= (result_.row ^ row_) & rises;
    result_.column ^= (result_.column ^ column) & rises;
    if (this->best() > start.range.highest) rebase(start.range.lowest);
  }

  // Where live cells reach an outer lane, the row is done again with the diagonals moved.
  QUORL_AVX512 void make_room(uint64_t live) {
    live |= is_above(cells_, Sums::all(kDead));
    const int32_t shift = (std::countl_zero(live) - std::countr_zero(live)) / 2;  // upwards
    if (shift == 0) {
      goes_on_ = false;
      outgrown_ = true;
      return;
    }
    const uint64_t inside = shift > 0 ? ~0ull << shift : ~0ull >> -shift;
    const Cells dead = Sums::all(kDead);
    cells_ = choose(dead, inside, Lanes::move_up(cells_, shift));
    column_gaps_ = choose(dead, inside, Lanes::move_up(column_gaps_, shift));
    middle_ += shift;
  }

  // Moves the cells down, so that the best score can go on rising.
  QUORL_AVX512 void rebase(int32_t lowest) {
    const int32_t shift = std::min<int32_t>(best() - lowest, std::numeric_limits<Cell>::max());
    const Cells shifts = Sums::all(shift);
    cells_ = subtract(cells_, shifts);
    column_gaps_ = subtract(column_gaps_, shifts);
    best_ = subtract(best_, shifts);
    base_ += shift;
  }

  const XDropProblem& problem_;
  Cells cells_;        // scores of the last row's cells, relative to base_
  Cells column_gaps_;  // of gaps that lead on from them to the next row
  Cells best_;
  Cells highest_pair_ = Sums::all(0);
  XDropResult result_{};
  int32_t row_ = 0;
  int32_t middle_ = kMiddle;  // the lane of the start point's diagonal
  int32_t base_;
  bool goes_on_;
  bool outgrown_ = false;  // the next row needs more lanes
};

template <class Rows>
QUORL_AVX512 XDropBothWays align(const Rows& scores, const Start<typename Rows::Lanes>& start,
                                 const XDropProblem& left, const XDropProblem& right,
                                 GapDPMemory* memory) {
  Half<-1, typename Rows::Lanes> a(left, start);
  Half<1, typename Rows::Lanes> b(right, start);
  while (a.goes_on() && b.goes_on()) {
    a.next_row(scores, start);
    b.next_row(scores, start);
  }
  while (a.goes_on()) a.next_row(scores, start);
  while (b.goes_on()) b.next_row(scores, start);
  return {a.finish(scores, start, memory), b.finish(scores, start, memory)};
}

}  // namespace

XDropBothWays xdrop_align_both_ways(const XDropProblem& left, const XDropProblem& right,
                                    GapDPMemory* memory) {
  const XDropRows& rows = left.rows;
  if (usable_instructions >= Instructions::kAvx512 && rows.scores.stride >= kLetters &&
      !left.declines() && !right.declines()) {
    const Start<ByteCells> start(left);
    if (rows.kind == XDropRows::kPositions) {
      if (start.fits) return align(PositionRows(), start, left, right, memory);
      const Start<WordCells> wide_start(left);
      if (wide_start.fits) return align(WidePositionRows(), wide_start, left, right, memory);
    }
    if (start.fits && rows.kind == XDropRows::kLetters) {
      const ByteRows scores(rows.scores);
      if (scores.fits()) return align(scores, start, left, right, memory);
    }
  }
  return align_in_turn(left, right, memory);
}

}  // namespace quorl

#else

namespace quorl {

XDropBothWays xdrop_align_both_ways(const XDropProblem& left, const XDropProblem& right,
                                    GapDPMemory* memory) {
  return align_in_turn(left, right, memory);
}

}  // namespace quorl

#endif
