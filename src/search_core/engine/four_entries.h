// Four entries of a table from places that have nothing to do with each other. To take them one by
// one is faster than the instructions for that.
#pragma once

#include <cstdint>

#include "search_core/engine/avx2.h"

namespace quorl {

// `index` must lie in memory; to take it from a vector would cost what this saves.
template <class Index>
QUORL_AVX2_INLINE __m128i load_four(const int32_t* from, const Index* index) {
  __m128i four = _mm_cvtsi32_si128(from[index[0]]);
  four = _mm_insert_epi32(four, from[index[1]], 1);
  four = _mm_insert_epi32(four, from[index[2]], 2);
  return _mm_insert_epi32(four, from[index[3]], 3);
}
template <class Index>
QUORL_AVX2_INLINE void store_four(__m128i four, int32_t* to, const Index* index) {
  to[index[0]] = _mm_extract_epi32(four, 0);
  to[index[1]] = _mm_extract_epi32(four, 1);
  to[index[2]] = _mm_extract_epi32(four, 2);
  to[index[3]] = _mm_extract_epi32(four, 3);
}

}  // namespace quorl
