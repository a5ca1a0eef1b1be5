// The X-drop aligner with AVX2 instructions: 32 cells of a byte or 16 of two at a time. This and
// xdrop_diagonals_avx2.cpp save protein searches (quorlp) two thirds of their time.
#include "search_core/extend/xdrop_core.h"

#ifdef __x86_64__
#include <array>
#include <bit>

#include "search_core/extend/score_row_avx2.h"

// Both macros must be set before xdrop_vectors.h is included, because its templates are built for
// the instruction set they name.
#define QUORL_XDROP QUORL_AVX2
#define QUORL_XDROP_INLINE QUORL_AVX2_INLINE
#include "search_core/extend/xdrop_vectors.h"

namespace quorl {

namespace {

// What does not depend on the size of the cells. A comparison sets all bits of a lane.
template <class CellType>
struct Avx2Lanes {
  using Vector = __m256i;
  using Cell = CellType;
  // 32 for cells of a byte, 16 for cells of two.
  static constexpr int32_t kLanes = sizeof(Vector) / sizeof(Cell);

  // Needs an address aligned to 32 bytes, as does store; other addresses fault.
  QUORL_XDROP_INLINE static Vector load(const void* from) {
    return _mm256_load_si256(static_cast<const Vector*>(from));
  }
  QUORL_XDROP_INLINE static void store(void* to, Vector v) {
    _mm256_store_si256(static_cast<Vector*>(to), v);
  }
  // Extracts 16 bits in either case; for cells of a byte the cast keeps the lower half, which is
  // lane 0.
  QUORL_XDROP_INLINE static Cell first_cell(Vector v) {
    return static_cast<Cell>(_mm256_extract_epi16(v, 0));
  }

  // The first where the mask has no lane, else the second; cleared lanes; both vectors' bits.
  QUORL_XDROP_INLINE static Vector select(Vector a, Vector b, Vector mask) {
    // The blend looks at the top bit of each byte, so a mask must fill whole lanes, as comparisons
    // do.
    return _mm256_blendv_epi8(a, b, mask);
  }
  QUORL_XDROP_INLINE static Vector clear(Vector v, Vector mask) {
    return _mm256_andnot_si256(mask, v);
  }
  QUORL_XDROP_INLINE static Vector unite(Vector a, Vector b) { return _mm256_or_si256(a, b); }

  // One bit for each byte, so a lane of two bytes yields two equal bits. first and last_outside
  // turn bit numbers back into lanes.
  QUORL_XDROP_INLINE static uint32_t bits(Vector mask) {
    return static_cast<uint32_t>(_mm256_movemask_epi8(mask));
  }
  QUORL_XDROP_INLINE static bool any(Vector mask) { return bits(mask) != 0; }
  // An empty mask gives kLanes, since counting the zeros of 0 yields 32.
  QUORL_XDROP_INLINE static int32_t first(Vector mask) {
    return std::countr_zero(bits(mask)) / int{sizeof(Cell)};
  }
  // -1 when all are in the mask.
  QUORL_XDROP_INLINE static int32_t last_outside(Vector mask) {
    // The shift divides by the cell size and rounds down. With two-byte cells and lanes 0 to 4
    // outside, the highest bit is 9 and the lane 4. With none outside, 31 - 32 = -1 stays -1,
    // where a division by 2 would give 0.
    return (31 - std::countl_zero(~bits(mask))) >> (sizeof(Cell) - 1);
  }

  // The lanes moved up by one; `before` gives its last one to the first.
  QUORL_XDROP_INLINE static Vector shift_up(Vector v, Vector before) {
    // The byte shift works within 128-bit halves, so each half needs the one before it: the upper
    // half of `before` for the lower, and the lower half of `v` for the upper.
    return _mm256_alignr_epi8(v, _mm256_permute2x128_si256(before, v, 0x21), 16 - sizeof(Cell));
  }
  QUORL_XDROP_INLINE static Vector broadcast_last(Vector v) {
    // Copies the top 64 bits to all four quarters first, as the byte shuffle can't cross halves.
    // It then repeats byte 7, or bytes 6 and 7, of each quarter.
    const Vector last = _mm256_permute4x64_epi64(v, 0xFF);
    return _mm256_shuffle_epi8(last, _mm256_set1_epi16(sizeof(Cell) == 1 ? 0x0707 : 0x0706));
  }

