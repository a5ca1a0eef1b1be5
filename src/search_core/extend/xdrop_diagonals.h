// X-drop extensions with a lane for each diagonal.
//
// The live cells of a row lie close together, so one or two registers hold them all from row to
// row, and the pairs of the next row are a plain addition. Both halves of an extension are done in
// turn, row by row, since neither keeps the processor busy alone: each step waits for the one
// before it. Only with a traceback is one half done at a time. A half that needs more lanes than it
// has goes on with twice as many or, if that is not enough, in the blocks of the other vector
// forms. The result is that of all forms of the aligner.
//
// The longest wait is that for gaps in the row, which concern all lanes. But few cells need to open
// one. Behind a column gap it is no better than before it. And behind a single pair that follows
// another row gap, it is no better than a longer gap before the pair of the column where it ends,
// unless that pair scores less by more than it costs to open a gap. So gaps open from what the last
// row had without its own gaps, and only in rows with such pairs from all that it had.
//
// Each set of instructions has a file of its own, which includes this one. There QUORL_XDROP marks
// functions that use them, and QUORL_XDROP_INLINE those that become part of others.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <limits>
#include <type_traits>

#include "search_core/engine/residue_codes.h"
#include "search_core/extend/xdrop_core.h"

namespace quorl {
namespace {

constexpr uint8_t kNoLetter = kScoredLetters;
constexpr int32_t kRowSize = 32;

// `Lanes` is a row of cells and what can be done with it.
template <class Lanes>
struct Costs {
  using Cells = Lanes::Cells;
  Cells gap_first, gap_next, dropoff;
  // Measured against a line that falls like a gap, gaps keep their height. From the score of a cell
  // to the gap that it opens, and from that to the score of the cell that it leads to:
  Cells to_line, from_line;
  Cells common_pair;        // higher ones may be worth a row gap on both sides
  int32_t gap_over_64;      // what it costs to cross as many lanes
  int32_t lowest, highest;  // where the best score must lie at the start of a row
};

// What both halves begin with: costs, and a gap from the start point on as the first row.
template <class Lanes>
struct Start {
  using Cell = Lanes::Cell;
  static constexpr int32_t kLanes = Lanes::kCount;

  Costs<Lanes> costs;
  Lanes::Cells cells, column_gaps;
  int32_t row_length;
  bool fits;

  QUORL_XDROP explicit Start(const XDropProblem& problem) {
    const XDropRange range(problem, std::numeric_limits<Cell>::max(), Lanes::kHighestScore, kLanes);
    fits = range.fits && problem.gap_next > 0 &&
           (problem.x_dropoff - problem.gap_first) / problem.gap_next < Lanes::kLongestGap;
    if (!fits) return;
    alignas(64) std::array<Cell, kLanes> to, from, first_row;
    first_row.fill(Lanes::kDead);
    first_row[Lanes::kMiddle] = static_cast<Cell>(range.lowest);
    for (int32_t i = 0; i < kLanes; ++i) {
      to[i] = static_cast<Cell>(i * problem.gap_next - problem.gap_first);
      from[i] = static_cast<Cell>(problem.gap_next - i * problem.gap_next);
    }
    int32_t lane = Lanes::kMiddle;
    for (int32_t score = -problem.gap_first; score >= -problem.x_dropoff;
         score -= problem.gap_next) {
      first_row[++lane] = static_cast<Cell>(range.lowest + score);
    }
    costs = {Lanes::all(problem.gap_first),
             Lanes::all(problem.gap_next),
             Lanes::all(problem.x_dropoff),
             Lanes::load(to.data()),
             Lanes::load(from.data()),
             Lanes::all(Lanes::kDead),
             64 * problem.gap_next,
             range.lowest,
             range.highest};
    row_length = lane - Lanes::kMiddle + 1;
    column_gaps = Lanes::subtract(Lanes::load(first_row.data()), costs.gap_first);
    // As in the other forms no pair follows the last cell of that row.
    first_row[lane] = Lanes::kDead;
    cells = Lanes::load(first_row.data());
  }
};

// The letters of the columns in the order of the extension, copied as far as its rows have come,
// with room for the lanes that lie before the first column and behind the last one.
struct ColumnLetters {
  const uint8_t* of;  // the letter of column k is of[k]
  int32_t end;        // of the copied ones
  bool has_gaps;      // among them, which score much less than all others

