// X-drop extensions whose cells stay in registers.
//
// The live cells of a row lie close together, so one register holds 64 of them, or two where scores
// need two bytes. A lane stands for a diagonal, which makes the pairs of the next row a plain
// addition.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <limits>

#include "search_core/engine/avx512.h"
#include "search_core/extend/lane_sums_avx512.h"
#include "search_core/extend/xdrop_core.h"

namespace quorl {
namespace {

constexpr int32_t kLanes = 64;
constexpr int32_t kMiddle = kLanes / 2;
constexpr int8_t kDeadByte = std::numeric_limits<int8_t>::min();
constexpr int32_t kLetters = 28;  // that have scores
constexpr int32_t kRowSize = 32;

// No cell there is ever live, so what moves in from outside can come from there.
constexpr uint64_t kOuterLanes = 1ull << (kLanes - 1) | 1;

using Bytes = std::array<int8_t, kLanes>;

template <class ByteOfLane>
constexpr Bytes each_lane(const ByteOfLane& byte_of_lane) {
  Bytes bytes{};
  for (int32_t i = 0; i < kLanes; ++i) bytes[i] = static_cast<int8_t>(byte_of_lane(i));
  return bytes;
}
constexpr Bytes kNumbers = each_lane([](int32_t i) { return i; });
constexpr Bytes kBackwards = each_lane([](int32_t i) { return kLanes - 1 - i; });
constexpr Bytes kOneUp = each_lane([](int32_t i) { return std::max(i - 1, 0); });
constexpr Bytes kOneDown = each_lane([](int32_t i) { return std::min(i + 1, kLanes - 1); });
// The last lane of the quarter before, and of that before it.
constexpr Bytes kQuarterBefore = each_lane([](int32_t i) { return std::max(i / 16 * 16 - 1, 0); });
constexpr Bytes kTwoBefore = each_lane([](int32_t i) { return std::max(i / 16 * 16 - 17, 0); });

QUORL_AVX512_INLINE Vector load(const Bytes& bytes) { return _mm512_loadu_si512(bytes.data()); }
QUORL_AVX512_INLINE Vector all(int32_t value) {
  return _mm512_set1_epi8(static_cast<int8_t>(value));
}
QUORL_AVX512_INLINE Vector pick(const Bytes& lanes, Vector from) {
  return _mm512_permutexvar_epi8(load(lanes), from);
}

// Cells of a byte.
struct ByteCells {
  using Cell = int8_t;
  using Cells = Vector;
  static constexpr int32_t kHighestScore = kHighestByteScore;

  // Each lane as high as the highest up to it in its quarter of the vector.
  QUORL_AVX512_INLINE static Vector running_max_of_quarters(Vector v) {
    const Vector dead = all(kDeadByte);
    v = _mm512_max_epi8(v, _mm512_alignr_epi8(v, dead, 15));
    v = _mm512_max_epi8(v, _mm512_alignr_epi8(v, dead, 14));
    v = _mm512_max_epi8(v, _mm512_alignr_epi8(v, dead, 12));
    return _mm512_max_epi8(v, _mm512_alignr_epi8(v, dead, 8));
  }
  // The same in the whole vector.
  QUORL_AVX512_INLINE static Vector running_max(Vector v) {
    v = running_max_of_quarters(v);
    v = _mm512_max_epi8(v, pick(kQuarterBefore, v));
    return _mm512_max_epi8(v, pick(kTwoBefore, v));
  }
  // The highest of 32 lanes or more before each one: no gap is longer.
  QUORL_AVX512_INLINE static Vector highest_before(Vector v) {
    return highest_of_quarters_before(running_max_of_quarters(v));
  }
  QUORL_AVX512_INLINE static Vector highest_of_quarters_before(Vector v) {
    return _mm512_max_epi8(_mm512_max_epi8(pick(kQuarterBefore, v), pick(kTwoBefore, v)),
                           pick(kOneUp, v));
  }
  QUORL_AVX512_INLINE static Vector one_down(Vector v) { return pick(kOneDown, v); }
  QUORL_AVX512_INLINE static Vector move_up(Vector v, int32_t lanes) {
    return _mm512_permutexvar_epi8(_mm512_sub_epi8(load(kNumbers), all(lanes)), v);
  }
  QUORL_AVX512_INLINE static Vector all_as_last(Vector v) {
    return _mm512_permutexvar_epi8(all(kLanes - 1), v);
  }
  QUORL_AVX512_INLINE static int32_t first(Vector v) {
    return static_cast<int8_t>(_mm_cvtsi128_si32(_mm512_castsi512_si128(v)));
  }
  QUORL_AVX512_INLINE static uint64_t equal(Vector a, Vector b) {
    return _mm512_cmpeq_epi8_mask(a, b);
  }
  QUORL_AVX512_INLINE static Vector pairs(Vector letters, Vector row) {
    return _mm512_permutexvar_epi8(letters, row);
  }
};

// Cells of two bytes.
struct WordCells {
  using Cell = int16_t;
  using Cells = TwoVectors;
  static constexpr int32_t kHighestScore = kHighestWordScore;