  // In which columns of a block restricted alignments may have gaps.
  QUORL_XDROP_INLINE static Vector restricted_columns(int32_t begin) {
    // The pattern repeats after 160 or 80 columns, multiples of both the lane count and ten.
    // `begin` must be a multiple of kLanes, which keeps the load aligned and inside the table. For
    // begin = 192 and 32 lanes it loads from 32, and lane 8 is set for column 200.
    constexpr int32_t kPeriod = 5 * kLanes;
    alignas(32) static constexpr auto kMasks = [] {
      std::array<Cell, kPeriod> masks{};
      for (size_t i = 0; i < masks.size(); i += kRestrictedMultiple) masks[i] = -1;
      return masks;
    }();
    return load(&kMasks[static_cast<size_t>(begin % kPeriod)]);
  }
};

// Cells of one byte, enough for matrices that are not scaled: the live cells of a row lie close
// together.
struct Bytes : Avx2Lanes<int8_t> {
  static constexpr int32_t kHighestScore = kHighestByteScore;

  QUORL_XDROP_INLINE static Vector all(int32_t value) {
    return _mm256_set1_epi8(static_cast<int8_t>(value));
  }
  QUORL_XDROP_INLINE static Vector lane_numbers() {
    return _mm256_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19,
                            20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31);
  }
  // Additions and subtractions saturate: -120 - 20 stays at -128 instead of wrapping round to 116.
  // A dead cell thus can't turn into a high score.
  QUORL_XDROP_INLINE static Vector add(Vector a, Vector b) { return _mm256_adds_epi8(a, b); }
  QUORL_XDROP_INLINE static Vector subtract(Vector a, Vector b) { return _mm256_subs_epi8(a, b); }
  QUORL_XDROP_INLINE static Vector max(Vector a, Vector b) { return _mm256_max_epi8(a, b); }
  QUORL_XDROP_INLINE static Vector greater(Vector a, Vector b) { return _mm256_cmpgt_epi8(a, b); }
  QUORL_XDROP_INLINE static Vector equal(Vector a, Vector b) { return _mm256_cmpeq_epi8(a, b); }

  // Each lane as high as the highest up to it.
  QUORL_XDROP_INLINE static Vector running_max(Vector v) {
    // Shifts by 1, 2, 4 and 8 lanes double the reach each time, so after four steps each lane has
    // the maximum of its half up to itself. INT8_MIN fills the gaps because it never wins.
    const Vector lowest = all(INT8_MIN);
    v = max(v, _mm256_alignr_epi8(v, lowest, 15));
    v = max(v, _mm256_alignr_epi8(v, lowest, 14));
    v = max(v, _mm256_alignr_epi8(v, lowest, 12));
    v = max(v, _mm256_alignr_epi8(v, lowest, 8));
    // Carries the highest value of the lower half, now in its byte 15, to every lane of the upper
    // half. The lower half is compared with INT8_MIN and stays as it is.
    const Vector lower_half = _mm256_permute2x128_si256(v, lowest, 0x02);
    return max(v, _mm256_shuffle_epi8(lower_half, _mm256_set1_epi16(0x0F0F)));
  }

  // A row's scores as two tables of 16 letters, each repeated in both halves, because the byte
  // shuffle looks up only 16 entries within its own half. too_high tells that the row has a score
  // above kHighestScore, and must be checked before the scores are used.
  struct Scores {
    bool too_high;
    Vector lower, upper;

