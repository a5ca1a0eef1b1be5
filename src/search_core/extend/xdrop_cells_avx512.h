// The cells of a row in the lanes of AVX-512 registers, of a byte or, where scores are scaled, of
// two. For the source file about diagonals alone.
#pragma once

#include "search_core/engine/avx512.h"

// Keeps a row's cells in one, two or three 512-bit registers and does the X-drop arithmetic on
// them. Register has the operations for one register of a cell type and Registers repeats them
// over several. ByteCells, WideByteCells and WordCells add the steps in which lanes look at each
// other: the best score so far, the highest cell before each lane and the move by one lane. Sums
// saturate, and kDead, the type's lowest number, marks a dropped cell, so that taking a cost off
// it can't turn it into a high score.
#define QUORL_XDROP QUORL_AVX512
#define QUORL_XDROP_INLINE QUORL_AVX512_INLINE
#include "search_core/extend/xdrop_diagonals.h"

namespace quorl {
namespace {

using Vector = __m512i;

// The address needs no alignment, but 64 bytes are read from it whatever the cell type, so that
// many must be readable.
QUORL_AVX512_INLINE Vector load(const void* from) { return _mm512_loadu_si512(from); }

// What can be done with one register.
template <class Cell>
struct Register;
// 64 lanes of a byte. Sums stop at the ends of the type: 120 + 20 gives 127 and -128 - 5 stays
// -128, where plain sums would wrap around and make a dropped cell win.
template <>
struct Register<int8_t> {
  using Chosen = __mmask64;
  QUORL_AVX512_INLINE static uint64_t bits(Chosen lanes) { return lanes; }
  QUORL_AVX512_INLINE static Vector all(int32_t value) {
    return _mm512_set1_epi8(static_cast<int8_t>(value));
  }
  QUORL_AVX512_INLINE static Vector add(Vector a, Vector b) { return _mm512_adds_epi8(a, b); }
  QUORL_AVX512_INLINE static Vector subtract(Vector a, Vector b) { return _mm512_subs_epi8(a, b); }
  QUORL_AVX512_INLINE static Vector higher(Vector a, Vector b) { return _mm512_max_epi8(a, b); }
  QUORL_AVX512_INLINE static Chosen above(Vector a, Vector b) {
    return _mm512_cmpgt_epi8_mask(a, b);
  }
  QUORL_AVX512_INLINE static Chosen equal(Vector a, Vector b) {
    return _mm512_cmpeq_epi8_mask(a, b);
  }
  QUORL_AVX512_INLINE static Vector choose(Vector a, Chosen lanes, Vector b) {
    return _mm512_mask_mov_epi8(a, lanes, b);
  }
  // Lane i of the result is the lane of `from` that lane i of `lanes` names. Only the low six bits
  // of an index count, so 64 means lane 0 again.
  QUORL_AVX512_INLINE static Vector pick(Vector lanes, Vector from) {
    return _mm512_permutexvar_epi8(lanes, from);
  }
  QUORL_AVX512_INLINE static Vector codes(const uint8_t* letters) { return load(letters); }
};
// 32 lanes of two bytes, with saturating sums as well. An index for pick() counts by its low five
// bits here, which is still enough for the codes below kScoredLetters, 28.
template <>
struct Register<int16_t> {
  using Chosen = __mmask32;
  QUORL_AVX512_INLINE static uint64_t bits(Chosen lanes) {
    // g++ may read the mask's register as one of 64 lanes, of which half mean nothing.
    uint32_t number = lanes;
    // The empty statement claims to change the number, so the compiler can't reuse the mask's
    // register and has to widen these 32 bits with zeros. Stray upper bits would end up among the
    // lanes of the next register in Registers::bits().
    asm("" : "+r"(number));
    return number;
  }
  QUORL_AVX512_INLINE static Vector all(int32_t value) {
    return _mm512_set1_epi16(static_cast<int16_t>(value));
  }
  QUORL_AVX512_INLINE static Vector add(Vector a, Vector b) { return _mm512_adds_epi16(a, b); }
  QUORL_AVX512_INLINE static Vector subtract(Vector a, Vector b) { return _mm512_subs_epi16(a, b); }
  QUORL_AVX512_INLINE static Vector higher(Vector a, Vector b) { return _mm512_max_epi16(a, b); }
  QUORL_AVX512_INLINE static Chosen above(Vector a, Vector b) {
    return _mm512_cmpgt_epi16_mask(a, b);
  }
  QUORL_AVX512_INLINE static Chosen equal(Vector a, Vector b) {
    return _mm512_cmpeq_epi16_mask(a, b);
  }
  QUORL_AVX512_INLINE static Vector choose(Vector a, Chosen lanes, Vector b) {
    return _mm512_mask_mov_epi16(a, lanes, b);
  }
  QUORL_AVX512_INLINE static Vector pick(Vector lanes, Vector from) {
    return _mm512_permutexvar_epi16(lanes, from);
  }
  // A letter takes one byte in memory even where its cell takes two, so 32 bytes are read and each
  // is widened with zeros.
  QUORL_AVX512_INLINE static Vector codes(const uint8_t* letters) {
    return _mm512_cvtepu8_epi16(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(letters)));
  }
};

// What rows of several registers have in common. All loops are unrolled, as the cells would not
// stay in registers otherwise.
template <class CellType, int32_t kRegisters>
struct Registers {
  using Cell = CellType;
  using One = Register<Cell>;
  using Scores = Vector;  // by letter
  struct Cells {
    Vector of[kRegisters];
  };
  struct Chosen {
    One::Chosen of[kRegisters];
  };
  // 64 for bytes and 32 for words, so two registers of bytes make 128 lanes, and two or three of
  // words make 64 or 96.
  static constexpr int32_t kInRegister = sizeof(Vector) / sizeof(Cell);
  static constexpr int32_t kCount = kRegisters * kInRegister;
  static constexpr Cell kDead = std::numeric_limits<Cell>::min();
  using Bits = std::conditional_t<kCount <= 64, uint64_t, unsigned __int128>;