  QUORL_AVX512_INLINE static TwoVectors running_max(const TwoVectors& v) {
    const Vector first = running_max_of_numbers(v.first);
    return {first, _mm512_max_epi16(running_max_of_numbers(v.second), last_of(first))};
  }
  QUORL_AVX512_INLINE static TwoVectors highest_before(const TwoVectors& v) {
    const auto [first, second] = running_max(v);
    return {shift_numbers_up(first, _mm512_set1_epi16(INT16_MIN)), shift_numbers_up(second, first)};
  }
  QUORL_AVX512_INLINE static TwoVectors one_down(const TwoVectors& v) { return move_up(v, -1); }
  // What moves in from outside is of no account.
  QUORL_AVX512_INLINE static TwoVectors move_up(const TwoVectors& v, int32_t lanes) {
    const Vector from =
        _mm512_sub_epi16(_mm512_cvtepi8_epi16(_mm512_castsi512_si256(load(kNumbers))),
                         _mm512_set1_epi16(static_cast<int16_t>(lanes)));
    return {_mm512_permutex2var_epi16(v.first, from, v.second),
            _mm512_permutex2var_epi16(v.second, from, v.first)};
  }
  QUORL_AVX512_INLINE static TwoVectors all_as_last(const TwoVectors& v) {
    const Vector last = last_of(v.second);
    return {last, last};
  }
  QUORL_AVX512_INLINE static int32_t first(const TwoVectors& v) {
    return static_cast<int16_t>(_mm_cvtsi128_si32(_mm512_castsi512_si128(v.first)));
  }
  QUORL_AVX512_INLINE static uint64_t equal(const TwoVectors& a, const TwoVectors& b) {
    return _mm512_kunpackd(_mm512_cmpeq_epi16_mask(a.second, b.second),
                           _mm512_cmpeq_epi16_mask(a.first, b.first));
  }
  QUORL_AVX512_INLINE static TwoVectors pairs(Vector letters, Vector row) {
    const Vector first = _mm512_cvtepu8_epi16(_mm512_castsi512_si256(letters));
    const Vector second = _mm512_cvtepu8_epi16(_mm512_extracti64x4_epi64(letters, 1));
    return {_mm512_permutexvar_epi16(first, row), _mm512_permutexvar_epi16(second, row)};
  }

 private:
  QUORL_AVX512_INLINE static Vector last_of(Vector v) {
    return _mm512_permutexvar_epi16(_mm512_set1_epi16(31), v);
  }
};

// Rows of the score matrix in bytes, with dead cells behind the letters.
class ByteRows {
 public:
  using Lanes = ByteCells;
  QUORL_AVX512 explicit ByteRows(const ScoreRows& scores) {
    Vector highest = _mm512_setzero_si512();
    for (int32_t letter = 0; letter < kLetters; ++letter) {
      const int32_t* const row = scores[letter];
      const Vector lower = _mm512_loadu_si512(row);
      const Vector upper = _mm512_mask_loadu_epi32(_mm512_set1_epi32(kDeadByte),
                                                   (1 << (kLetters - 16)) - 1, row + 16);
      highest = _mm512_max_epi32(highest, _mm512_max_epi32(lower, upper));
      const auto to = reinterpret_cast<__m128i*>(&rows_[letter * kRowSize]);
      _mm_store_si128(to, _mm512_cvtsepi32_epi8(lower));
      _mm_store_si128(to + 1, _mm512_cvtsepi32_epi8(upper));
    }
    fits_ = _mm512_reduce_max_epi32(highest) <= kHighestByteScore;
  }
  bool fits() const { return fits_; }
  // The scores of the row that stands there.
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    return _mm512_loadu_si512(&rows_[rows.letters[at] * kRowSize]);
  }

