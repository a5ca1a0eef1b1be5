// Both halves of an extension, row by row in turn, since neither keeps the processor busy alone:
// each step of a row waits for the one before it.
//
// The live cells of a row lie close together, so one register holds 64 of them. A lane stands for a
// diagonal, which makes the pairs of the next row a plain addition. A half that needs more lanes
// goes on in the blocks of the AVX2 form. Everything else is as in the other forms of the aligner,
// and so is the result.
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

namespace quorl {
namespace {

using Vector = __m512i;

constexpr int32_t kLanes = 64;
constexpr int32_t kMiddle = kLanes / 2;
constexpr int32_t kHighestScore = 20;  // of a pair
constexpr int32_t kHighest = std::numeric_limits<int8_t>::max();
constexpr int8_t kDead = std::numeric_limits<int8_t>::min();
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

// Each lane as high as the highest up to it in its quarter of the vector.
QUORL_AVX512_INLINE Vector running_max_of_quarters(Vector v) {
  const Vector dead = all(kDead);
  v = _mm512_max_epi8(v, _mm512_alignr_epi8(v, dead, 15));
  v = _mm512_max_epi8(v, _mm512_alignr_epi8(v, dead, 14));
  v = _mm512_max_epi8(v, _mm512_alignr_epi8(v, dead, 12));
  return _mm512_max_epi8(v, _mm512_alignr_epi8(v, dead, 8));
}
// The same in the whole vector.
QUORL_AVX512_INLINE Vector running_max(Vector v) {
  v = running_max_of_quarters(v);
  v = _mm512_max_epi8(v, pick(kQuarterBefore, v));
  return _mm512_max_epi8(v, pick(kTwoBefore, v));
}
// The highest of 32 lanes or more before each one: no gap is longer.
QUORL_AVX512_INLINE Vector highest_before(Vector v) {
  v = running_max_of_quarters(v);
  return _mm512_max_epi8(_mm512_max_epi8(pick(kQuarterBefore, v), pick(kTwoBefore, v)),
                         pick(kOneUp, v));
}

// Rows of the score matrix in bytes, with kDead behind the letters.
class ByteRows {
 public:
  QUORL_AVX512 explicit ByteRows(const ScoreRows& scores) {
    Vector highest = _mm512_setzero_si512();
    for (int32_t letter = 0; letter < kLetters; ++letter) {
      const int32_t* const row = scores[letter];
      const Vector lower = _mm512_loadu_si512(row);
      const Vector upper =
          _mm512_mask_loadu_epi32(_mm512_set1_epi32(kDead), (1 << (kLetters - 16)) - 1, row + 16);
      highest = _mm512_max_epi32(highest, _mm512_max_epi32(lower, upper));
      const auto to = reinterpret_cast<__m128i*>(&rows_[letter * kRowSize]);
      _mm_store_si128(to, _mm512_cvtsepi32_epi8(lower));
      _mm_store_si128(to + 1, _mm512_cvtsepi32_epi8(upper));
    }
    fits_ = _mm512_reduce_max_epi32(highest) <= kHighestScore;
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
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    const int32_t* const row = rows.scores[static_cast<size_t>(at)];
    const Vector upper =
        _mm512_mask_loadu_epi32(_mm512_set1_epi32(kDead), (1 << (kLetters - 16)) - 1, row + 16);
    return _mm512_castsi256_si512(_mm256_set_m128i(_mm512_cvtsepi32_epi8(upper),
                                                   _mm512_cvtsepi32_epi8(_mm512_loadu_si512(row))));
  }
};

// What both halves have in common: costs, and a gap from the start point on as the first row.
struct Start {
  Vector gap_first, gap_next, dropoff;
  // Measured against a line that falls like a gap, gaps keep their height. From the score of a cell
  // to the gap that it opens, and from that to the score of the cell that it leads to:
  Vector to_line, from_line;
  Vector cells, column_gaps;
  XDropRange range;
  bool fits;

  QUORL_AVX512 explicit Start(const XDropProblem& problem)
      : range(problem, kHighest, kHighestScore, kLanes) {
    // Gaps must not be longer than what highest_before sees.
    fits = range.fits && problem.gap_next > 0 &&
           (problem.x_dropoff - problem.gap_first) / problem.gap_next < kLanes / 2 - 2;
    if (!fits) return;
    gap_first = all(problem.gap_first);
    gap_next = all(problem.gap_next);
    dropoff = all(problem.x_dropoff);
    Bytes to, from, first_row;
    first_row.fill(kDead);
    first_row[kMiddle] = static_cast<int8_t>(range.lowest);
    for (int32_t i = 0; i < kLanes; ++i) {
      to[i] = static_cast<int8_t>(i * problem.gap_next - problem.gap_first);
      from[i] = static_cast<int8_t>(problem.gap_next - i * problem.gap_next);
    }
    int32_t lane = kMiddle;
    for (int32_t score = -problem.gap_first; score >= -problem.x_dropoff;
         score -= problem.gap_next) {
      first_row[++lane] = static_cast<int8_t>(range.lowest + score);
    }
    to_line = load(to);
    from_line = load(from);
    column_gaps = _mm512_subs_epi8(load(first_row), gap_first);
    // As in the other forms no pair follows the last cell of that row.
    first_row[lane] = kDead;
    cells = load(first_row);
  }
};

template <int32_t kStep>
class Half {
 public:
  QUORL_AVX512 Half(const XDropProblem& problem, const Start& start)
      : problem_(problem),
        cells_(start.cells),
        column_gaps_(start.column_gaps),
        best_(all(start.range.lowest)),
        base_(-start.range.lowest),
        goes_on_(problem.row_count > 0 && problem.column_count > 0) {}