  QUORL_AVX512_INLINE static Cells same(Vector v) {
    Cells cells;
#pragma GCC unroll 4
    for (Vector& some : cells.of) some = v;
    return cells;
  }
  QUORL_AVX512_INLINE static Cells all(int32_t value) { return same(One::all(value)); }
  QUORL_AVX512_INLINE static Cells load(const Cell* from) {
    Cells cells;
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) cells.of[i] = quorl::load(from + i * kInRegister);
    return cells;
  }
  QUORL_AVX512_INLINE static void store(Cell* to, const Cells& v) {
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) _mm512_storeu_si512(to + i * kInRegister, v.of[i]);
  }
  QUORL_AVX512_INLINE static Cells add(Cells a, const Cells& b) {
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) a.of[i] = One::add(a.of[i], b.of[i]);
    return a;
  }
  QUORL_AVX512_INLINE static Cells subtract(Cells a, const Cells& b) {
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) a.of[i] = One::subtract(a.of[i], b.of[i]);
    return a;
  }
  QUORL_AVX512_INLINE static Cells higher(Cells a, const Cells& b) {
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) a.of[i] = One::higher(a.of[i], b.of[i]);
    return a;
  }
  QUORL_AVX512_INLINE static Chosen above(const Cells& a, const Cells& b) {
    Chosen lanes;
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) lanes.of[i] = One::above(a.of[i], b.of[i]);
    return lanes;
  }
  QUORL_AVX512_INLINE static Chosen equal(const Cells& a, const Cells& b) {
    Chosen lanes;
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) lanes.of[i] = One::equal(a.of[i], b.of[i]);
    return lanes;
  }
  QUORL_AVX512_INLINE static bool any(const Chosen& lanes) {
    typename One::Chosen any = 0;
#pragma GCC unroll 4
    for (const auto some : lanes.of) any |= some;
    return any != 0;
  }
  // One bit a lane, lane 0 lowest. With three registers of words the first lanes are 0, 32 and 64:
  // the first two masks fill `low` at shifts 0 and 32, and the third goes to `high` at shift 0.
  QUORL_AVX512_INLINE static Bits bits(const Chosen& lanes) {
    uint64_t low = 0, high = 0;
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) {
      const int32_t first = i * kInRegister;
      (first < 64 ? low : high) |= One::bits(lanes.of[i]) << first % 64;
    }
    if constexpr (kCount <= 64) return low;
    return static_cast<Bits>(static_cast<unsigned __int128>(high) << 64 | low);
  }
  QUORL_AVX512_INLINE static Cells drop(Cells v, const Chosen& dropped) {
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i)
      v.of[i] = One::choose(v.of[i], dropped.of[i], One::all(kDead));
    return v;
  }
  // After a running maximum the last lane has the highest cell of the whole row, so this spreads
  // the row's best score to all lanes.
  QUORL_AVX512_INLINE static Cells all_as_last(const Cells& v) {
    return same(One::pick(One::all(kInRegister - 1), v.of[kRegisters - 1]));
  }
  // The move brings four bytes, which are several cells. The cast keeps the lowest one with its
  // sign.
  QUORL_AVX512_INLINE static int32_t first(const Cells& v) {
    return static_cast<Cell>(_mm_cvtsi128_si32(_mm512_castsi512_si128(v.of[0])));
  }

  // The row's scores serve as a table that is indexed by letter code, so one permutation looks up
  // a whole register of pairs. Letters are read for all kCount lanes, also for those outside the
  // sequence.
  QUORL_AVX512_INLINE static Cells pairs(const uint8_t* letters, Scores scores) {
    Cells pairs;
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i)
      pairs.of[i] = One::pick(One::codes(letters + i * kInRegister), scores);
    return pairs;
  }
  QUORL_AVX512_INLINE static Scores higher_scores(Scores a, Scores b) { return One::higher(a, b); }
  // A score equal to `highest` still passes.
  QUORL_AVX512_INLINE static bool are_up_to(Scores scores, int32_t highest) {
    return One::above(scores, One::all(highest)) == 0;
  }
};