 private:
  alignas(kLanes) int8_t rows_[(kLetters + 1) * kRowSize];
  bool fits_;
};

// The same for scores by position, each of which is needed once.
struct PositionRows {
  using Lanes = ByteCells;
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    const int32_t* const row = rows.scores[static_cast<size_t>(at)];
    const Vector upper =
        _mm512_mask_loadu_epi32(_mm512_set1_epi32(kDeadByte), (1 << (kLetters - 16)) - 1, row + 16);
    return _mm512_castsi256_si512(_mm256_set_m128i(_mm512_cvtsepi32_epi8(upper),
                                                   _mm512_cvtsepi32_epi8(_mm512_loadu_si512(row))));
  }
};
struct WidePositionRows {
  using Lanes = WordCells;
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    const int32_t* const row = rows.scores[static_cast<size_t>(at)];
    const Vector upper =
        _mm512_mask_loadu_epi32(_mm512_set1_epi32(INT16_MIN), (1 << (kLetters - 16)) - 1, row + 16);
    return _mm512_inserti64x4(
        _mm512_castsi256_si512(_mm512_cvtsepi32_epi16(_mm512_loadu_si512(row))),
        _mm512_cvtsepi32_epi16(upper), 1);
  }
};

// What both halves have in common: costs, and a gap from the start point on as the first row.
template <class Lanes>
struct Start {
  using Cell = Lanes::Cell;
  using Cells = Lanes::Cells;
  using Sums = LaneSums<Cell>;
  static constexpr Cell kDead = std::numeric_limits<Cell>::min();

  Cells gap_first, gap_next, dropoff;
  // Measured against a line that falls like a gap, gaps keep their height. From the score of a cell
  // to the gap that it opens, and from that to the score of the cell that it leads to:
  Cells to_line, from_line;
  Cells cells, column_gaps;
  XDropRange range;
  bool fits;

  QUORL_AVX512 explicit Start(const XDropProblem& problem)
      : range(problem, std::numeric_limits<Cell>::max(), Lanes::kHighestScore, kLanes) {
    // Gaps must not be longer than what highest_before sees.
    fits = range.fits && problem.gap_next > 0 &&
           (problem.x_dropoff - problem.gap_first) / problem.gap_next < kLanes / 2 - 2;
    if (!fits) return;
    gap_first = Sums::all(problem.gap_first);
    gap_next = Sums::all(problem.gap_next);
    dropoff = Sums::all(problem.x_dropoff);
    alignas(Vector) std::array<Cell, kLanes> to, from, first_row;
    first_row.fill(kDead);
    first_row[kMiddle] = static_cast<Cell>(range.lowest);
    for (int32_t i = 0; i < kLanes; ++i) {
      to[i] = static_cast<Cell>(i * problem.gap_next - problem.gap_first);
      from[i] = static_cast<Cell>(problem.gap_next - i * problem.gap_next);
    }
    int32_t lane = kMiddle;
    for (int32_t score = -problem.gap_first; score >= -problem.x_dropoff;
         score -= problem.gap_next) {
      first_row[++lane] = static_cast<Cell>(range.lowest + score);
    }
    to_line = load_sums(to.data());
    from_line = load_sums(from.data());
    column_gaps = subtract(load_sums(first_row.data()), gap_first);
    // As in the other forms no pair follows the last cell of that row.
    first_row[lane] = kDead;
    cells = load_sums(first_row.data());
  }
};

