// A row of scores for vectors of AVX2. For source files about them alone.
#pragma once

#include <cstdint>

#include "search_core/engine/avx2.h"

namespace quorl {

// The scores for the letters 0 to 15 and 16 to 31, in 16 bits each.
struct ScoreRow {
  __m256i low_letters, high_letters;

  QUORL_AVX2_INLINE explicit ScoreRow(const int32_t* row) {
    const auto* from = reinterpret_cast<const __m256i*>(row);
    // Rows end after 28 letters, so the last four come with four that are already there.
    const __m256i last =
        _mm256_permutevar8x32_epi32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(row + 20)),
                                    _mm256_setr_epi32(4, 5, 6, 7, 4, 5, 6, 7));
    low_letters = _mm256_permute4x64_epi64(
        _mm256_packs_epi32(_mm256_loadu_si256(from), _mm256_loadu_si256(from + 1)), 0xD8);
    high_letters =
        _mm256_permute4x64_epi64(_mm256_packs_epi32(_mm256_loadu_si256(from + 2), last), 0xD8);
  }
  QUORL_AVX2_INLINE explicit ScoreRow(const int16_t* short_row) {
    const auto* from = reinterpret_cast<const __m256i*>(short_row);
    low_letters = _mm256_loadu_si256(from);
    high_letters = _mm256_loadu_si256(from + 1);
  }
  QUORL_AVX2_INLINE bool has_above(int32_t score) const {
    return _mm256_movemask_epi8(
               _mm256_cmpgt_epi16(_mm256_max_epi16(low_letters, high_letters),
                                  _mm256_set1_epi16(static_cast<int16_t>(score)))) != 0;
  }
  // The same in bytes, one behind the other.
  QUORL_AVX2_INLINE __m256i bytes() const {
    return _mm256_permute4x64_epi64(_mm256_packs_epi16(low_letters, high_letters), 0xD8);
  }
};

}  // namespace quorl