using Bytes = std::array<int8_t, sizeof(Vector)>;

// Makes an index table for pick() at compile time, from a function that gives the source lane of
// each lane.
template <class ByteOfLane>
constexpr Bytes each_lane(const ByteOfLane& byte_of_lane) {
  Bytes bytes{};
  for (int32_t i = 0; i < 64; ++i) bytes[i] = static_cast<int8_t>(byte_of_lane(i));
  return bytes;
}
// Lane 0 has none before it and takes itself.
constexpr Bytes kOneUp = each_lane([](int32_t i) { return std::max(i - 1, 0); });
// Lane 63 has none behind it and keeps its own value, not kDead.
constexpr Bytes kOneDown = each_lane([](int32_t i) { return std::min(i + 1, 63); });
constexpr Bytes kNextDown = each_lane([](int32_t i) { return i + 1; });  // 64: the next register
// The last lane of the quarter before, and of those before it.
constexpr Bytes kQuarterBefore = each_lane([](int32_t i) { return std::max(i / 16 * 16 - 1, 0); });
// Lanes 32 to 47 take lane 15 and lanes 48 to 63 take lane 31. The lower half has no quarter that
// far back and takes lane 0, which is never behind the lane that asks.
constexpr Bytes kTwoBefore = each_lane([](int32_t i) { return std::max(i / 16 * 16 - 17, 0); });

struct WideByteCells;

// One register of bytes.
struct ByteCells : Register<int8_t> {
  using Cell = int8_t;
  using Cells = Vector;
  using Scores = Vector;  // by letter
  using Bits = uint64_t;
  using Twice = WideByteCells;
  static constexpr int32_t kCount = 64;
  static constexpr int32_t kMiddle = kCount / 2;
  // 30, which is within the 32 lanes that highest_before() looks back at the least.
  static constexpr int32_t kLongestGap = kCount / 2 - 2;
  static constexpr Cell kDead = std::numeric_limits<Cell>::min();
  static constexpr int32_t kHighestScore = kHighestByteScore;