  static constexpr int32_t kBefore = 128;
  static constexpr int32_t kStep = 64;

  static ColumnLetters none(const XDropProblem& problem, GapDPMemory* memory) {
    std::vector<uint8_t>& copied = memory_for(problem, memory);
    if (copied.empty()) copied.resize(1024, kNoLetter);  // nothing is ever copied to its start
    return {copied.data() + kBefore, 1, false};
  }
  // At least those before column `end`.
  [[gnu::noinline]] static ColumnLetters more(ColumnLetters letters, const XDropProblem& problem,
                                              int32_t end, GapDPMemory* memory) {
    std::vector<uint8_t>& copied = memory_for(problem, memory);
    do {
      const auto used = static_cast<size_t>(kBefore + letters.end);
      if (copied.size() < used + kStep) copied.resize(2 * used + kStep);
      uint8_t* const to = copied.data() + used;
      copy_step(problem, letters.end, to);
      letters.end += kStep;
      letters.has_gaps |= std::memchr(to, 0, kStep) != nullptr;
    } while (letters.end < end);
    letters.of = copied.data() + kBefore;
    return letters;
  }
  // Whether a fence is among those from column `first` on or right behind the last column.
  bool have_fence(const XDropProblem& problem, int32_t first) const {
    const int32_t behind = problem.column_count + 1;
    return std::memchr(of + first, kFenceCode, static_cast<size_t>(end - first)) ||
           (behind < end && problem.columns[problem.column_step * behind] == kFenceCode);
  }

 private:
  static std::vector<uint8_t>& memory_for(const XDropProblem& problem, GapDPMemory* memory) {
    return memory->letters[problem.column_step > 0];
  }
  static void copy_step(const XDropProblem& problem, int32_t first, uint8_t* to) {
    const int32_t count = std::clamp(problem.column_count + 1 - first, 0, kStep);
    const uint8_t* const from = problem.columns + problem.column_step * first;
    if (problem.column_step > 0) {
      std::copy_n(from, count, to);
    } else {
      constexpr int32_t kWord = 8;
      int32_t i = 0;
      for (; i + kWord <= count; i += kWord) {
        uint64_t word;
        std::memcpy(&word, from - i - (kWord - 1), kWord);
        word = __builtin_bswap64(word);
        std::memcpy(to + i, &word, kWord);
      }
      for (; i < count; ++i) to[i] = *(from - i);
    }
    std::fill_n(to + count, kStep - count, kNoLetter);
  }
};

// How many lanes lie below and above those of a set, which has a bit for each lane.
template <class Bits>
int32_t zeros_below(Bits bits) {
  if constexpr (sizeof(Bits) == 8) {
    return std::countr_zero(bits);
  } else {
    const auto low = static_cast<uint64_t>(bits);
    return low != 0 ? std::countr_zero(low)
                    : 64 + std::countr_zero(static_cast<uint64_t>(bits >> 64));
  }
}
template <class Bits>
int32_t zeros_above(Bits bits) {
  if constexpr (sizeof(Bits) == 8) {
    return std::countl_zero(bits);
  } else {
    const auto high = static_cast<uint64_t>(bits >> 64);
    return high != 0 ? std::countl_zero(high) : 64 + std::countl_zero(static_cast<uint64_t>(bits));
  }
}

// A half in progress.
template <class Lanes, XDropMode kMode = XDropMode::kScore>
class Half {
 public:
  using Cell = Lanes::Cell;
  using Cells = Lanes::Cells;
  using Bits = Lanes::Bits;
  static constexpr int32_t kLanes = Lanes::kCount;
  using State = XDropState<Cell, kLanes>;

