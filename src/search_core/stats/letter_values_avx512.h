// A value for each letter of proteins, looked up for eight letters at once.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "search_core/engine/avx512.h"

namespace quorl {

class LetterValues {
 public:
  static constexpr size_t kLetters = 32;  // that may be asked for

  // Those of letters behind the last one are 0.
  QUORL_AVX512_INLINE explicit LetterValues(std::span<const double> values) {
    alignas(64) std::array<double, kLetters> all{};
    std::copy(values.begin(), values.end(), all.begin());
    for (size_t i = 0; i < 4; ++i) table_[i] = _mm512_load_pd(&all[8 * i]);
  }

  QUORL_AVX512_INLINE __m512d of(const uint8_t* letters) const {
    const __m512i codes =
        _mm512_cvtepu8_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(letters)));
    const __m512d lower = _mm512_permutex2var_pd(table_[0], codes, table_[1]);
    const __m512d upper = _mm512_permutex2var_pd(table_[2], codes, table_[3]);
    return _mm512_mask_mov_pd(lower, _mm512_test_epi64_mask(codes, _mm512_set1_epi64(16)), upper);
  }

 private:
  __m512d table_[4];
};

}  // namespace quorl