  QUORL_AVX512_INLINE static Vector load(const Cell* from) { return quorl::load(from); }
  QUORL_AVX512_INLINE static void store(Cell* to, Vector v) { _mm512_storeu_si512(to, v); }
  QUORL_AVX512_INLINE static bool any(Bits lanes) { return lanes != 0; }
  QUORL_AVX512_INLINE static Bits bits(Bits lanes) { return lanes; }
  QUORL_AVX512_INLINE static Vector drop(Vector v, Bits dropped) {
    return choose(v, dropped, all(kDead));
  }
  QUORL_AVX512_INLINE static Vector all_as_last(Vector v) { return Register::pick(all(63), v); }
  QUORL_AVX512_INLINE static int32_t first(Vector v) {
    return static_cast<Cell>(_mm_cvtsi128_si32(_mm512_castsi512_si128(v)));
  }
  QUORL_AVX512_INLINE static Vector pairs(const uint8_t* letters, Scores scores) {
    return Register::pick(codes(letters), scores);
  }
  QUORL_AVX512_INLINE static Scores higher_scores(Scores a, Scores b) { return higher(a, b); }
  QUORL_AVX512_INLINE static bool are_up_to(Scores scores, int32_t highest) {
    return above(scores, all(highest)) == 0;
  }

  // This overload hides the one of Register, so calls with a vector of indices have to name
  // Register::pick.
  QUORL_AVX512_INLINE static Vector pick(const Bytes& lanes, Vector from) {
    return Register::pick(quorl::load(lanes.data()), from);
  }
  // Each lane as high as the highest up to it in its quarter of the register.
  QUORL_AVX512_INLINE static Vector running_max_of_quarters(Vector v) {
    // Each step moves the cells up within their quarters by 1, 2, 4 and then 8 lanes, with dead
    // ones coming in from below. The reach doubles each time: lane 13 covers lanes 12 to 13, 10 to
    // 13, 6 to 13 and at last 0 to 13.
    const Vector dead = all(kDead);
    v = higher(v, _mm512_alignr_epi8(v, dead, 15));
    v = higher(v, _mm512_alignr_epi8(v, dead, 14));
    v = higher(v, _mm512_alignr_epi8(v, dead, 12));
    return higher(v, _mm512_alignr_epi8(v, dead, 8));
  }
  // The same in the whole register.
  QUORL_AVX512_INLINE static Vector running_max(Vector v) {
    // After the first pick lane 63 covers the upper two quarters and lane 31 the lower two. The
    // second pick joins them, so it has to work on the result of the first.
    v = running_max_of_quarters(v);
    v = higher(v, pick(kQuarterBefore, v));
    return higher(v, pick(kTwoBefore, v));
  }
  // `best` has the best score of the earlier rows in all lanes, so a lane before any better cell
  // gets that one.
  QUORL_AVX512_INLINE static Vector best_up_to(Vector v, Vector best) {
    return running_max(higher(v, best));
  }
  // The highest of 32 lanes or more before each one: no gap is longer.
  QUORL_AVX512_INLINE static Vector highest_before(Vector v, int32_t) {
    return highest_of_quarters_before(running_max_of_quarters(v));
  }
  // Expects maxima within quarters, as from running_max_of_quarters(). Lane 40 then gets lanes 16
  // to 31 from the quarter before, 0 to 15 from the one before that, and 32 to 39 by way of lane
  // 39. Lane 0 gets itself.
  QUORL_AVX512_INLINE static Vector highest_of_quarters_before(Vector v) {
    return higher(higher(pick(kQuarterBefore, v), pick(kTwoBefore, v)), pick(kOneUp, v));
  }
  QUORL_AVX512_INLINE static Vector one_down(Vector v) { return pick(kOneDown, v); }
};

// Two of them.
struct WideByteCells : Registers<int8_t, 2> {
  using Twice = void;
  static constexpr int32_t kHighestScore = kHighestByteScore;

