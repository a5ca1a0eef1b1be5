// Diagonals in the lanes of AVX-512 registers.
#include "search_core/engine/instructions.h"
#include "search_core/extend/xdrop_core.h"

#ifdef __x86_64__
#include "search_core/engine/avx512.h"
#include "search_core/extend/lane_sums_avx512.h"

#define QUORL_XDROP QUORL_AVX512
#define QUORL_XDROP_INLINE QUORL_AVX512_INLINE
#include "search_core/extend/xdrop_diagonals.h"

namespace quorl {
namespace {

constexpr int32_t kInRegister = 64;  // lanes of a byte

using Bytes = std::array<int8_t, kInRegister>;

template <class ByteOfLane>
constexpr Bytes each_lane(const ByteOfLane& byte_of_lane) {
  Bytes bytes{};
  for (int32_t i = 0; i < kInRegister; ++i) bytes[i] = static_cast<int8_t>(byte_of_lane(i));
  return bytes;
}
constexpr Bytes kNumbers = each_lane([](int32_t i) { return i; });
constexpr Bytes kOneUp = each_lane([](int32_t i) { return std::max(i - 1, 0); });
constexpr Bytes kOneDown = each_lane([](int32_t i) { return std::min(i + 1, kInRegister - 1); });
// The last lane of the quarter before, and of those before it.
constexpr Bytes kQuarterBefore = each_lane([](int32_t i) { return std::max(i / 16 * 16 - 1, 0); });
constexpr Bytes kTwoBefore = each_lane([](int32_t i) { return std::max(i / 16 * 16 - 17, 0); });

QUORL_AVX512_INLINE Vector load(const void* from) { return _mm512_loadu_si512(from); }
QUORL_AVX512_INLINE Vector pick(const Bytes& lanes, Vector from) {
  return _mm512_permutexvar_epi8(load(lanes.data()), from);
}

// What the sums of all sizes have in common.
template <class CellType>
struct SumCells {
  using Cell = CellType;
  using Cells = LaneSums<Cell>::Type;
  using Bits = uint64_t;
  static constexpr int32_t kCount = kInRegister;
  static constexpr Cell kDead = std::numeric_limits<Cell>::min();

  QUORL_AVX512_INLINE static Cells all(int32_t value) { return LaneSums<Cell>::all(value); }
  QUORL_AVX512_INLINE static Cells load(const Cell* from) {
    if constexpr (sizeof(Cell) == 1) {
      return _mm512_loadu_si512(from);
    } else {
      return {_mm512_loadu_si512(from), _mm512_loadu_si512(from + kInHalf)};
    }
  }
  QUORL_AVX512_INLINE static void store(Cell* to, const Cells& v) { store_sums(to, v); }
  QUORL_AVX512_INLINE static Cells add(const Cells& a, const Cells& b) { return quorl::add(a, b); }
  QUORL_AVX512_INLINE static Cells subtract(const Cells& a, const Cells& b) {
    return quorl::subtract(a, b);
  }
  QUORL_AVX512_INLINE static Cells higher(const Cells& a, const Cells& b) {
    return quorl::higher(a, b);
  }
  QUORL_AVX512_INLINE static Bits above(const Cells& a, const Cells& b) { return is_above(a, b); }
  QUORL_AVX512_INLINE static bool any(Bits lanes) { return lanes != 0; }
  QUORL_AVX512_INLINE static Bits bits(Bits lanes) { return lanes; }
  QUORL_AVX512_INLINE static Cells drop(const Cells& v, Bits dropped) {
    return choose(all(kDead), ~dropped, v);
  }
};

struct WideByteCells;

struct ByteCells : SumCells<int8_t> {
  using Twice = WideByteCells;
  static constexpr int32_t kHighestScore = kHighestByteScore;