    template <class Score>
    QUORL_XDROP_INLINE explicit Scores(const Score* row) : Scores(ScoreRow(row)) {}
    QUORL_XDROP_INLINE explicit Scores(const ScoreRow& row) {
      too_high = row.has_above(kHighestScore);
      const Vector scores = row.bytes();
      lower = _mm256_permute2x128_si256(scores, scores, 0x00);
      upper = _mm256_permute2x128_si256(scores, scores, 0x11);
    }
    QUORL_XDROP_INLINE Vector of(const uint8_t* letters) const {
      const Vector codes = load(letters);
      // The shuffles use the low four bits and this sign picks the table. Letter 21 is 10101 in
      // binary: its low bits give entry 5, and bit 4 moved to bit 7 selects `upper`. Bits spilling
      // over from the neighbouring byte land below the sign, where the blend ignores them.
      const Vector is_upper = _mm256_slli_epi16(codes, 3);  // bit 4 of each letter as its sign
      return _mm256_blendv_epi8(_mm256_shuffle_epi8(lower, codes),
                                _mm256_shuffle_epi8(upper, codes), is_upper);
    }
  };

  // A row's trace may start at any address, so the store is unaligned. It writes 32 bytes even
  // when fewer cells count, and needs that much room.
  QUORL_XDROP_INLINE static void store_trace(uint8_t* to, Vector bytes) {
    _mm256_storeu_si256(reinterpret_cast<Vector*>(to), bytes);
  }
};

// Cells of two bytes, for all else.
struct Words : Avx2Lanes<int16_t> {
  static constexpr int32_t kHighestScore = kHighestWordScore;

  QUORL_XDROP_INLINE static Vector all(int32_t value) {
    return _mm256_set1_epi16(static_cast<int16_t>(value));
  }
  QUORL_XDROP_INLINE static Vector lane_numbers() {
    return _mm256_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
  }
  QUORL_XDROP_INLINE static Vector add(Vector a, Vector b) { return _mm256_adds_epi16(a, b); }
  QUORL_XDROP_INLINE static Vector subtract(Vector a, Vector b) { return _mm256_subs_epi16(a, b); }
  QUORL_XDROP_INLINE static Vector max(Vector a, Vector b) { return _mm256_max_epi16(a, b); }
  QUORL_XDROP_INLINE static Vector greater(Vector a, Vector b) { return _mm256_cmpgt_epi16(a, b); }
  QUORL_XDROP_INLINE static Vector equal(Vector a, Vector b) { return _mm256_cmpeq_epi16(a, b); }

  QUORL_XDROP_INLINE static Vector running_max(Vector v) {
    // Three shifts, by 1, 2 and 4 lanes, cover the eight lanes of a half. The last word of the
    // lower half is then carried to the upper one, as for bytes.
    const Vector lowest = all(INT16_MIN);
    v = max(v, _mm256_alignr_epi8(v, lowest, 14));
    v = max(v, _mm256_alignr_epi8(v, lowest, 12));
    v = max(v, _mm256_alignr_epi8(v, lowest, 8));
    const Vector lower_half = _mm256_permute2x128_si256(v, lowest, 0x02);
    return max(v, _mm256_shuffle_epi8(lower_half, _mm256_set1_epi16(0x0F0E)));
  }

  // The low and the high bytes of the scores.
  struct Scores {
    bool too_high;
    __m128i low[2], high[2];

    template <class Score>
    QUORL_XDROP_INLINE explicit Scores(const Score* row) : Scores(ScoreRow(row)) {}
    QUORL_XDROP_INLINE explicit Scores(const ScoreRow& row) {
      too_high = row.has_above(kHighestScore);
      // The byte shuffle can't look up 16-bit entries, so each score is split in two: -4, or
      // 0xFFFC, goes as 0xFC into `low` and 0xFF into `high`. Masking and the logical shift keep
      // values within 0 to 255, so the packing doesn't saturate.
      const Vector byte = all(0xFF);
      split(_mm256_packus_epi16(_mm256_and_si256(row.low_letters, byte),
                                _mm256_and_si256(row.high_letters, byte)),
            low);
      split(_mm256_packus_epi16(_mm256_srli_epi16(row.low_letters, 8),
                                _mm256_srli_epi16(row.high_letters, 8)),
            high);
    }
    QUORL_XDROP_INLINE Vector of(const uint8_t* letters) const {
      const __m128i codes = _mm_load_si128(reinterpret_cast<const __m128i*>(letters));
      const __m128i is_upper = _mm_slli_epi16(codes, 3);
      const __m128i low_bytes = select(low, codes, is_upper);
      const __m128i high_bytes = select(high, codes, is_upper);
      // Interleaving puts each low byte before its high byte, which restores the 16-bit scores in
      // letter order.
      return _mm256_set_m128i(_mm_unpackhi_epi8(low_bytes, high_bytes),
                              _mm_unpacklo_epi8(low_bytes, high_bytes));
    }