  bool goes_on() const { return goes_on_; }

  template <class Rows>
  QUORL_AVX512_INLINE void next_row(const Rows& scores, const Start& start) {
    const int32_t row = row_ + 1;
    const Vector pairs = _mm512_permutexvar_epi8(
        letters(row - middle_), scores.row(problem_.rows, problem_.rows.first + kStep * row));
    highest_pair_ = _mm512_max_epi8(highest_pair_, pairs);
    const Vector column_gap = pick(kOneDown, column_gaps_);
    Vector score = _mm512_max_epi8(_mm512_adds_epi8(cells_, pairs), column_gap);
    // Each cell is held against the best one up to it. Gaps in the row only lose, so they don't
    // count for that.
    const Vector best = running_max(_mm512_max_epi8(score, best_));
    const Vector row_gap = highest_before(_mm512_adds_epi8(score, start.to_line));
    score = _mm512_max_epi8(score, _mm512_adds_epi8(row_gap, start.from_line));
    const uint64_t live = _mm512_cmpge_epi8_mask(score, _mm512_subs_epi8(best, start.dropoff));
    if ((live & kOuterLanes) != 0) [[unlikely]] {
      make_room(live);
      return;
    }
    row_ = row;
    cells_ = _mm512_mask_mov_epi8(all(kDead), live, score);
    column_gaps_ = _mm512_max_epi8(_mm512_subs_epi8(column_gap, start.gap_next),
                                   _mm512_subs_epi8(score, start.gap_first));
    goes_on_ = live != 0 && row < problem_.row_count;

    // Whether the best score rises is anybody's guess, so this is no branch.
    const Vector last_best = best_;
    best_ = _mm512_permutexvar_epi8(all(kLanes - 1), best);
    const auto rises = -static_cast<int32_t>(_mm512_cmpgt_epi8_mask(best_, last_best) & 1);
    const int32_t column = row - middle_ + std::countr_zero(_mm512_cmpeq_epi8_mask(score, best_));
    result_.row ^= (result_.row ^ row) & rises;
    result_.column ^= (result_.column ^ column) & rises;
    if (this->best() > start.range.highest) rebase(start.range.lowest);
  }

  QUORL_AVX512 XDropResult finish(GapDPMemory* memory) const {
    if (_mm512_cmpgt_epi8_mask(highest_pair_, all(kHighestScore)) != 0) {
      return xdrop_align(problem_, XDropMode::kScore, memory);
    }
    if (outgrown_) {
      XDropState state{row_, row_ - middle_, {}, {}, base_, best(), result_};
      _mm512_store_si512(state.best.data(), cells_);
      _mm512_store_si512(state.best_gap.data(), column_gaps_);
      return xdrop_go_on_avx2(problem_, state, memory);
    }
    XDropResult result = result_;
    result.score = base_ + best();
    return result;
  }

 private:
  QUORL_AVX512_INLINE int32_t best() const {
    return static_cast<int8_t>(_mm_cvtsi128_si32(_mm512_castsi512_si128(best_)));
  }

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
    live |= _mm512_cmpgt_epi8_mask(cells_, all(kDead));
    const int32_t shift = (std::countl_zero(live) - std::countr_zero(live)) / 2;  // upwards
    if (shift == 0) {
      goes_on_ = false;
      outgrown_ = true;
      return;
    }
    const Vector from = _mm512_sub_epi8(load(kNumbers), all(shift));
    const uint64_t inside = shift > 0 ? ~0ull << shift : ~0ull >> -shift;
    cells_ = _mm512_mask_permutexvar_epi8(all(kDead), inside, from, cells_);
    column_gaps_ = _mm512_mask_permutexvar_epi8(all(kDead), inside, from, column_gaps_);
    middle_ += shift;
  }

  // Moves the cells down, so that the best score can go on rising.
  QUORL_AVX512 void rebase(int32_t lowest) {
    const int32_t shift = std::min(best() - lowest, kHighest);
    const Vector shifts = all(shift);
    cells_ = _mm512_subs_epi8(cells_, shifts);
    column_gaps_ = _mm512_subs_epi8(column_gaps_, shifts);
    best_ = _mm512_subs_epi8(best_, shifts);
    base_ += shift;
  }

  const XDropProblem& problem_;
  Vector cells_;        // scores of the last row's cells, relative to base_
  Vector column_gaps_;  // of gaps that lead on from them to the next row
  Vector best_;
  Vector highest_pair_ = all(0);
  XDropResult result_{};
  int32_t row_ = 0;
  int32_t middle_ = kMiddle;  // the lane of the start point's diagonal
  int32_t base_;
  bool goes_on_;
  bool outgrown_ = false;  // the next row needs more lanes
};

template <class Rows>
QUORL_AVX512 XDropBothWays align(const Rows& scores, const Start& start, const XDropProblem& left,
                                 const XDropProblem& right, GapDPMemory* memory) {
  Half<-1> a(left, start);
  Half<1> b(right, start);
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
    const Start start(left);
    if (start.fits && rows.kind == XDropRows::kPositions) {
      return align(PositionRows(), start, left, right, memory);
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
