#include "search_core/lookup/packed_words.h"

#ifdef __x86_64__

#include <algorithm>
#include <array>
#include <bit>

#include "search_core/engine/avx512.h"
#include "search_core/engine/instructions.h"

namespace quorl {
namespace {

constexpr int32_t kLanes = 16;
constexpr int32_t kWordBytes = 4;  // that hold a word wherever it begins
constexpr int32_t kBytes = kLanes * kWordBytes;

// Where the bases of sixteen successive words stand, from the byte on that the first begins in.
class WordPlaces {
 public:
  QUORL_AVX512 WordPlaces(int32_t first, int32_t step, int32_t width) {
    alignas(kBytes) std::array<int32_t, kLanes> starts, shifts;
    alignas(kBytes) std::array<uint8_t, kBytes> order;
    for (int32_t i = 0; i < kLanes; ++i) {
      const int32_t base = first % kBasesPerByte + i * step;
      starts[i] = base / kBasesPerByte;
      shifts[i] = 32 - 2 * (width + base % kBasesPerByte);
    }
    // The first byte becomes the highest.
    for (int32_t i = 0; i < kBytes; ++i) {
      order[i] = static_cast<uint8_t>(starts[i / kWordBytes] + kWordBytes - 1 - i % kWordBytes);
    }
    shifts_ = _mm512_load_si512(shifts.data());
    order_ = _mm512_load_si512(order.data());
    mask_ = _mm512_set1_epi32((1 << 2 * width) - 1);
  }

  QUORL_AVX512_INLINE __m512i words(const uint8_t* bytes) const {
    const __m512i all = _mm512_permutexvar_epi8(order_, _mm512_loadu_si512(bytes));
    return _mm512_and_si512(_mm512_srlv_epi32(all, shifts_), mask_);
  }

 private:
  __m512i shifts_, order_, mask_;
};

// Stores those of eight words that occur, and returns how many they are.
QUORL_AVX512_INLINE size_t store_found(__m256i words, __m256i places, __mmask8 occurs,
                                       FoundWord* out) {
  static_assert(sizeof(FoundWord) == sizeof(uint64_t));
  const __m512i found = _mm512_or_si512(_mm512_cvtepu32_epi64(words),
                                        _mm512_slli_epi64(_mm512_cvtepu32_epi64(places), 32));
  _mm512_storeu_si512(out, _mm512_maskz_compress_epi64(occurs, found));
  return static_cast<size_t>(std::popcount(occurs));
}

}  // namespace

bool can_find_words_avx512(const NucleotideTable& table) {
  const int32_t last_start = (kBasesPerByte - 1 + (kLanes - 1) * table.scan_step) / kBasesPerByte;
  return usable_instructions >= Instructions::kAvx512 && last_start + kWordBytes <= kBytes;
}

QUORL_AVX512 size_t find_words_avx512(const NucleotideTable& table, const PackedBases& subject,
                                      int32_t last, int32_t* s, std::span<FoundWord> found) {
  const int32_t step = table.scan_step;
  const WordPlaces places(*s, step, table.table_word_length);
  const __m512i starts =
      _mm512_mullo_epi32(_mm512_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15),
                         _mm512_set1_epi32(step));
  const __m128i presence_shift = _mm_cvtsi32_si128(table.presence_shift);
  const int32_t last_start =
      std::min(last - (kLanes - 1) * step, (subject.byte_count() - kBytes) * kBasesPerByte);
  size_t count = 0;
  for (; *s <= last_start && count + kLanes <= found.size(); *s += kLanes * step) {
    const __m512i word = places.words(subject.bytes + static_cast<uint32_t>(*s) / kBasesPerByte);
    const __m512i presence = _mm512_i32gather_epi32(_mm512_srl_epi32(word, presence_shift),
                                                    table.presence_bits.data(), 4);
    const __mmask16 occurs =
        _mm512_test_epi32_mask(presence, _mm512_rolv_epi32(_mm512_set1_epi32(1), word));
    const __m512i place = _mm512_add_epi32(starts, _mm512_set1_epi32(*s));
    count += store_found(_mm512_castsi512_si256(word), _mm512_castsi512_si256(place),
                         static_cast<__mmask8>(occurs), &found[count]);
    count += store_found(_mm512_extracti64x4_epi64(word, 1), _mm512_extracti64x4_epi64(place, 1),
                         static_cast<__mmask8>(occurs >> 8), found.data() + count);
  }
  return count;
}

}  // namespace quorl

#else

namespace quorl {
bool can_find_words_avx512(const NucleotideTable&) { return false; }
size_t find_words_avx512(const NucleotideTable&, const PackedBases&, int32_t, int32_t*,
                         std::span<FoundWord>) {
  return 0;
}
}  // namespace quorl

#endif