// The letters of 64 columns. Lanes before the first one are dead whatever their letter.
template <int32_t kStep>
QUORL_AVX512_INLINE Vector letters_of(const XDropProblem& problem, int32_t first_column) {
  const int32_t before = std::clamp(1 - first_column, 0, kLanes);
  const int32_t count = std::clamp(problem.column_count + 1 - first_column, 0, kLanes);
  const Vector outside = all(kLetters);
  if constexpr (kStep > 0) {
    const uint64_t behind = before < kLanes ? ~0ull << before : 0;
    return _mm512_mask_loadu_epi8(outside, _bzhi_u64(~0ull, count) & behind,
                                  problem.columns + first_column);
  } else {
    const uint64_t inside = count > 0 ? ~0ull << (kLanes - count) : 0;
    return pick(kBackwards,
                _mm512_mask_loadu_epi8(outside, inside & (before < kLanes ? ~0ull >> before : 0),
                                       problem.columns - first_column - (kLanes - 1)));
  }
}

// An extension whose live cells need two registers of bytes, so that there are twice as many
// diagonals. It goes on from where one was not enough.
template <int32_t kStep>
class WideHalf {
 public:
  using Start = quorl::Start<ByteCells>;
  using State = XDropState<int8_t, 2 * kLanes>;

  QUORL_AVX512 WideHalf(const XDropProblem& problem, const Start& start,
                        const XDropState<int8_t>& state)
      : problem_(problem),
        start_(start),
        best_(all(state.best_score)),
        result_(state.result),
        row_(state.row),
        middle_(state.row - state.first_column),
        base_(state.base) {
    cells_[0] = load_sums(state.best.data());
    column_gaps_[0] = load_sums(state.best_gap.data());
    cells_[1] = column_gaps_[1] = all(kDeadByte);
    move_up(kMiddle);
  }

  // False when this many lanes are not enough, either.
  template <class Rows>
  QUORL_AVX512 bool run(const Rows& scores) {
    while (goes_on_ && row_ < problem_.row_count) next_row(scores);
    return !outgrown_;
  }
  QUORL_AVX512 bool scores_fit() const {
    return is_above(highest_pair_, all(kHighestByteScore)) == 0;
  }
  QUORL_AVX512 XDropResult result() const {
    XDropResult result = result_;
    result.score = base_ + best();
    return result;
  }
  QUORL_AVX512 State state() const {
    State state{row_, row_ - middle_, {}, {}, base_, best(), result_};
    for (int32_t i = 0; i < 2; ++i) {
      store_sums(&state.best[i * kLanes], cells_[i]);
      store_sums(&state.best_gap[i * kLanes], column_gaps_[i]);
    }
    return state;
  }