  // The second register has its own running maximum and then takes in the last lane of the first
  // one, which is the highest of all 64 before.
  QUORL_AVX512_INLINE static Cells best_up_to(const Cells& v, const Cells& best) {
    const auto [first, second] = higher(v, best).of;
    const Vector up_to_first = ByteCells::running_max(first);
    return {up_to_first,
            One::higher(ByteCells::running_max(second), ByteCells::all_as_last(up_to_first))};
  }
  // Each register has a line of its own. Gaps that lead into the second one begin in the upper half
  // of the first one.
  QUORL_AVX512_INLINE static Cells highest_before(const Cells& v, int32_t gap_over_64) {
    const Vector first = ByteCells::running_max_of_quarters(v.of[0]);
    const Vector second = ByteCells::running_max_of_quarters(v.of[1]);
    // Lanes 63 and 47 have the maxima of the first register's last two quarters. Both registers
    // use the same line, which leaves out the 64 lanes between them, so gap_over_64 is taken off
    // before the values are compared with those of the second.
    const Vector from_first =
        One::subtract(One::higher(ByteCells::all_as_last(first),
                                  One::pick(One::all(kInRegister * 3 / 4 - 1), first)),
                      One::all(gap_over_64));
    return {ByteCells::highest_of_quarters_before(first),
            One::higher(ByteCells::highest_of_quarters_before(second), from_first)};
  }
  // Indices of 64 and more select from the second register, so lane 63 gets lane 0 of that one.
  // The very last lane keeps its own value.
  QUORL_AVX512_INLINE static Cells one_down(const Cells& v) {
    return {_mm512_permutex2var_epi8(v.of[0], quorl::load(kNextDown.data()), v.of[1]),
            ByteCells::pick(kOneDown, v.of[1])};
  }

  // Lane 0 goes to lane 32 and lane 63 to lane 95, which leaves 32 dead lanes on either side. The
  // diagonal in the middle, lane 32, is in the middle again at lane 64.
  QUORL_AVX512_INLINE static Cells in_the_middle(const std::array<int8_t, kInRegister>& cells) {
    std::array<int8_t, kCount> row;
    row.fill(kDead);
    std::copy(cells.begin(), cells.end(), row.begin() + kInRegister / 2);
    return load(row.data());
  }
  // Repeats the vectors in both registers, also the two of the line, which therefore starts anew
  // in the second. highest_before() makes up for that.
  QUORL_AVX512_INLINE static Costs<WideByteCells> twice(const Costs<ByteCells>& costs) {
    return {same(costs.gap_first), same(costs.gap_next),  same(costs.dropoff),
            same(costs.to_line),   same(costs.from_line), same(costs.common_pair),
            costs.gap_over_64,     costs.lowest,          costs.highest};
  }
};

// Cells of two bytes, in two registers or three.
template <int32_t kRegisters>
struct WordCells : Registers<int16_t, kRegisters> {
  using Base = Registers<int16_t, kRegisters>;
  using Base::kCount, Base::kDead, Base::kInRegister;
  using typename Base::Cells, typename Base::One;
  using Twice = void;
  // Live cells lie mostly above the diagonal of the best one, where gaps in the row lead to.
  static constexpr int32_t kMiddle = 24;
  // 32 for two registers and 64 for three, just the four or eight quarters that highest_before()
  // looks back.
  static constexpr int32_t kLongestGap = kCount - kInRegister;
  static constexpr int32_t kHighestScore = kHighestWordScore;