  QUORL_XDROP_INLINE Half(const XDropProblem& problem, const Start<Lanes>& start,
                          GapDPMemory* memory)
      : problem_(&problem),
        memory_(memory),
        letters_(ColumnLetters::none(problem, memory)),
        cells_(start.cells),
        plain_(start.cells),
        column_gaps_(start.column_gaps),
        best_(Lanes::all(start.costs.lowest)),
        row_at_(problem.rows.first),
        middle_(Lanes::kMiddle),
        base_(-start.costs.lowest) {
    if constexpr (kMode == XDropMode::kTraceback) {
      std::fill_n(new_trace_row(0, start.row_length), start.row_length, uint8_t{OpDel});
    }
  }
  // Goes on in the middle of twice as many lanes.
  QUORL_XDROP_INLINE Half(const XDropProblem& problem, const XDropState<Cell, kLanes / 2>& state,
                          const ColumnLetters& letters, GapDPMemory* memory)
      : problem_(&problem),
        memory_(memory),
        letters_(letters),
        cells_(Lanes::in_the_middle(state.best)),
        plain_(cells_),
        column_gaps_(Lanes::in_the_middle(state.best_gap)),
        best_(Lanes::all(state.best_score)),
        result_(state.result),
        row_(state.row),
        row_at_(problem.rows.first + problem.rows.step * state.row),
        middle_(state.row - state.first_column + kLanes / 4),
        base_(state.base) {}

  bool has_rows() const { return row_ < problem_->row_count && problem_->column_count > 0; }
  bool needs_more_lanes() const { return outgrown_; }
  bool is_stuck() const { return outgrown_ && row_ == 0; }  // and has to begin again
  ColumnLetters letters() const { return letters_; }

  // False when there is nothing more to do.
  template <class Rows>
  QUORL_XDROP_INLINE bool next_row(const Rows& rows, const Costs<Lanes>& costs) {
    const int32_t row = row_ + 1, first_column = row - middle_;
    if (first_column > last_ready_) [[unlikely]] {
      if (!copy_letters(first_column + kLanes)) return false;
    }
    const int32_t at = row_at_ + problem_->rows.step;
    const auto scores = rows.row(problem_->rows, at);
    const Cells pairs = Lanes::pairs(letters_.of + first_column, scores);
    if constexpr (!Rows::kAreKnown) highest_scores_ = Lanes::higher_scores(highest_scores_, scores);

    const Cells diagonal = Lanes::add(cells_, pairs);
    Cells opens = Lanes::add(plain_, pairs);
    if (!Rows::kAreKnown || Lanes::any(Lanes::above(pairs, costs.common_pair))) [[unlikely]] {
      opens = diagonal;
    }
    const Cells opened = Lanes::add(opens, costs.to_line);
    const Cells row_gap =
        Lanes::add(Lanes::highest_before(opened, costs.gap_over_64), costs.from_line);
    const Cells column_gap = Lanes::one_down(column_gaps_);
    const Cells plain = Lanes::higher(diagonal, column_gap);
    // Behind its best cell an extension goes on for long until all others are dropped.
    const bool rises = row - result_.row <= kUnsettled || Lanes::any(Lanes::above(plain, best_));
    // Each cell is held against the best one up to it. Gaps in the row only lose, so they don't
    // count for that.
    const Cells best = rises ? Lanes::best_up_to(plain, best_) : best_;
    const Cells limit = Lanes::subtract(best, costs.dropoff);
    const Cells score = Lanes::higher(plain, row_gap);
    const auto dropped = Lanes::above(limit, score);
    const Bits dropped_lanes = Lanes::bits(dropped);
    if ((dropped_lanes & kOuterLanes) != kOuterLanes) [[unlikely]] {
      return make_room(~dropped_lanes & kAllLanes);
    }
    row_ = row;
    row_at_ = at;
    cells_ = Lanes::drop(score, dropped);
    plain_ = plain;
    if constexpr (kMode == XDropMode::kTraceback) {
      Lanes::store_trace(new_trace_row(first_column, kLanes), diagonal, column_gap, row_gap, costs);
    }
    column_gaps_ = Lanes::higher(Lanes::subtract(column_gap, costs.gap_next),
                                 Lanes::subtract(score, costs.gap_first));
    if (rises) take_best(score, best, costs);
    return dropped_lanes != kAllLanes && row < problem_->row_count;
  }

