// Follows eight diagonals at a time. Greedy searches of reads in a genome (qgreedy) take a quarter
// less time.
#include "search_core/extend/greedy/runs.h"

#ifdef __x86_64__
#include <algorithm>

#include "search_core/engine/avx512.h"

namespace quorl {
namespace {

constexpr int32_t kLanes = 8;

// The bases from each offset on, the first one in the highest bits.
QUORL_AVX512_INLINE __m512i bases_from(const uint8_t* bases, __m256i offsets, __mmask8 used) {
  const __m512i swap =
      _mm512_broadcast_i32x4(_mm_set_epi64x(0x08090A0B0C0D0E0F, 0x0001020304050607));
  const __m512i bytes = _mm512_mask_i32gather_epi64(_mm512_setzero_si512(), used,
                                                    _mm256_srli_epi32(offsets, 2), bases, 1);
  const __m256i passed = _mm256_slli_epi32(_mm256_and_si256(offsets, _mm256_set1_epi32(3)), 1);
  return _mm512_sllv_epi64(_mm512_shuffle_epi8(bytes, swap), _mm512_cvtepi32_epi64(passed));
}

// The largest value of each lane and the first diagonal that has it.
struct Largest {
  __m256i values, places;

  QUORL_AVX512_INLINE Largest() : values(_mm256_set1_epi32(-1)), places(_mm256_setzero_si256()) {}
  QUORL_AVX512_INLINE void add(__mmask8 used, __m256i own, __m256i own_places) {
    const __mmask8 larger = _mm256_mask_cmpgt_epi32_mask(used, own, values);
    values = _mm256_mask_mov_epi32(values, larger, own);
    places = _mm256_mask_mov_epi32(places, larger, own_places);
  }
  QUORL_AVX512_INLINE void get(int32_t* value, int32_t* place) const {
    *value = largest_of(values);
    const __mmask8 same = _mm256_cmpeq_epi32_mask(values, _mm256_set1_epi32(*value));
    *place = -largest_of(
        _mm256_mask_sub_epi32(_mm256_set1_epi32(INT32_MIN), same, _mm256_setzero_si256(), places));
  }
  QUORL_AVX512_INLINE static int32_t largest_of(__m256i lanes) {
    const __m128i four =
        _mm_max_epi32(_mm256_castsi256_si128(lanes), _mm256_extracti128_si256(lanes, 1));
    const __m128i two = _mm_max_epi32(four, _mm_shuffle_epi32(four, 0x4E));
    return _mm_cvtsi128_si32(_mm_max_epi32(two, _mm_shuffle_epi32(two, 0xB1)));
  }
};

// Runs of kMostAtOnce bases may be longer.
QUORL_AVX512 __m256i complete_runs(const GreedyStep& step, __mmask8 long_runs, __m256i offsets1,
                                   __m256i offsets2, __m256i runs) {
  alignas(32) int32_t lengths[kLanes], from1[kLanes], from2[kLanes];
  _mm256_store_si256(reinterpret_cast<__m256i*>(lengths), runs);
  _mm256_store_si256(reinterpret_cast<__m256i*>(from1), _mm256_add_epi32(offsets1, runs));
  _mm256_store_si256(reinterpret_cast<__m256i*>(from2), _mm256_add_epi32(offsets2, runs));
  for (uint32_t left = long_runs; left != 0; left &= left - 1) {
    const uint32_t i = _tzcnt_u32(left);
    lengths[i] += step.exact_run(step.pair, from1[i], from2[i]);
  }
  return _mm256_load_si256(reinterpret_cast<const __m256i*>(lengths));
}

}  // namespace

QUORL_AVX512 GreedyFront follow_row_avx512(const GreedyStep& step, const uint8_t* bases1,
                                           const uint8_t* bases2) {
  const __m256i zero = _mm256_setzero_si256();
  const __m256i length1 = _mm256_set1_epi32(step.length1);
  const __m256i length2 = _mm256_set1_epi32(step.length2);
  __m256i places = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
  __m256i most1 = zero, most2 = zero, longest_rest = zero;
  Largest sums, runs;
  GreedyFront front = {step.count, -1, false, 0, 0, 0, 0, 0, 0, 0};
  for (int32_t i = 0; i < step.count; i += kLanes) {
    // BZHI looks at the last eight bits of a number only.
    const auto lanes_left = static_cast<uint32_t>(std::min(step.count - i, kLanes));
    const auto used = static_cast<__mmask8>(_bzhi_u32(0xFF, lanes_left));
    const auto previous = [&](int32_t diagonal)
        __attribute__((QUORL_AVX512_TARGET, always_inline)) {
      return _mm256_maskz_loadu_epi32(used, step.previous + i + diagonal);
    };
    const __m256i offsets2 = _mm256_max_epi32(
        previous(-1),
        _mm256_add_epi32(_mm256_max_epi32(previous(0), previous(1)), _mm256_set1_epi32(1)));
    const __m256i offsets1 =
        _mm256_add_epi32(offsets2, _mm256_add_epi32(places, _mm256_set1_epi32(step.diagonal)));
    const __mmask8 goes_on = _mm256_mask_cmpge_epi32_mask(used, offsets2, zero) &
                             _mm256_cmpge_epi32_mask(_mm256_add_epi32(offsets1, offsets2),
                                                     _mm256_set1_epi32(step.least_sum));
    const __m256i left =
        _mm256_min_epi32(_mm256_sub_epi32(length1, offsets1), _mm256_sub_epi32(length2, offsets2));
    const __mmask8 has_bases = _mm256_mask_cmpgt_epi32_mask(goes_on, left, zero);
    const __m512i differences = _mm512_xor_si512(bases_from(bases1, offsets1, has_bases),
                                                 bases_from(bases2, offsets2, has_bases));
    const __m256i matching =
        _mm512_cvtepi64_epi32(_mm512_srli_epi64(_mm512_lzcnt_epi64(differences), 1));
    const __m256i most = _mm256_set1_epi32(kMostAtOnce);
    __m256i lengths = _mm256_maskz_min_epi32(has_bases, _mm256_min_epi32(matching, most), left);
    const __mmask8 long_runs = _mm256_cmpeq_epi32_mask(lengths, most);
    if (long_runs) lengths = complete_runs(step, long_runs, offsets1, offsets2, lengths);

    const __m256i ends1 = _mm256_add_epi32(offsets1, lengths);
    const __m256i ends2 = _mm256_add_epi32(offsets2, lengths);
    _mm256_mask_storeu_epi32(
        step.offsets + i, used,
        _mm256_mask_mov_epi32(_mm256_set1_epi32(kUnreachable), goes_on, ends2));
    if (goes_on) {
      if (front.last < 0) front.first = i + static_cast<int32_t>(_tzcnt_u32(goes_on));
      front.last = i + 31 - __builtin_clz(goes_on);
    }
    front.has_end |= (_mm256_mask_cmpeq_epi32_mask(goes_on, ends1, length1) |
                      _mm256_mask_cmpeq_epi32_mask(goes_on, ends2, length2)) != 0;
    most1 = _mm256_mask_max_epi32(most1, goes_on, most1, ends1);
    most2 = _mm256_mask_max_epi32(most2, goes_on, most2, ends2);
    longest_rest =
        _mm256_mask_max_epi32(longest_rest, goes_on, longest_rest, _mm256_sub_epi32(left, lengths));
    sums.add(goes_on, _mm256_add_epi32(ends1, ends2), places);
    runs.add(goes_on, lengths, places);
    places = _mm256_add_epi32(places, _mm256_set1_epi32(kLanes));
  }
  front.most1 = Largest::largest_of(most1);
  front.most2 = Largest::largest_of(most2);
  front.longest_rest = Largest::largest_of(longest_rest);
  sums.get(&front.sum, &front.sum_at);
  runs.get(&front.run, &front.run_at);
  return front;
}

}  // namespace quorl

#endif
