// Diagonals in the lanes of two AVX2 registers. What that gains stands in xdrop_avx2.cpp.
#include "search_core/extend/xdrop_core.h"

#ifdef __x86_64__
#include "search_core/extend/score_row_avx2.h"

// The header uses both of these names without giving them a default, so they have to be defined
// before it is included.
#define QUORL_XDROP QUORL_AVX2
#define QUORL_XDROP_INLINE QUORL_AVX2_INLINE
#include "search_core/extend/xdrop_diagonals.h"

namespace quorl {
namespace {

using Vector = __m256i;
struct TwoVectors {
  Vector first, second;  // lanes 0 to 31, and the others
};

// Bytes leave little room above the dead score, so all arithmetic here saturates. With no wider
// form in Twice, a half that outgrows these 64 lanes goes straight on in xdrop_go_on.
struct ByteCells {
  using Cell = int8_t;
  using Cells = TwoVectors;
  using Scores = TwoVectors;
  using Bits = uint64_t;
  using Twice = void;
  static constexpr int32_t kInRegister = 32;
  static constexpr int32_t kCount = 2 * kInRegister;
  static constexpr int32_t kMiddle = kCount / 2;
  // The first row starts in lane 32, so a gap of at most 30 cells ends in lane 62 and outer lane
  // 63 stays dead. It also bounds how far highest_before has to look back.
  static constexpr int32_t kLongestGap = kCount / 2 - 2;
  static constexpr Cell kDead = std::numeric_limits<Cell>::min();
  static constexpr int32_t kHighestScore = kHighestByteScore;

  QUORL_AVX2_INLINE static Vector each(int32_t value) {
    return _mm256_set1_epi8(static_cast<Cell>(value));
  }
  QUORL_AVX2_INLINE static Cells all(int32_t value) { return {each(value), each(value)}; }
  QUORL_AVX2_INLINE static Cells load(const void* from) {
    const auto* registers = static_cast<const Vector*>(from);
    return {_mm256_loadu_si256(registers), _mm256_loadu_si256(registers + 1)};
  }
  QUORL_AVX2_INLINE static void store(void* to, const Cells& v) {
    auto* registers = static_cast<Vector*>(to);
    _mm256_storeu_si256(registers, v.first);
    _mm256_storeu_si256(registers + 1, v.second);
  }
  // Saturation keeps dead cells dead under negative pairs: -128 with a pair of -4 stays -128,
  // where plain addition would wrap round to 124.
  QUORL_AVX2_INLINE static Cells add(const Cells& a, const Cells& b) {
    return {_mm256_adds_epi8(a.first, b.first), _mm256_adds_epi8(a.second, b.second)};
  }
  QUORL_AVX2_INLINE static Cells subtract(const Cells& a, const Cells& b) {
    return {_mm256_subs_epi8(a.first, b.first), _mm256_subs_epi8(a.second, b.second)};
  }
  QUORL_AVX2_INLINE static Cells higher(const Cells& a, const Cells& b) {
    return {_mm256_max_epi8(a.first, b.first), _mm256_max_epi8(a.second, b.second)};
  }

  // Lanes are chosen by all bits of theirs.
  QUORL_AVX2_INLINE static Cells above(const Cells& a, const Cells& b) {
    return {_mm256_cmpgt_epi8(a.first, b.first), _mm256_cmpgt_epi8(a.second, b.second)};
  }
  QUORL_AVX2_INLINE static Cells equal(const Cells& a, const Cells& b) {
    return {_mm256_cmpeq_epi8(a.first, b.first), _mm256_cmpeq_epi8(a.second, b.second)};
  }
  QUORL_AVX2_INLINE static bool any(const Cells& chosen) {
    return _mm256_movemask_epi8(_mm256_or_si256(chosen.first, chosen.second)) != 0;
  }
  QUORL_AVX2_INLINE static bool are_up_to(const Scores& scores, int32_t highest) {
    return !any(above(scores, all(highest)));
  }
  QUORL_AVX2_INLINE static Scores higher_scores(const Scores& a, const Scores& b) {
    return higher(a, b);
  }
  // Without the casts to unsigned, a chosen lane 31 would make the first mask negative, and its
  // sign would fill the bits of lanes 32 to 63.
  QUORL_AVX2_INLINE static Bits bits(const Cells& chosen) {
    return Bits{static_cast<uint32_t>(_mm256_movemask_epi8(chosen.second))} << kInRegister |
           static_cast<uint32_t>(_mm256_movemask_epi8(chosen.first));
  }
  QUORL_AVX2_INLINE static Cells drop(const Cells& v, const Cells& dropped) {
    return {_mm256_blendv_epi8(v.first, each(kDead), dropped.first),
            _mm256_blendv_epi8(v.second, each(kDead), dropped.second)};
  }