  // Whether the pairs were as low as cells of this size need it, and the letters those that
  // common_pair holds for.
  template <class Rows>
  QUORL_XDROP_INLINE bool scores_fit(const Rows&) const {
    if constexpr (Rows::kAreKnown) return !letters_.has_gaps;
    return Lanes::are_up_to(highest_scores_, Lanes::kHighestScore);
  }
  QUORL_XDROP_INLINE XDropResult result() const {
    return {base_ + best(), result_.row, result_.column, false};
  }
  QUORL_XDROP_INLINE State state() const {
    State state{row_, row_ - middle_, {}, {}, base_, best(), result_};
    Lanes::store(state.best.data(), cells_);
    Lanes::store(state.best_gap.data(), column_gaps_);
    return state;
  }

 private:
  static constexpr int32_t kUnsettled = 10;  // rows in which the best score may well rise again
  static constexpr Bits kAllLanes = ~Bits{0} >> (8 * sizeof(Bits) - kLanes);
  // No cell there is ever live, so what moves in from outside can come from there.
  static constexpr Bits kOuterLanes = Bits{1} << (kLanes - 1) | 1;

  QUORL_XDROP_INLINE int32_t best() const { return Lanes::first(best_); }

  // Whether the best score rises is anybody's guess, so this is no branch.
  QUORL_XDROP_INLINE void take_best(const Cells& score, const Cells& best,
                                    const Costs<Lanes>& costs) {
    const Cells last_best = best_;
    best_ = Lanes::all_as_last(best);
    const auto rises = -static_cast<int32_t>(Lanes::bits(Lanes::above(best_, last_best)) & 1);
    const int32_t column = row_ - middle_ + zeros_below(Lanes::bits(Lanes::equal(score, best_)));
    result_.row ^= (result_.row ^ row_) & rises;
    result_.column ^= (result_.column ^ column) & rises;
    if (this->best() > costs.highest) [[unlikely]] {
      rebase(costs.lowest);
    }
  }

  // Where live cells reach an outer lane, the row is done again with the diagonals moved.
  QUORL_XDROP_INLINE bool make_room(Bits live) {
    live |= Lanes::bits(Lanes::above(cells_, Lanes::all(Lanes::kDead)));
    const int32_t above = zeros_above(live) - (8 * int32_t{sizeof(Bits)} - kLanes);
    const int32_t shift = (above - zeros_below(live)) / 2;  // upwards
    if (shift == 0) {
      outgrown_ = true;
      return false;
    }
    cells_ = plain_ = moved_up(cells_, shift);
    column_gaps_ = moved_up(column_gaps_, shift);
    middle_ += shift;
    return true;
  }
  // False when the subject may end before the alignment does, which is for the blocks to tell.
  QUORL_XDROP_INLINE bool copy_letters(int32_t end) {
    [[maybe_unused]] const int32_t first = letters_.end;
    letters_ = ColumnLetters::more(letters_, *problem_, end, memory_);
    last_ready_ = letters_.end - kLanes;
    if constexpr (kMode == XDropMode::kTraceback) {
      outgrown_ = letters_.have_fence(*problem_, first);
    }
    return !outgrown_;
  }
  QUORL_XDROP_INLINE uint8_t* new_trace_row(int32_t first_column, int32_t length) const {
    const auto bytes = static_cast<size_t>(length);
    uint8_t* const row = memory_->state_list.reserve(bytes);
    memory_->state_list.take(bytes);
    memory_->trace_rows.push_back({row, first_column});
    return row;
  }
  [[gnu::noinline]] QUORL_XDROP static Cells moved_up(Cells cells, int32_t lanes) {
    alignas(64) std::array<Cell, 3 * kLanes> row;
    row.fill(Lanes::kDead);
    Lanes::store(&row[kLanes], cells);
    return Lanes::load(&row[kLanes - lanes]);
  }

  // Moves the cells down, so that the best score can go on rising.
  QUORL_XDROP_INLINE void rebase(int32_t lowest) {
    const int32_t shift = std::min<int32_t>(best() - lowest, std::numeric_limits<Cell>::max());
    const Cells shifts = Lanes::all(shift);
    cells_ = Lanes::subtract(cells_, shifts);
    plain_ = Lanes::subtract(plain_, shifts);
    column_gaps_ = Lanes::subtract(column_gaps_, shifts);
    best_ = Lanes::subtract(best_, shifts);
    base_ += shift;
  }