  // Each lane as high as the highest up to it in its quarter of the vector.
  QUORL_AVX512_INLINE static Vector running_max_of_quarters(Vector v) {
    const Vector dead = all(kDead);
    v = higher(v, _mm512_alignr_epi8(v, dead, 15));
    v = higher(v, _mm512_alignr_epi8(v, dead, 14));
    v = higher(v, _mm512_alignr_epi8(v, dead, 12));
    return higher(v, _mm512_alignr_epi8(v, dead, 8));
  }
  // The same in the whole vector.
  QUORL_AVX512_INLINE static Vector running_max(Vector v) {
    v = running_max_of_quarters(v);
    v = higher(v, pick(kQuarterBefore, v));
    return higher(v, pick(kTwoBefore, v));
  }
  // The highest of 32 lanes or more before each one: no gap is longer.
  QUORL_AVX512_INLINE static Vector highest_before(Vector v, int32_t) {
    return highest_of_quarters_before(running_max_of_quarters(v));
  }
  QUORL_AVX512_INLINE static Vector highest_of_quarters_before(Vector v) {
    return higher(higher(pick(kQuarterBefore, v), pick(kTwoBefore, v)), pick(kOneUp, v));
  }
  QUORL_AVX512_INLINE static Vector one_down(Vector v) { return pick(kOneDown, v); }
  QUORL_AVX512_INLINE static Vector all_as_last(Vector v) {
    return _mm512_permutexvar_epi8(all(kInRegister - 1), v);
  }
  QUORL_AVX512_INLINE static int32_t first(Vector v) {
    return static_cast<int8_t>(_mm_cvtsi128_si32(_mm512_castsi512_si128(v)));
  }
  QUORL_AVX512_INLINE static uint64_t equal(Vector a, Vector b) {
    return _mm512_cmpeq_epi8_mask(a, b);
  }
  QUORL_AVX512_INLINE static Vector pairs(const uint8_t* letters, Vector row) {
    return _mm512_permutexvar_epi8(quorl::load(letters), row);
  }
};

// Two registers of bytes.
struct WideByteCells {
  using Cell = int8_t;
  using Cells = TwoVectors;
  using Bits = unsigned __int128;
  using Twice = void;
  struct Chosen {
    uint64_t first, second;
  };
  static constexpr int32_t kCount = 2 * kInRegister;
  static constexpr Cell kDead = ByteCells::kDead;
  static constexpr int32_t kHighestScore = kHighestByteScore;

  QUORL_AVX512_INLINE static Cells both(Vector v) { return {v, v}; }
  QUORL_AVX512_INLINE static Cells all(int32_t value) { return both(ByteCells::all(value)); }
  QUORL_AVX512_INLINE static Cells load(const int8_t* from) {
    return {quorl::load(from), quorl::load(from + kInRegister)};
  }
  QUORL_AVX512_INLINE static void store(int8_t* to, const Cells& v) {
    store_sums(to, v.first);
    store_sums(to + kInRegister, v.second);
  }
  QUORL_AVX512_INLINE static Cells add(const Cells& a, const Cells& b) {
    return {quorl::add(a.first, b.first), quorl::add(a.second, b.second)};
  }
  QUORL_AVX512_INLINE static Cells subtract(const Cells& a, const Cells& b) {
    return {quorl::subtract(a.first, b.first), quorl::subtract(a.second, b.second)};
  }
  QUORL_AVX512_INLINE static Cells higher(const Cells& a, const Cells& b) {
    return {quorl::higher(a.first, b.first), quorl::higher(a.second, b.second)};
  }
  QUORL_AVX512_INLINE static Chosen above(const Cells& a, const Cells& b) {
    return {is_above(a.first, b.first), is_above(a.second, b.second)};
  }
  QUORL_AVX512_INLINE static Chosen equal(const Cells& a, const Cells& b) {
    return {ByteCells::equal(a.first, b.first), ByteCells::equal(a.second, b.second)};
  }
  QUORL_AVX512_INLINE static bool any(const Chosen& lanes) {
    return (lanes.first | lanes.second) != 0;
  }
  QUORL_AVX512_INLINE static Bits bits(const Chosen& lanes) {
    return Bits{lanes.second} << kInRegister | lanes.first;
  }
  QUORL_AVX512_INLINE static Cells drop(const Cells& v, const Chosen& dropped) {
    return {ByteCells::drop(v.first, dropped.first), ByteCells::drop(v.second, dropped.second)};
  }
  QUORL_AVX512_INLINE static Cells running_max(const Cells& v) {
    const Vector first = ByteCells::running_max(v.first);
    return {first, quorl::higher(ByteCells::running_max(v.second), ByteCells::all_as_last(first))};
  }
  // Each register has a line of its own. Gaps that lead into the second one begin in the upper half
  // of the first one.
  QUORL_AVX512_INLINE static Cells highest_before(const Cells& v, int32_t gap_over_64) {
    const Vector first = ByteCells::running_max_of_quarters(v.first);
    const Vector second = ByteCells::running_max_of_quarters(v.second);
    const Vector from_first = quorl::subtract(
        quorl::higher(ByteCells::all_as_last(first),
                      _mm512_permutexvar_epi8(ByteCells::all(kInRegister * 3 / 4 - 1), first)),
        ByteCells::all(gap_over_64));
    return {ByteCells::highest_of_quarters_before(first),
            quorl::higher(ByteCells::highest_of_quarters_before(second), from_first)};
  }
  QUORL_AVX512_INLINE static Cells one_down(const Cells& v) {
    const Vector one_above = _mm512_add_epi8(quorl::load(kNumbers.data()), ByteCells::all(1));
    return {_mm512_permutex2var_epi8(v.first, one_above, v.second), ByteCells::one_down(v.second)};
  }
  QUORL_AVX512_INLINE static Cells all_as_last(const Cells& v) {
    return both(ByteCells::all_as_last(v.second));
  }
  QUORL_AVX512_INLINE static int32_t first(const Cells& v) { return ByteCells::first(v.first); }
  QUORL_AVX512_INLINE static Cells pairs(const uint8_t* letters, Vector row) {
    return {ByteCells::pairs(letters, row), ByteCells::pairs(letters + kInRegister, row)};
  }

