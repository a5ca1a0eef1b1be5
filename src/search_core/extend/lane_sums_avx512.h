// Scores in 64 lanes, of an extension or a cell each: in one vector of bytes or, where they are
// larger, in two of 16-bit numbers. No sum passes the highest or the lowest number.
#pragma once

#include <cstdint>

#include "search_core/engine/avx512.h"

namespace quorl {

using Vector = __m512i;
struct TwoVectors {
  Vector first, second;  // lanes 0 to 31, and the others
};

// By the type of a score: what holds those of all lanes, and the highest one of an ungapped
// extension that is done in this way.
template <class Score>
struct LaneSums;
template <>
struct LaneSums<int8_t> {
  using Type = Vector;
  static constexpr int32_t kHighest = 100;
  QUORL_AVX512_INLINE static Type all(int32_t value) {
    return _mm512_set1_epi8(static_cast<int8_t>(value));
  }
};
template <>
struct LaneSums<int16_t> {
  using Type = TwoVectors;
  static constexpr int32_t kHighest = 30000;
  QUORL_AVX512_INLINE static Type all(int32_t value) {
    const Vector half = _mm512_set1_epi16(static_cast<int16_t>(value));
    return {half, half};
  }
};

QUORL_AVX512_INLINE Vector load_sums(const int8_t* from) { return _mm512_load_si512(from); }
QUORL_AVX512_INLINE void store_sums(int8_t* to, Vector v) { _mm512_store_si512(to, v); }
QUORL_AVX512_INLINE Vector add(Vector a, Vector b) { return _mm512_adds_epi8(a, b); }
QUORL_AVX512_INLINE Vector subtract(Vector a, Vector b) { return _mm512_subs_epi8(a, b); }
QUORL_AVX512_INLINE Vector higher(Vector a, Vector b) { return _mm512_max_epi8(a, b); }
QUORL_AVX512_INLINE __mmask64 is_above(Vector a, Vector b) { return _mm512_cmpgt_epi8_mask(a, b); }
// Those of `b` in the chosen lanes.
QUORL_AVX512_INLINE Vector choose(Vector a, __mmask64 chosen, Vector b) {
  return _mm512_mask_mov_epi8(a, chosen, b);
}
// Zero in all but them.
QUORL_AVX512_INLINE Vector keep(__mmask64 chosen, Vector v) {
  return _mm512_maskz_mov_epi8(chosen, v);
}
// Puts the chosen ones of 64 numbers behind each other. What lies behind them is overwritten, too.
QUORL_AVX512_INLINE void compress(__mmask64 chosen, const int8_t* from, int8_t* to) {
  _mm512_storeu_si512(to, _mm512_maskz_compress_epi8(chosen, _mm512_load_si512(from)));
}
// Takes them back.
QUORL_AVX512_INLINE void expand(__mmask64 chosen, const int8_t* from, int8_t* to) {
  _mm512_store_si512(
      to, _mm512_mask_expand_epi8(_mm512_load_si512(to), chosen, _mm512_loadu_si512(from)));
}

inline constexpr int32_t kInHalf = 32;
QUORL_AVX512_INLINE __mmask32 first_half(__mmask64 lanes) { return static_cast<__mmask32>(lanes); }
QUORL_AVX512_INLINE __mmask32 second_half(__mmask64 lanes) {
  return static_cast<__mmask32>(lanes >> kInHalf);
}
QUORL_AVX512_INLINE TwoVectors load_sums(const int16_t* from) {
  return {_mm512_load_si512(from), _mm512_load_si512(from + kInHalf)};
}
QUORL_AVX512_INLINE void store_sums(int16_t* to, const TwoVectors& v) {
  _mm512_store_si512(to, v.first);
  _mm512_store_si512(to + kInHalf, v.second);
}
QUORL_AVX512_INLINE TwoVectors add(const TwoVectors& a, const TwoVectors& b) {
  return {_mm512_adds_epi16(a.first, b.first), _mm512_adds_epi16(a.second, b.second)};
}
QUORL_AVX512_INLINE TwoVectors subtract(const TwoVectors& a, const TwoVectors& b) {
  return {_mm512_subs_epi16(a.first, b.first), _mm512_subs_epi16(a.second, b.second)};
}
QUORL_AVX512_INLINE TwoVectors higher(const TwoVectors& a, const TwoVectors& b) {
  return {_mm512_max_epi16(a.first, b.first), _mm512_max_epi16(a.second, b.second)};
}
QUORL_AVX512_INLINE __mmask64 is_above(const TwoVectors& a, const TwoVectors& b) {
  return _mm512_kunpackd(_mm512_cmpgt_epi16_mask(a.second, b.second),
                         _mm512_cmpgt_epi16_mask(a.first, b.first));
}
QUORL_AVX512_INLINE TwoVectors choose(const TwoVectors& a, __mmask64 chosen, const TwoVectors& b) {
  return {_mm512_mask_mov_epi16(a.first, first_half(chosen), b.first),
          _mm512_mask_mov_epi16(a.second, second_half(chosen), b.second)};
}
QUORL_AVX512_INLINE TwoVectors keep(__mmask64 chosen, const TwoVectors& v) {
  return {_mm512_maskz_mov_epi16(first_half(chosen), v.first),
          _mm512_maskz_mov_epi16(second_half(chosen), v.second)};
}
QUORL_AVX512_INLINE void compress(__mmask64 chosen, const int16_t* from, int16_t* to) {
  const auto [first, second] = load_sums(from);
  _mm512_storeu_si512(to, _mm512_maskz_compress_epi16(first_half(chosen), first));
  _mm512_storeu_si512(to + _mm_popcnt_u32(first_half(chosen)),
                      _mm512_maskz_compress_epi16(second_half(chosen), second));
}
QUORL_AVX512_INLINE void expand(__mmask64 chosen, const int16_t* from, int16_t* to) {
  const auto [first, second] = load_sums(to);
  const int16_t* const rest = from + _mm_popcnt_u32(first_half(chosen));
  store_sums(to, {_mm512_mask_expand_epi16(first, first_half(chosen), _mm512_loadu_si512(from)),
                  _mm512_mask_expand_epi16(second, second_half(chosen), _mm512_loadu_si512(rest))});
}

// 32 numbers moved up by one, behind the last of those before them.
QUORL_AVX512_INLINE Vector shift_numbers_up(Vector v, Vector before) {
  // The numbers of a quarter that is moved up as a whole lie before those of the vector.
  return _mm512_alignr_epi8(v, _mm512_alignr_epi64(v, before, 6), 14);
}
// Each of 32 numbers as high as the highest up to it.
QUORL_AVX512_INLINE Vector running_max_of_numbers(Vector v) {
  const Vector lowest = _mm512_set1_epi16(INT16_MIN);
  v = _mm512_max_epi16(v, _mm512_alignr_epi8(v, lowest, 14));
  v = _mm512_max_epi16(v, _mm512_alignr_epi8(v, lowest, 12));
  v = _mm512_max_epi16(v, _mm512_alignr_epi8(v, lowest, 8));
  // The highest of each quarter of the vector counts for those behind it.
  const Vector highest = _mm512_shuffle_epi8(v, _mm512_set1_epi16(0x0F0E));
  const Vector before = _mm512_alignr_epi64(highest, lowest, 6);
  v = _mm512_max_epi16(v, before);
  return _mm512_max_epi16(v, _mm512_alignr_epi64(_mm512_max_epi16(highest, before), lowest, 4));
}

}  // namespace quorl
