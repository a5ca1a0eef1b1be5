// The X-drop aligner with AVX-512 instructions, for scores that need cells of two bytes. This and
// xdrop_diagonals_avx512.cpp save protein searches (quorlp) 7 % of the time that they take with
// AVX2.
#include "search_core/extend/xdrop_core.h"

#ifdef __x86_64__
#include <bit>

#include "search_core/engine/avx512.h"
#include "search_core/extend/lane_sums_avx512.h"

// The same header as in xdrop_avx2.cpp, built here for AVX-512, so these too must be set before it
// is included.
#define QUORL_XDROP QUORL_AVX512
#define QUORL_XDROP_INLINE QUORL_AVX512_INLINE
#include "search_core/extend/xdrop_vectors.h"

namespace quorl {

namespace {

// Gives VectorAligner the same operations as the AVX2 lanes, on 32 cells at a time. Comparisons
// yield one bit a lane instead of a vector, so lane numbers need no scaling by the cell size. load
// and store need addresses aligned to 64 bytes.
struct Words {
  using Vector = __m512i;
  using Mask = __mmask32;
  using Cell = int16_t;
  static constexpr int32_t kHighestScore = kHighestWordScore;

  QUORL_XDROP_INLINE static Vector load(const void* from) { return _mm512_load_si512(from); }
  QUORL_XDROP_INLINE static void store(void* to, Vector v) { _mm512_store_si512(to, v); }
  QUORL_XDROP_INLINE static Cell first_cell(Vector v) {
    return static_cast<Cell>(_mm_extract_epi16(_mm512_castsi512_si128(v), 0));
  }
  QUORL_XDROP_INLINE static Vector all(int32_t value) {
    return _mm512_set1_epi16(static_cast<int16_t>(value));
  }
  QUORL_XDROP_INLINE static Vector lane_numbers() {
    return _mm512_cvtepu8_epi16(_mm256_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14,
                                                 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27,
                                                 28, 29, 30, 31));
  }

  // Saturates like the AVX2 form, so very low scores stay low instead of wrapping round.
  QUORL_XDROP_INLINE static Vector add(Vector a, Vector b) { return _mm512_adds_epi16(a, b); }
  QUORL_XDROP_INLINE static Vector subtract(Vector a, Vector b) { return _mm512_subs_epi16(a, b); }
  QUORL_XDROP_INLINE static Vector max(Vector a, Vector b) { return _mm512_max_epi16(a, b); }
  QUORL_XDROP_INLINE static Mask greater(Vector a, Vector b) {
    return _mm512_cmpgt_epi16_mask(a, b);
  }
  QUORL_XDROP_INLINE static Mask equal(Vector a, Vector b) { return _mm512_cmpeq_epi16_mask(a, b); }

  QUORL_XDROP_INLINE static Vector select(Vector a, Vector b, Mask mask) {
    return _mm512_mask_mov_epi16(a, mask, b);
  }
  QUORL_XDROP_INLINE static Vector clear(Vector v, Mask mask) {
    // The zeroing move keeps the lanes whose bit is set, hence the inverted mask.
    return _mm512_maskz_mov_epi16(~mask, v);
  }
  QUORL_XDROP_INLINE static Vector unite(Vector a, Vector b) { return _mm512_or_si512(a, b); }
  QUORL_XDROP_INLINE static bool any(Mask mask) { return mask != 0; }
  // An empty mask gives 32, the number of lanes.
  QUORL_XDROP_INLINE static int32_t first(Mask mask) { return std::countr_zero(mask); }
  // With lanes 0 to 4 outside, ~mask is 0x1F and the result 31 - 27 = 4. With none outside it is
  // 31 - 32 = -1.
  QUORL_XDROP_INLINE static int32_t last_outside(Mask mask) { return 31 - std::countl_zero(~mask); }