  const XDropProblem* problem_;
  GapDPMemory* memory_;
  ColumnLetters letters_;
  Cells cells_;        // scores of the last row's cells, relative to base_
  Cells plain_;        // the same without gaps in that row
  Cells column_gaps_;  // of gaps that lead on from them to the next row
  Cells best_;
  Lanes::Scores highest_scores_ = {};  // by letter
  XDropResult result_{};
  int32_t row_ = 0;
  int32_t row_at_;                  // its letter or position
  int32_t last_ready_ = INT32_MIN;  // first column of the last row that has all letters
  int32_t middle_;                  // the lane of the start point's diagonal
  int32_t base_;
  bool outgrown_ = false;  // the next row needs more lanes
};

// The result of a half that needs more lanes.
template <class Lanes, class Rows, class State>
[[gnu::noinline]] QUORL_XDROP XDropResult go_on(const XDropProblem& problem, const Rows& rows,
                                                const Costs<Lanes>& costs, const State& state,
                                                ColumnLetters letters, GapDPMemory* memory) {
  if constexpr (std::is_void_v<typename Lanes::Twice>) {
    return xdrop_go_on(problem, state, memory);
  } else {
    using Wide = Lanes::Twice;
    const Costs<Wide> wide_costs = Wide::twice(costs);
    Half<Wide> half(problem, state, letters, memory);
    while (half.next_row(rows, wide_costs)) continue;
    if (!half.scores_fit(rows)) return xdrop_align(problem, XDropMode::kScore, memory);
    if (half.needs_more_lanes()) return xdrop_go_on(problem, half.state(), memory);
    return half.result();
  }
}

template <class Lanes, class Rows>
QUORL_XDROP_INLINE XDropResult finish(const Half<Lanes>& half, const XDropProblem& problem,
                                      const Rows& rows, const Costs<Lanes>& costs,
                                      GapDPMemory* memory) {
  if (!half.scores_fit(rows) || half.is_stuck()) {
    return xdrop_align(problem, XDropMode::kScore, memory);
  }
  if (!half.needs_more_lanes()) return half.result();
  return go_on(problem, rows, costs, half.state(), half.letters(), memory);
}

template <class Rows>
QUORL_XDROP XDropBothWays align_halves(const Rows& rows, Start<typename Rows::Lanes>& start,
                                       const XDropProblem& left, const XDropProblem& right,
                                       GapDPMemory* memory) {
  if constexpr (Rows::kAreKnown) {
    start.costs.common_pair = Rows::Lanes::all(rows.highest_common_pair());
  }
  Half a(left, start, memory);
  Half b(right, start, memory);
  bool a_goes_on = a.has_rows(), b_goes_on = b.has_rows();
  while (a_goes_on && b_goes_on) {
    a_goes_on = a.next_row(rows, start.costs);
    b_goes_on = b.next_row(rows, start.costs);
  }
  while (a_goes_on) a_goes_on = a.next_row(rows, start.costs);
  while (b_goes_on) b_goes_on = b.next_row(rows, start.costs);
  return {finish(a, left, rows, start.costs, memory), finish(b, right, rows, start.costs, memory)};
}

// One half with its traceback; false when the blocks have to do it from the start.
template <class Rows>
QUORL_XDROP bool align_with_traceback(const Rows& rows, const Start<typename Rows::Lanes>& start,
                                      const XDropProblem& problem, GapDPMemory* memory,
                                      XDropResult* result) {
  Half<typename Rows::Lanes, XDropMode::kTraceback> half(problem, start, memory);
  while (half.next_row(rows, start.costs)) continue;
  if (!half.scores_fit(rows) || half.is_stuck()) return false;
  if (half.needs_more_lanes()) return xdrop_go_on_tracing(problem, half.state(), memory, result);
  *result = half.result();
  return true;
}

}  // namespace
}  // namespace quorl
