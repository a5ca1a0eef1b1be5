// Tests 64 pairs of bytes at a time. One read is found in a genome (quorln) in a third less time.
#include "search_core/lookup/byte_pairs.h"

#ifdef __x86_64__

#include <algorithm>
#include <bit>

#include "search_core/engine/avx512.h"

namespace quorl {
namespace {

constexpr size_t kBytes = 64;  // at once

// A table of all bytes in registers.
struct ByteTable {
  __m512i parts[4];

  QUORL_AVX512_INLINE explicit ByteTable(const std::array<uint8_t, 256>& from) {
    for (size_t i = 0; i < 4; ++i) parts[i] = _mm512_loadu_si512(&from[kBytes * i]);
  }
  // `high` are the bytes with the highest bit.
  QUORL_AVX512_INLINE __m512i operator()(__m512i bytes, __mmask64 high) const {
    return _mm512_mask_blend_epi8(high, _mm512_permutex2var_epi8(parts[0], bytes, parts[1]),
                                  _mm512_permutex2var_epi8(parts[2], bytes, parts[3]));
  }
};

// Writes the numbers of the set bits, from `first` on, and returns how many they are.
QUORL_AVX512_INLINE size_t write_bits(uint64_t bits, size_t first, uint32_t* out) {
  constexpr size_t kLanes = 16;
  const auto count = static_cast<size_t>(std::popcount(bits));
  for (size_t done = 0; done < count; done += kLanes) {
    alignas(kBytes) static constexpr auto kNumbers = [] {
      std::array<uint8_t, kBytes> numbers{};
      for (size_t i = 0; i < kBytes; ++i) numbers[i] = static_cast<uint8_t>(i);
      return numbers;
    }();
    const __m128i some = _mm512_castsi512_si128(
        _mm512_maskz_compress_epi8(bits, _mm512_load_si512(kNumbers.data())));
    _mm512_storeu_si512(out + done, _mm512_add_epi32(_mm512_cvtepu8_epi32(some),
                                                     _mm512_set1_epi32(static_cast<int>(first))));
    if (count <= done + kLanes) break;
    bits = _pdep_u64(~uint64_t{0} << kLanes, bits);  // without those that are written
  }
  return count;
}

}  // namespace

QUORL_AVX512 size_t BytePairs::find_avx512(const uint8_t* bytes, size_t count,
                                           uint32_t* places) const {
  const ByteTable first(sets_[0].of_first), second(sets_[0].of_second);
  const ByteTable more_first(sets_[1].of_first), more_second(sets_[1].of_second);
  size_t possible_count = 0;
  for (size_t start = 0; start < count; start += kBytes) {
    const size_t rest = count - start;
    const __mmask64 wanted = rest < kBytes ? (uint64_t{1} << rest) - 1 : ~uint64_t{0};
    const __m512i a = _mm512_maskz_loadu_epi8(wanted, bytes + start);
    const __m512i b = _mm512_maskz_loadu_epi8(wanted, bytes + start + 1);
    const __mmask64 high_a = _mm512_movepi8_mask(a), high_b = _mm512_movepi8_mask(b);
    const uint64_t possible =
        (_mm512_test_epi8_mask(first(a, high_a), second(b, high_b)) |
         _mm512_test_epi8_mask(more_first(a, high_a), more_second(b, high_b))) &
        wanted;
    possible_count += write_bits(possible, start, places + possible_count);
  }
  size_t found_count = 0;
  for (size_t i = 0; i < possible_count; ++i) {
    const uint32_t place = places[i];
    places[found_count] = place;
    found_count += occurs_[load_byte_pair(bytes + place)];
  }
  return found_count;
}

}  // namespace quorl

#endif