  QUORL_AVX512_INLINE static Cells in_the_middle(const std::array<int8_t, kInRegister>& cells) {
    std::array<int8_t, kCount> row;
    row.fill(kDead);
    std::copy(cells.begin(), cells.end(), row.begin() + kInRegister / 2);
    return load(row.data());
  }
  QUORL_AVX512_INLINE static Costs<WideByteCells> twice(const Costs<ByteCells>& costs) {
    return {both(costs.gap_first), both(costs.gap_next),  both(costs.dropoff),
            both(costs.to_line),   both(costs.from_line), both(costs.common_pair),
            costs.gap_over_64,     costs.lowest,          costs.highest};
  }
};

struct WordCells : SumCells<int16_t> {
  using Twice = void;
  static constexpr int32_t kHighestScore = kHighestWordScore;

  QUORL_AVX512_INLINE static TwoVectors running_max(const TwoVectors& v) {
    const Vector first = running_max_of_numbers(v.first);
    return {first, _mm512_max_epi16(running_max_of_numbers(v.second), last_of(first))};
  }
  QUORL_AVX512_INLINE static TwoVectors highest_before(const TwoVectors& v, int32_t) {
    const auto [first, second] = running_max(v);
    return {shift_numbers_up(first, _mm512_set1_epi16(kDead)), shift_numbers_up(second, first)};
  }
  QUORL_AVX512_INLINE static TwoVectors one_down(const TwoVectors& v) {
    const Vector one_above =
        _mm512_add_epi16(_mm512_cvtepi8_epi16(_mm512_castsi512_si256(quorl::load(kNumbers.data()))),
                         _mm512_set1_epi16(1));
    return {_mm512_permutex2var_epi16(v.first, one_above, v.second),
            _mm512_permutex2var_epi16(v.second, one_above, _mm512_set1_epi16(kDead))};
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
  QUORL_AVX512_INLINE static TwoVectors pairs(const uint8_t* letters, Vector row) {
    const auto codes = reinterpret_cast<const __m256i*>(letters);
    return {_mm512_permutexvar_epi16(_mm512_cvtepu8_epi16(_mm256_loadu_si256(codes)), row),
            _mm512_permutexvar_epi16(_mm512_cvtepu8_epi16(_mm256_loadu_si256(codes + 1)), row)};
  }

 private:
  QUORL_AVX512_INLINE static Vector last_of(Vector v) {
    return _mm512_permutexvar_epi16(_mm512_set1_epi16(31), v);
  }
};

// The scores of a row, and dead cells behind the letters.
struct Scores {
  Vector lower, upper;  // of the letters 0 to 15 and the others
  QUORL_AVX512_INLINE Scores(const int32_t* row, int32_t dead)
      : lower(_mm512_loadu_si512(row)),
        upper(_mm512_mask_loadu_epi32(_mm512_set1_epi32(dead), (1 << (kLetters - 16)) - 1,
                                      row + 16)) {}
};

// Rows of the score matrix in bytes.
class ByteRows {
 public:
  using Lanes = ByteCells;
  static constexpr bool kAreKnown = true;  // before they are used

