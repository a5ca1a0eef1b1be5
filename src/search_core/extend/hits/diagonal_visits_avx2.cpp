// Holds eight hits at a time against their diagonals. Searches that compare proteins take a fifth
// less time on processors without AVX-512, and others when many_hits_avx512.cpp declines.
#include <bit>

#include "search_core/extend/hits/diagonal_visits.h"

#ifdef __x86_64__
#include "search_core/engine/chosen_lanes.h"
#include "search_core/engine/four_entries.h"

namespace quorl {
namespace {

QUORL_AVX2_INLINE __m256i load_each(const int32_t* from, const uint16_t* index) {
  return _mm256_set_m128i(load_four(from, index + 4), load_four(from, index));
}
QUORL_AVX2_INLINE void store_each(__m256i v, int32_t* to, const uint16_t* index) {
  store_four(_mm256_castsi256_si128(v), to, index);
  store_four(_mm256_extracti128_si256(v, 1), to, index + 4);
}

// By the sign of each number of the last vector.
QUORL_AVX2_INLINE __m256i choose(__m256i a, __m256i b, __m256i where) {
  return _mm256_castps_si256(
      _mm256_blendv_ps(_mm256_castsi256_ps(a), _mm256_castsi256_ps(b), _mm256_castsi256_ps(where)));
}

// Whether any two of eight numbers are equal.
QUORL_AVX2_INLINE bool has_equal(__m128i v) {
  const __m128i equal = _mm_or_si128(_mm_or_si128(_mm_cmpeq_epi16(v, _mm_alignr_epi8(v, v, 2)),
                                                  _mm_cmpeq_epi16(v, _mm_alignr_epi8(v, v, 4))),
                                     _mm_or_si128(_mm_cmpeq_epi16(v, _mm_alignr_epi8(v, v, 6)),
                                                  _mm_cmpeq_epi16(v, _mm_alignr_epi8(v, v, 8))));
  return !_mm_testz_si128(equal, equal);
}

}  // namespace

QUORL_AVX2 int32_t DiagonalVisits::visit_avx2(const uint16_t* entries, const uint16_t* words,
                                              int32_t count, int32_t first_word) {
  const auto [levels, offset, reach, window, some_wait] = diagonals_;
  const int32_t first_position = 2 * (first_word + offset);
  int32_t waiting = 0;
  const auto visit_one = [&](int32_t i) {
    const int32_t position = first_position + 2 * words[i];
    int32_t& entry = levels[entries[i]];
    const int32_t level = levels_[i] = entry;
    const auto ahead = static_cast<int32_t>(static_cast<uint32_t>(level) - position);
    // What an extension left is odd.
    const bool waits = level == some_wait || (ahead > 0 && ahead <= reach && ahead % 2 == 0);
    waiting_[waiting] = static_cast<uint16_t>(i);
    waiting += waits;
    entry = waits ? some_wait : ahead <= 0 ? position + window : level;
  };
  const __m256i first_positions = _mm256_set1_epi32(first_position);
  const __m256i reaches = _mm256_set1_epi32(reach), windows = _mm256_set1_epi32(window);
  const __m256i all_wait = _mm256_set1_epi32(some_wait);
  int32_t i = 0;
  for (; i + kAtOnce <= count; i += kAtOnce) {
    const __m128i eight = _mm_loadu_si128(reinterpret_cast<const __m128i*>(entries + i));
    if (has_equal(eight)) [[unlikely]] {
      for (int32_t k = i; k < i + kAtOnce; ++k) visit_one(k);
      continue;
    }
    const __m256i word =
        _mm256_cvtepu16_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(words + i)));
    const __m256i position = _mm256_add_epi32(first_positions, _mm256_add_epi32(word, word));
    const __m256i level = load_each(levels, entries + i);
    const __m256i ahead = _mm256_sub_epi32(level, position);
    const __m256i is_ahead = _mm256_cmpgt_epi32(ahead, _mm256_setzero_si256());
    const __m256i is_passed =
        _mm256_or_si256(_mm256_cmpgt_epi32(ahead, reaches), _mm256_slli_epi32(ahead, 31));
    const __m256i waits = _mm256_or_si256(_mm256_andnot_si256(is_passed, is_ahead),
                                          _mm256_cmpeq_epi32(level, all_wait));
    const __m256i next =
        choose(choose(_mm256_add_epi32(position, windows), level, is_ahead), all_wait, waits);
    store_each(next, levels, entries + i);

    _mm256_storeu_si256(reinterpret_cast<__m256i*>(levels_ + i), level);
    const auto set = static_cast<uint32_t>(_mm256_movemask_ps(_mm256_castsi256_ps(waits)));
    const __m128i lanes =
        _mm_cvtepu8_epi16(_mm_cvtsi64_si128(static_cast<int64_t>(kLanesOfSet[set])));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(waiting_ + waiting),
                     _mm_add_epi16(lanes, _mm_set1_epi16(static_cast<int16_t>(i))));
    waiting += std::popcount(set);
  }
  for (; i < count; ++i) visit_one(i);
  return waiting;
}

}  // namespace quorl

#else

namespace quorl {
int32_t DiagonalVisits::visit_avx2(const uint16_t*, const uint16_t*, int32_t, int32_t) { return 0; }
}  // namespace quorl

#endif
