// Diagonals in the lanes of AVX-512 registers. What that gains stands in xdrop_avx512.cpp.
#include "search_core/extend/xdrop_core.h"

#ifdef __x86_64__
#include "search_core/extend/xdrop_cells_avx512.h"

namespace quorl {
namespace {

// The scores of a row as they are, and dead cells behind the letters.
struct WholeScores {
  // The mask ends the second load at the last scored letter, so nothing behind the row is read.
  Vector lower, upper;  // of the letters 0 to 15 and the others
  QUORL_AVX512_INLINE WholeScores(const int32_t* row, int32_t dead)
      : lower(_mm512_loadu_si512(row)),
        upper(_mm512_mask_loadu_epi32(_mm512_set1_epi32(dead), (1 << (kScoredLetters - 16)) - 1,
                                      row + 16)) {}
};

// Rows of the score matrix in bytes.
class ByteRows {
 public:
  using Lanes = ByteCells;
  static constexpr bool kAreKnown = true;  // before they are used

  QUORL_AVX512 ByteRows(const ScoreRows& scores, int32_t gap_open) {
    constexpr __mmask16 kNotGap = 0xFFFE, kLastLetters = (1 << (kScoredLetters - 16)) - 1;
    Vector highest = _mm512_setzero_si512(), lowest = _mm512_setzero_si512();
    for (int32_t letter = 0; letter < kScoredLetters; ++letter) {
      const auto [lower, upper] = WholeScores(scores[letter], ByteCells::kDead);
      highest = _mm512_max_epi32(highest, _mm512_max_epi32(lower, upper));
      if (letter > 0) {
        // Row 0 is skipped and kNotGap masks out column 0, so the scores of letter 0 don't count
        // here. kLastLetters does the same for the dead filler, which would otherwise pull the
        // minimum down.
        lowest = _mm512_mask_min_epi32(lowest, kNotGap, lowest, lower);
        lowest = _mm512_mask_min_epi32(lowest, kLastLetters, lowest, upper);
      }
      const auto to = reinterpret_cast<__m128i*>(&rows_[letter * kRowSize]);
      // Narrowing saturates, so -300 is stored as -128. A high score would be cut to 127, but
      // fits_ is worked out from the 32-bit values and still tells.
      _mm_store_si128(to, _mm512_cvtsepi32_epi8(lower));
      _mm_store_si128(to + 1, _mm512_cvtsepi32_epi8(upper));
    }
    fits_ = _mm512_reduce_max_epi32(highest) <= kHighestByteScore;
    // With gap_open 11 and a lowest score of -4 this gives 7. The bound keeps very low scores from
    // leaving the range of a cell.
    highest_common_pair_ =
        std::max<int32_t>(gap_open + _mm512_reduce_min_epi32(lowest), ByteCells::kDead);
  }
  bool fits() const { return fits_; }
  int32_t highest_common_pair() const { return highest_common_pair_; }
  // The letter must be below kScoredLetters, as no other row is filled.
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    return _mm512_loadu_si512(&rows_[size_t{rows.letters[at]} * kRowSize]);
  }

 private:
  // row() loads 64 bytes although a row fills 32, so the spare row keeps the load for the last
  // letter inside the array.
  alignas(64) int8_t rows_[(kScoredLetters + 1) * kRowSize];
  int32_t highest_common_pair_;
  bool fits_;
};

// Rows of all kinds in cells of a byte or two, for scores by position, each of which is needed
// once, and for large ones.
template <class RowLanes>
struct AnyRows {
  using Lanes = RowLanes;
  static constexpr bool kAreKnown = false;
  QUORL_AVX512_INLINE Vector row(const XDropRows& rows, int32_t at) const {
    const Vector dead = _mm512_set1_epi16(Lanes::kDead);
    Vector words;
    if (rows.kind == XDropRows::kShortPositions) {
      words = _mm512_mask_loadu_epi16(dead, (1 << kScoredLetters) - 1, rows.short_scores[at]);
    } else {
      const auto [lower, upper] = WholeScores(rows.of(at), Lanes::kDead);
      words = _mm512_inserti64x4(_mm512_castsi256_si512(_mm512_cvtsepi32_epi16(lower)),
                                 _mm512_cvtsepi32_epi16(upper), 1);
    }
    if constexpr (sizeof(typename Lanes::Cell) == 2) return words;
    // Saturates again: 300 becomes 127 and doesn't wrap to 44.
    return _mm512_zextsi256_si512(_mm512_cvtsepi16_epi8(words));
  }
};

// False means that the costs don't fit these cells; *result is then untouched and the caller can
// try wider ones.
template <class Rows>
bool align(const XDropProblem& left, const XDropProblem& right, GapDPMemory* memory,
           XDropBothWays* result) {
  Start<typename Rows::Lanes> start(left);
  if (start.fits) *result = align_halves(Rows(), start, left, right, memory);
  return start.fits;
}

}  // namespace

// Tries bytes first, then words. The kind of rows and the costs are read from left alone, so right
// has to share them.
bool xdrop_both_ways_avx512(const XDropProblem& left, const XDropProblem& right,
                            GapDPMemory* memory, XDropBothWays* result) {
  const XDropRows& rows = left.rows;
  if (rows.kind == XDropRows::kLetters) {
    if (Start<ByteCells> start(left); start.fits) {
      const ByteRows scores(rows.scores, left.gap_first - left.gap_next);
      if (scores.fits()) {
        *result = align_halves(scores, start, left, right, memory);
        return true;
      }
    }
  } else if (align<AnyRows<ByteCells>>(left, right, memory, result)) {
    return true;
  }
  // Matrices come here too when bytes can't hold them, since AnyRows narrows each row from its
  // 32-bit scores on demand.
  return align<AnyRows<WordCells<2>>>(left, right, memory, result);
}

bool xdrop_one_way_avx512(const XDropProblem& problem, GapDPMemory* memory, XDropResult* result) {
  using Rows = AnyRows<WordCells<3>>;
  const Start<Rows::Lanes> start(problem);
  // Where the start doesn't fit, memory and result stay as they were.
  return start.fits && align_with_traceback(Rows(), start, problem, memory, result);
}

}  // namespace quorl

#endif