   private:
    QUORL_XDROP_INLINE static void split(Vector packed, __m128i* halves) {
      // Packing works by halves and leaves the quarters in the order 0, 2, 1, 3; this puts letters
      // 0 to 15 before 16 to 31.
      const Vector ordered = _mm256_permute4x64_epi64(packed, 0xD8);
      halves[0] = _mm256_castsi256_si128(ordered);
      halves[1] = _mm256_extracti128_si256(ordered, 1);
    }
    QUORL_XDROP_INLINE static __m128i select(const __m128i* halves, __m128i codes,
                                             __m128i is_upper) {
      return _mm_blendv_epi8(_mm_shuffle_epi8(halves[0], codes), _mm_shuffle_epi8(halves[1], codes),
                             is_upper);
    }
  };

  QUORL_XDROP_INLINE static void store_trace(uint8_t* to, Vector words) {
    // Packing leaves the wanted bytes in quarters 0 and 2, which are brought together in the lower
    // half. Trace bytes fit in 0 to 255, so none is changed.
    const Vector bytes = _mm256_permute4x64_epi64(_mm256_packus_epi16(words, words), 0x08);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm256_castsi256_si128(bytes));
  }
};

// Drops the trace first, so that rows of a failed attempt with narrower cells don't stay in front.
// The mode is a template argument, which keeps its tests out of the inner loops.
template <class Cells>
bool align(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory, XDropResult* result) {
  memory->forget_trace();
  switch (mode) {
    case XDropMode::kScore:
      return VectorAligner<XDropMode::kScore, Cells>(problem, memory).run(result);
    case XDropMode::kRestricted:
      return VectorAligner<XDropMode::kRestricted, Cells>(problem, memory).run(result);
    default:
      return VectorAligner<XDropMode::kTraceback, Cells>(problem, memory).run(result);
  }
}

}  // namespace

bool xdrop_align_bytes_avx2(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory,
                            XDropResult* result) {
  return align<Bytes>(problem, mode, memory, result);
}
bool xdrop_align_words_avx2(const XDropProblem& problem, XDropMode mode, GapDPMemory* memory,
                            XDropResult* result) {
  return align<Words>(problem, mode, memory, result);
}

namespace {

// Carries on a score-only alignment from a state reached elsewhere. If cells of a byte don't
// suffice, the state is given up and xdrop_align does the whole problem again from the start
// point, so the caller gets a result either way.
template <class State>
XDropResult go_on(const XDropProblem& problem, const State& state, GapDPMemory* memory) {
  XDropResult result;
  if (VectorAligner<XDropMode::kScore, Bytes>(problem, memory).go_on(state, &result)) return result;
  return xdrop_align(problem, XDropMode::kScore, memory);
}

}  // namespace

// The two overloads differ only in the size of the state; both continue with the same cells of a
// byte.
XDropResult xdrop_go_on(const XDropProblem& problem, const XDropState<int8_t, 64>& state,
                        GapDPMemory* memory) {
  return go_on(problem, state, memory);
}
XDropResult xdrop_go_on(const XDropProblem& problem, const XDropState<int8_t, 128>& state,
                        GapDPMemory* memory) {
  return go_on(problem, state, memory);
}

}  // namespace quorl

#endif