 private:
  // As Half::next_row. Here the other half doesn't fill the time in which a step waits for the one
  // before it, and a guess whether the best score rises is faster.
  template <class Rows>
  QUORL_AVX512_INLINE void next_row(const Rows& scores) {
    const int32_t row = row_ + 1, first_column = row - middle_;
    const Vector score_row = scores.row(problem_.rows, problem_.rows.first + kStep * row);
    const Vector one_above = _mm512_add_epi8(load(kNumbers), all(1));
    const Vector column_gap[2] = {
        _mm512_permutex2var_epi8(column_gaps_[0], one_above, column_gaps_[1]),
        ByteCells::one_down(column_gaps_[1])};
    Vector score[2], opened[2];
#pragma GCC unroll 2
    for (int32_t i = 0; i < 2; ++i) {
      const Vector pairs =
          ByteCells::pairs(letters_of<kStep>(problem_, first_column + i * kLanes), score_row);
      highest_pair_ = higher(highest_pair_, pairs);
      score[i] = higher(add(cells_[i], pairs), column_gap[i]);
      opened[i] = ByteCells::running_max_of_quarters(add(score[i], start_.to_line));
    }
    Vector best[2] = {best_, best_};
    const bool rises = (is_above(score[0], best_) | is_above(score[1], best_)) != 0;
    if (rises) {
      best[0] = ByteCells::running_max(higher(score[0], best_));
      best[1] = higher(ByteCells::running_max(score[1]), ByteCells::all_as_last(best[0]));
    }
    // Gaps that lead into the second register begin in the upper half of the first one.
    const Vector from_first =
        subtract(higher(ByteCells::all_as_last(opened[0]),
                        _mm512_permutexvar_epi8(all(kLanes - 1 - kLanes / 4), opened[0])),
                 all(kLanes * problem_.gap_next));
    const Vector row_gap[2] = {
        ByteCells::highest_of_quarters_before(opened[0]),
        higher(ByteCells::highest_of_quarters_before(opened[1]), from_first)};
    uint64_t live[2];
#pragma GCC unroll 2
    for (int32_t i = 0; i < 2; ++i) {
      score[i] = higher(score[i], add(row_gap[i], start_.from_line));
      live[i] = ~is_above(subtract(best[i], start_.dropoff), score[i]);
    }
    if (((live[0] & 1) | live[1] >> (kLanes - 1)) != 0) [[unlikely]] {
      make_room(live[0], live[1]);
      return;
    }
    row_ = row;
    goes_on_ = (live[0] | live[1]) != 0;
#pragma GCC unroll 2
    for (int32_t i = 0; i < 2; ++i) {
      cells_[i] = choose(all(kDeadByte), live[i], score[i]);
      column_gaps_[i] =
          higher(subtract(column_gap[i], start_.gap_next), subtract(score[i], start_.gap_first));
    }
    if (!rises) return;
    best_ = ByteCells::all_as_last(best[1]);
    const uint64_t first = ByteCells::equal(score[0], best_);
    const uint64_t second = ByteCells::equal(score[1], best_);
    result_.row = row;
    result_.column =
        first_column + (first != 0 ? std::countr_zero(first) : kLanes + std::countr_zero(second));
    if (this->best() > start_.range.highest) rebase();
  }

  QUORL_AVX512_INLINE int32_t best() const { return ByteCells::first(best_); }

  // Where live cells reach an outer lane, the row is done again with the diagonals moved.
  QUORL_AVX512 void make_room(uint64_t first, uint64_t second) {
    first |= is_above(cells_[0], all(kDeadByte));
    second |= is_above(cells_[1], all(kDeadByte));
    const int32_t below = first != 0 ? std::countr_zero(first) : kLanes + std::countr_zero(second);
    const int32_t above = second != 0 ? std::countl_zero(second) : kLanes + std::countl_zero(first);
    const int32_t shift = (above - below) / 2;
    outgrown_ = shift == 0;
    goes_on_ = !outgrown_;
    move_up(shift);
  }
  // By a register's lanes at most.
  QUORL_AVX512 void move_up(int32_t lanes) {
    alignas(Vector) std::array<int8_t, 4 * kLanes> row;
    row.fill(kDeadByte);
    for (Vector* pair : {cells_, column_gaps_}) {
      store_sums(&row[kLanes], pair[0]);
      store_sums(&row[2 * kLanes], pair[1]);
      pair[0] = _mm512_loadu_si512(&row[kLanes - lanes]);
      pair[1] = _mm512_loadu_si512(&row[2 * kLanes - lanes]);
    }
    middle_ += lanes;
  }

  // Moves the cells down, so that the best score can go on rising.
  QUORL_AVX512 void rebase() {
    const int32_t shift = std::min<int32_t>(best() - start_.range.lowest, INT8_MAX);
    for (Vector* lanes : {&cells_[0], &cells_[1], &column_gaps_[0], &column_gaps_[1], &best_}) {
      *lanes = subtract(*lanes, all(shift));
    }
    base_ += shift;
  }

  const XDropProblem& problem_;
  const Start& start_;
  Vector cells_[2], column_gaps_[2], best_;  // as in Half
  Vector highest_pair_ = all(0);
  XDropResult result_;
  int32_t row_;
  int32_t middle_;  // the lane of the start point's diagonal
  int32_t base_;
  bool goes_on_ = true;
  bool outgrown_ = false;  // the next row needs more lanes
};

}  // namespace
}  // namespace quorl