  // Each lane as high as the highest up to it.
  QUORL_AVX2_INLINE static Cells running_max(const Cells& v) {
    const auto [first, second] = running_max_of_quarters(v);
    const Vector from_first = with_last_before(first, first);
    return {from_first,
            _mm256_max_epi8(with_last_before(second, second),
                            last_of_quarters(_mm256_permute4x64_epi64(from_first, 0xEE)))};
  }
  // Half keeps the same value in all lanes of `best`, so taking it in before the running maximum
  // gives the same as after it.
  QUORL_AVX2_INLINE static Cells best_up_to(const Cells& v, const Cells& best) {
    return running_max(higher(v, best));
  }
  // The highest of 32 lanes or more before each one: no gap is longer.
  QUORL_AVX2_INLINE static Cells highest_before(const Cells& v, int32_t) {
    const auto [first, second] = running_max_of_quarters(v);
    const Vector before_first = _mm256_permute2x128_si256(each(kDead), first, 0x20);
    const Vector before_second = _mm256_permute2x128_si256(first, second, 0x21);
    return {_mm256_max_epi8(_mm256_alignr_epi8(first, before_first, 15),
                            last_of_quarters(before_first)),
            _mm256_max_epi8(_mm256_max_epi8(_mm256_alignr_epi8(second, before_second, 15),
                                            last_of_quarters(before_second)),
                            last_of_quarters(first))};
  }
  // The first column of the lanes moves on by one with each row, so the same column lies one lane
  // lower in the next row. Lane 31 takes its value from lane 32, and lane 63 gets a dead cell.
  QUORL_AVX2_INLINE static Cells one_down(const Cells& v) {
    return {
        _mm256_alignr_epi8(_mm256_permute2x128_si256(v.first, v.second, 0x21), v.first, 1),
        _mm256_alignr_epi8(_mm256_permute2x128_si256(v.second, each(kDead), 0x21), v.second, 1)};
  }
  // After best_up_to the last lane holds the highest of all, which this spreads for the next row
  // to compare with.
  QUORL_AVX2_INLINE static Cells all_as_last(const Cells& v) {
    const Vector last = last_of_quarters(_mm256_permute4x64_epi64(v.second, 0xEE));
    return {last, last};
  }
  // The 32 bits taken out hold four lanes; the cast keeps the lowest one and restores its sign.
  QUORL_AVX2_INLINE static int32_t first(const Cells& v) {
    return static_cast<Cell>(_mm_cvtsi128_si32(_mm256_castsi256_si128(v.first)));
  }

  // The scores for the letters 0 to 15 and 16 to 31, twice each.
  QUORL_AVX2_INLINE static Cells pairs(const uint8_t* letters, const TwoVectors& row) {
    const auto [first, second] = load(letters);
    return {pairs(first, row), pairs(second, row)};
  }

 private:
  // The shuffle looks only at the low four bits of a letter below 128, so both tables are read and
  // bit 4 picks the result. Letter 20 reads entry 4 of both, and 20 << 3 = 160 has the top bit
  // set, which takes the entry from row.second.
  QUORL_AVX2_INLINE static Vector pairs(Vector letters, const TwoVectors& row) {
    const Vector is_upper = _mm256_slli_epi16(letters, 3);  // bit 4 of each letter as its sign
    return _mm256_blendv_epi8(_mm256_shuffle_epi8(row.first, letters),
                              _mm256_shuffle_epi8(row.second, letters), is_upper);
  }
  // The shifts by 1, 2, 4 and 8 lanes double the reach each time, to 16 lanes in the end. They
  // stay within a quarter and bring in dead cells, which can't win a maximum.
  QUORL_AVX2_INLINE static Vector running_max_of_quarters(Vector v) {
    const Vector dead = each(kDead);
    v = _mm256_max_epi8(v, _mm256_alignr_epi8(v, dead, 15));
    v = _mm256_max_epi8(v, _mm256_alignr_epi8(v, dead, 14));
    v = _mm256_max_epi8(v, _mm256_alignr_epi8(v, dead, 12));
    return _mm256_max_epi8(v, _mm256_alignr_epi8(v, dead, 8));
  }
  QUORL_AVX2_INLINE static Cells running_max_of_quarters(const Cells& v) {
    return {running_max_of_quarters(v.first), running_max_of_quarters(v.second)};
  }
  QUORL_AVX2_INLINE static Vector last_of_quarters(Vector v) {
    return _mm256_shuffle_epi8(v, _mm256_set1_epi8(15));
  }
  QUORL_AVX2_INLINE static Vector with_last_before(Vector v, Vector before) {
    return _mm256_max_epi8(v,
                           last_of_quarters(_mm256_permute2x128_si256(each(kDead), before, 0x20)));
  }
};

// The scores of a row in bytes, and dead cells behind the letters.
QUORL_AVX2_INLINE Vector row_of_bytes(const ScoreRow& row) {
  // Each bit of the mask stands for four bytes, so bit 7 replaces bytes 28 to 31.
  constexpr int32_t kLastFour = 1 << 7;
  return _mm256_blend_epi32(row.bytes(), ByteCells::each(ByteCells::kDead), kLastFour);
}

// Rows of the score matrix.
class ByteRows {
 public:
  using Lanes = ByteCells;
  static constexpr bool kAreKnown = true;  // before they are used