  QUORL_AVX512 ByteRows(const ScoreRows& scores, int32_t gap_open) {
    constexpr __mmask16 kNotGap = 0xFFFE, kLastLetters = (1 << (kLetters - 16)) - 1;
    Vector highest = _mm512_setzero_si512(), lowest = _mm512_setzero_si512();
    for (int32_t letter = 0; letter < kLetters; ++letter) {
      const auto [lower, upper] = Scores(scores[letter], ByteCells::kDead);
      highest = _mm512_max_epi32(highest, _mm512_max_epi32(lower, upper));
      if (letter > 0) {
        lowest = _mm512_mask_min_epi32(lowest, kNotGap, lowest, lower);
        lowest = _mm512_mask_min_epi32(lowest, kLastLetters, lowest, upper);
      }
      const auto to = reinterpret_cast<__m128i*>(&rows_[letter * kRowSize]);
      _mm_store_si128(to, _mm512_cvtsepi32_epi8(lower));
      _mm_store_si128(to + 1, _mm512_cvtsepi32_epi8(upper));
    }
    fits_ = _mm512_reduce_max_epi32(highest) <= kHighestByteScore;
    highest_common_pair_ =
        std::max<int32_t>(gap_open + _mm512_reduce_min_epi32(lowest), ByteCells::kDead);
  }
  bool fits() const { return fits_; }
  int32_t highest_common_pair() const { return highest_common_pair_; }
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    return _mm512_loadu_si512(&rows_[size_t{rows.letters[at]} * kRowSize]);
  }

 private:
  alignas(64) int8_t rows_[(kLetters + 1) * kRowSize];
  int32_t highest_common_pair_;
  bool fits_;
};

// The same for scores by position, each of which is needed once.
struct PositionRows {
  using Lanes = ByteCells;
  static constexpr bool kAreKnown = false;
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    const auto [lower, upper] = Scores(rows.scores[static_cast<size_t>(at)], Lanes::kDead);
    return _mm512_castsi256_si512(
        _mm256_set_m128i(_mm512_cvtsepi32_epi8(upper), _mm512_cvtsepi32_epi8(lower)));
  }
};
struct WidePositionRows {
  using Lanes = WordCells;
  static constexpr bool kAreKnown = false;
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    const auto [lower, upper] = Scores(rows.scores[static_cast<size_t>(at)], Lanes::kDead);
    return _mm512_inserti64x4(_mm512_castsi256_si512(_mm512_cvtsepi32_epi16(lower)),
                              _mm512_cvtsepi32_epi16(upper), 1);
  }
};

}  // namespace

bool xdrop_both_ways_avx512(const XDropProblem& left, const XDropProblem& right,
                            GapDPMemory* memory, XDropBothWays* result) {
  const XDropRows& rows = left.rows;
  if (usable_instructions < Instructions::kAvx512 || rows.scores.stride < kLetters ||
      left.declines() || right.declines()) {
    return false;
  }
  Start<ByteCells> start(left);
  if (rows.kind == XDropRows::kPositions) {
    if (start.fits) {
      *result = align_halves(PositionRows(), start, left, right, memory);
      return true;
    }
    Start<WordCells> wide_start(left);
    if (wide_start.fits) {
      *result = align_halves(WidePositionRows(), wide_start, left, right, memory);
      return true;
    }
  }
  if (!start.fits || rows.kind != XDropRows::kLetters) return false;
  const ByteRows scores(rows.scores, left.gap_first - left.gap_next);
  if (!scores.fits()) return false;
  *result = align_halves(scores, start, left, right, memory);
  return true;
}

}  // namespace quorl

#else

namespace quorl {

bool xdrop_both_ways_avx512(const XDropProblem&, const XDropProblem&, GapDPMemory*,
                            XDropBothWays*) {
  return false;
}

}  // namespace quorl

#endif
