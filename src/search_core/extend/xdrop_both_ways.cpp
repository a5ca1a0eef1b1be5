// Both halves of an extension, row by row in turn, since neither keeps the processor busy alone:
// each step of a row waits for the one before it.
//
// The live cells of a row lie close together, so one register holds 64 of them, or two where scores
// need two bytes. A lane stands for a diagonal, which makes the pairs of the next row a plain
// addition. A half that needs more lanes goes on in the blocks of the other vector forms.
// Everything else is as in the other forms of the aligner, and so is the result.
#include <algorithm>
#include <array>
#include <bit>
#include <limits>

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
#include "search_core/engine/avx512.h"
#include "search_core/extend/lane_sums_avx512.h"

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
    v = running_max_of_quarters(v);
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
    const Cells pairs = Lanes::pairs(letters(row - middle_),
                                     scores.row(problem_.rows, problem_.rows.first + kStep * row));
    highest_pair_ = higher(highest_pair_, pairs);
    const Cells column_gap = Lanes::one_down(column_gaps_);
    Cells score = higher(add(cells_, pairs), column_gap);
    // Each cell is held against the best one up to it. Gaps in the row only lose, so they don't
    // count for that.
    const Cells best = Lanes::running_max(higher(score, best_));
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

    // Whether the best score rises is anybody's guess, so this is no branch.
    const Cells last_best = best_;
    best_ = Lanes::all_as_last(best);
    const auto rises = -static_cast<int32_t>(is_above(best_, last_best) & 1);
    const int32_t column = row - middle_ + std::countr_zero(Lanes::equal(score, best_));
    result_.row ^= (result_.row ^ row) & rises;
    result_.column ^= (result_.column ^ column) & rises;
    if (this->best() > start.range.highest) rebase(start.range.lowest);
  }

  QUORL_AVX512 XDropResult finish(GapDPMemory* memory) const {
    if (is_above(highest_pair_, Sums::all(Lanes::kHighestScore)) != 0) {
      return xdrop_align(problem_, XDropMode::kScore, memory);
    }
    if (outgrown_) {
      XDropState<Cell> state{row_, row_ - middle_, {}, {}, base_, best(), result_};
      store_sums(state.best.data(), cells_);
      store_sums(state.best_gap.data(), column_gaps_);
      return xdrop_go_on(problem_, state, memory);
    }
    XDropResult result = result_;
    result.score = base_ + best();
    return result;
  }

 private:
  static constexpr Cell kDead = Start::kDead;

  QUORL_AVX512_INLINE int32_t best() const { return Lanes::first(best_); }

  // Those of 64 columns. Lanes before the first one are dead whatever their letter.
  QUORL_AVX512_INLINE Vector letters(int32_t first_column) {
    const int32_t before = std::max(1 - first_column, 0);
    const int32_t count = std::clamp(problem_.column_count + 1 - first_column, 0, kLanes);
    const Vector outside = all(kLetters);
    if constexpr (kStep > 0) {
      return _mm512_mask_loadu_epi8(outside, _bzhi_u64(~0ull, count) & ~0ull << before,
                                    problem_.columns + first_column);
    } else {
      const uint64_t behind = count > 0 ? ~0ull << (kLanes - count) : 0;
      return pick(kBackwards,
                  _mm512_mask_loadu_epi8(outside, behind & ~0ull >> before,
                                         problem_.columns - first_column - (kLanes - 1)));
    }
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
  return {a.finish(memory), b.finish(memory)};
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