  QUORL_AVX2 ByteRows(const ScoreRows& scores, int32_t gap_open) {
    // Bytes chosen here become 0 before the minimum is taken, and as `lowest` starts at 0 they
    // can't change it. Leaving out column letter 0 is allowed because scores_fit rejects a half
    // whose copied columns contain it.
    const Vector gap = _mm256_setr_epi8(-1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                        0, 0, 0, 0, 0, 0, 0, 0, -1, -1, -1, -1);
    Vector lowest = _mm256_setzero_si256();
    for (int32_t letter = 0; letter < kScoredLetters; ++letter) {
      const ScoreRow row(scores[letter]);
      // One score that is too high rules out the whole matrix, even if its letter never occurs in
      // the sequences.
      fits_ = fits_ && !row.has_above(kHighestByteScore);
      const Vector bytes = row_of_bytes(row);
      if (letter > 0) lowest = _mm256_min_epi8(lowest, _mm256_andnot_si256(gap, bytes));
      _mm256_store_si256(reinterpret_cast<Vector*>(&rows_[letter * kRowSize]), bytes);
    }
    alignas(32) std::array<int8_t, kRowSize> all_lowest;
    _mm256_store_si256(reinterpret_cast<Vector*>(all_lowest.data()), lowest);
    // For example, with a gap_open of 11 and a lowest score of -4 this is 7, so only a row with a
    // pair of 8 or more has its gaps opened from all cells.
    highest_common_pair_ =
        std::max<int32_t>(gap_open + std::ranges::min(all_lowest), ByteCells::kDead);
  }
  bool fits() const { return fits_; }
  int32_t highest_common_pair() const { return highest_common_pair_; }
  // Both halves of a register get the same 16 scores, since a shuffle can't reach across them. The
  // aligned loads rely on rows_ being aligned and kRowSize being 32.
  QUORL_AVX2_INLINE TwoVectors row(const XDropRows& rows, int32_t at) const {
    const auto from = reinterpret_cast<const __m128i*>(&rows_[size_t{rows.letters[at]} * kRowSize]);
    return {_mm256_broadcastsi128_si256(_mm_load_si128(from)),
            _mm256_broadcastsi128_si256(_mm_load_si128(from + 1))};
  }

 private:
  alignas(32) int8_t rows_[kScoredLetters * kRowSize];
  int32_t highest_common_pair_;
  bool fits_ = true;
};

// The same for scores by position, each of which is needed once.
struct PositionRows {
  using Lanes = ByteCells;
  // With this, next_row collects the highest score of each letter and opens gaps from all cells in
  // every row. Scores that were too high show only at the end, when finish does the half again
  // with xdrop_align.
  static constexpr bool kAreKnown = false;
  QUORL_AVX2_INLINE TwoVectors row(const XDropRows& rows, int32_t at) const {
    const Vector bytes = row_of_bytes(ScoreRow(rows.scores[static_cast<size_t>(at)]));
    return {_mm256_permute2x128_si256(bytes, bytes, 0x00),
            _mm256_permute2x128_si256(bytes, bytes, 0x11)};
  }
};

}  // namespace

// When this returns false, *result is untouched and the caller needs another form. Costs, kind of
// rows and scores are taken from `left` alone, so `right` must have the same.
bool xdrop_both_ways_avx2(const XDropProblem& left, const XDropProblem& right, GapDPMemory* memory,
                          XDropBothWays* result) {
  const XDropRows& rows = left.rows;
  Start<ByteCells> start(left);
  if (!start.fits) return false;
  if (rows.kind == XDropRows::kPositions) {
    *result = align_halves(PositionRows(), start, left, right, memory);
    return true;
  }
  if (rows.kind != XDropRows::kLetters) return false;
  const ByteRows scores(rows.scores, left.gap_first - left.gap_next);
  // This has to come before the alignment, as scores_fit doesn't check the height of scores for
  // rows that are known.
  if (!scores.fits()) return false;
  *result = align_halves(scores, start, left, right, memory);
  return true;
}

}  // namespace quorl

#endif