  // Mostly a row has one that is better than all before, or none.
  QUORL_AVX512_INLINE static Cells best_up_to(const Cells& v, Cells best) {
    // All lanes of `best` must be the same on entry. Each turn finds the first lane above the
    // highest so far and writes its score from there to the end: with a best of 5, cells 3, 7, 6,
    // 9 give 5, 7, 7, 7 and then 5, 7, 7, 9. `highest` goes on into the next register, and as it
    // rises with every turn, the loop ends.
    Vector highest = best.of[0];
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) {
      best.of[i] = highest;
      while (const auto above = One::above(v.of[i], highest)) {
        const int32_t lane = std::countr_zero(above);
        highest = One::pick(One::all(lane), v.of[i]);
        best.of[i] = One::choose(best.of[i], ~0u << lane, highest);
      }
    }
    return best;
  }
  // The highest of the four quarters of a register before each lane or, where there are three
  // registers, of the eight before it: no gap is longer.
  QUORL_AVX512_INLINE static Cells highest_before(const Cells& v, int32_t) {
    const Vector dead = One::all(kDead);
    Vector last_highest = dead, last_four = dead;
    Cells before;
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) {
      // Each lane as high as the highest up to it in its quarter.
      Vector up_to = v.of[i];
      up_to = One::higher(up_to, _mm512_alignr_epi8(up_to, dead, 14));
      up_to = One::higher(up_to, _mm512_alignr_epi8(up_to, dead, 12));
      up_to = One::higher(up_to, _mm512_alignr_epi8(up_to, dead, 8));
      // Bytes 14 and 15 are the last cell of a quarter, by now its maximum, which is copied to all
      // eight lanes of that quarter.
      const Vector highest = _mm512_shuffle_epi8(up_to, One::all(0x0F0E));
      // Shifts by 6, 4 and 2 numbers of eight bytes bring the maxima of the quarters one, two and
      // three before, from the last register where this one has none.
      const Vector three = One::higher(One::higher(_mm512_alignr_epi64(highest, last_highest, 6),
                                                   _mm512_alignr_epi64(highest, last_highest, 4)),
                                       _mm512_alignr_epi64(highest, last_highest, 2));
      // Moved by one lane, so that a cell doesn't count as being before itself. last_highest adds
      // the quarter four before, as it is at the same place in the last register.
      Vector others = One::higher(_mm512_alignr_epi8(up_to, dead, 14), last_highest);
      if (kRegisters > 2) others = One::higher(others, last_four);
      before.of[i] = One::higher(three, others);
      // Has to come before last_highest is replaced. For the next register these are the quarters
      // five to eight before: with quarters counted from 0, quarter 9 gets 8 to 6 from `three`, 5
      // from last_highest and 4 to 1 from here.
      last_four = One::higher(three, last_highest);
      last_highest = highest;
    }
    return before;
  }
  QUORL_AVX512_INLINE static Cells one_down(Cells v) {
    Vector behind = One::all(kDead);
#pragma GCC unroll 4
    // From the last register to the first, since each one needs the old first cell of the one
    // behind it. The last lane of the row gets kDead.
    for (int32_t i = kRegisters - 1; i >= 0; --i) {
      const Vector last = v.of[i];
      // The inner shift lines up each quarter with the one behind it, across registers too. The
      // outer one then moves every quarter down by a cell and fills its last lane from there.
      v.of[i] = _mm512_alignr_epi8(_mm512_alignr_epi64(behind, last, 2), last, 2);
      behind = last;
    }
    return v;
  }

  // How each cell came about, and the gaps that lead on from it.
  QUORL_AVX512_INLINE static void store_trace(uint8_t* to, const Cells& diagonals,
                                              const Cells& column_gaps, const Cells& row_gaps,
                                              const Costs<WordCells>& costs) {
    constexpr int32_t kContinue = kTraceColumnGapContinues | kTraceRowGapContinues;
    const Vector gap_first = costs.gap_first.of[0], gap_next = costs.gap_next.of[0];
#pragma GCC unroll 4
    for (int32_t i = 0; i < kRegisters; ++i) {
      const Vector diagonal = diagonals.of[i], column_gap = column_gaps.of[i];
      // Comparisons are strict, so on a tie the pair goes before the column gap, and both before
      // the row gap.
      const Vector row_gap = row_gaps.of[i], plain = One::higher(diagonal, column_gap);
      const Vector new_gap = One::subtract(One::higher(plain, row_gap), gap_first);
      __m256i cells = _mm256_mask_mov_epi8(
          byte(OpSub | kContinue), One::above(column_gap, diagonal), byte(OpIns | kContinue));
      cells = _mm256_mask_mov_epi8(cells, One::above(row_gap, plain), byte(OpDel | kContinue));
      // Both flags are set at first, so subtracting one clears just its bit. It goes only where a
      // new gap is truly better: with costs of 12 and 1 and a cell of 50, a new gap has 38, so a
      // column gap of 39 continues on the tie and one of 38 doesn't.
      cells = _mm256_mask_sub_epi8(cells, One::above(new_gap, One::subtract(column_gap, gap_next)),
                                   cells, byte(kTraceColumnGapContinues));
      cells = _mm256_mask_sub_epi8(cells, One::above(new_gap, One::subtract(row_gap, gap_next)),
                                   cells, byte(kTraceRowGapContinues));
      _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + i * kInRegister), cells);
    }
  }

 private:
  QUORL_AVX512_INLINE static __m256i byte(int32_t value) {
    return _mm256_set1_epi8(static_cast<char>(value));
  }
};

}  // namespace
}  // namespace quorl