  QUORL_XDROP_INLINE static Vector shift_up(Vector v, Vector before) {
    return shift_numbers_up(v, before);
  }
  QUORL_XDROP_INLINE static Vector broadcast_last(Vector v) {
    return _mm512_permutexvar_epi16(all(31), v);
  }
  QUORL_XDROP_INLINE static Vector running_max(Vector v) { return running_max_of_numbers(v); }

  // One register holds the scores of 32 letters, so a single permutation looks them up, without
  // the split tables of AVX2.
  struct Scores {
    bool too_high;
    Vector scores;  // by letter

    QUORL_XDROP_INLINE explicit Scores(const int32_t* row) {
      // A row of 32-bit scores is read as 16 and 12 letters, 28 in all. The mask keeps the load
      // from touching memory behind them and sets the last four lanes to 0.
      constexpr __mmask16 kLastLetters = 0x0FFF;
      // The conversion saturates: 40000 becomes 32767, not -25536, so it still counts as high in
      // the comparison below.
      const __m256i low_letters = _mm512_cvtsepi32_epi16(_mm512_loadu_si512(row));
      const __m256i high_letters =
          _mm512_cvtsepi32_epi16(_mm512_maskz_loadu_epi32(kLastLetters, row + 16));
      scores = _mm512_inserti64x4(_mm512_castsi256_si512(low_letters), high_letters, 1);
      too_high = any(greater(scores, all(kHighestScore)));
    }
    // Reads 64 bytes at once, so a short row must have room for 32 scores.
    QUORL_XDROP_INLINE explicit Scores(const int16_t* short_row)
        : scores(_mm512_loadu_si512(short_row)) {
      too_high = any(greater(scores, all(kHighestScore)));
    }
    QUORL_XDROP_INLINE Vector of(const uint8_t* letters) const {
      const __m256i codes = _mm256_load_si256(reinterpret_cast<const __m256i*>(letters));
      // The lookup uses the low five bits of each letter, so letter codes must be below 32.
      return _mm512_permutexvar_epi16(_mm512_cvtepu8_epi16(codes), scores);
    }
  };

  QUORL_XDROP_INLINE static void store_trace(uint8_t* to, Vector words) {
    // Keeps the low byte of each lane and writes 32 bytes at any address, however many of the
    // cells count.
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), _mm512_cvtepi16_epi8(words));
  }
};

}  // namespace

// Any mode but kScore is taken as traceback, so restricted alignments must not be sent here;
// xdrop_align_in_vectors gives those to AVX2.
bool xdrop_align_words_avx512(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory,
                              XDropResult* result) {
  memory->forget_trace();
  if (mode == XDropMode::kScore) {
    return VectorAligner<XDropMode::kScore, Words>(problem, memory).run(result);
  }
  if (xdrop_one_way_avx512(problem, memory, result)) return true;
  // The attempt before may have left rows behind. They must go, since the trace is looked up by
  // row number.
  memory->forget_trace();
  return VectorAligner<XDropMode::kTraceback, Words>(problem, memory).run(result);
}

// Goes on from a state with cells of two bytes. If these don't suffice either, xdrop_align starts
// the problem over.
XDropResult xdrop_go_on(const XDropProblem& problem, const XDropState<int16_t>& state,
                        GapDPMemory* memory) {
  XDropResult result;
  if (VectorAligner<XDropMode::kScore, Words>(problem, memory).go_on(state, &result)) return result;
  return xdrop_align(problem, XDropMode::kScore, memory);
}
// Unlike xdrop_go_on it doesn't start over but returns false, and the caller must then align anew.
// It doesn't forget the trace either, so what is already in memory is not dropped here.
bool xdrop_go_on_tracing(const XDropProblem& problem, const XDropState<int16_t, 96>& state,
                         GapDPMemory* memory, XDropResult* result) {
  return VectorAligner<XDropMode::kTraceback, Words>(problem, memory).go_on(state, result);
}

}  // namespace quorl

#endif
