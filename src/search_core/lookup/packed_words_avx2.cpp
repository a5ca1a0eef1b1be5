// Looks up eight words at a time. Some hundred reads are found in a genome (quorln) in 13 % less
// time.
#include "search_core/lookup/packed_words.h"

#ifdef __x86_64__
#include <algorithm>
#include <bit>

#include "search_core/engine/chosen_lanes.h"
#include "search_core/engine/four_entries.h"

namespace quorl {
namespace {

constexpr int32_t kLanes = 8;
constexpr int32_t kHalfBytes = 16;  // that hold four words

}  // namespace

QUORL_AVX2 size_t find_words_avx2(const NucleotideTable& table, const PackedBases& subject,
                                  int32_t last, int32_t* s, std::span<FoundWord> found) {
  const int32_t step = table.scan_step;
  const __m256i lanes = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
  const __m256i starts = _mm256_mullo_epi32(lanes, _mm256_set1_epi32(step));
  // The last four words begin `step` bytes behind the others, at the same places in their bytes.
  const __m256i bases = _mm256_add_epi32(_mm256_permute2x128_si256(starts, starts, 0),
                                         _mm256_set1_epi32(*s % kBasesPerByte));
  // The first byte becomes the highest.
  const __m256i order = _mm256_add_epi32(
      _mm256_mullo_epi32(_mm256_srli_epi32(bases, 2), _mm256_set1_epi32(0x01010101)),
      _mm256_set1_epi32(0x00010203));
  const int32_t width = table.table_word_length;
  const __m256i in_byte = _mm256_and_si256(bases, _mm256_set1_epi32(kBasesPerByte - 1));
  const __m256i shifts =
      _mm256_sub_epi32(_mm256_set1_epi32(32 - 2 * width), _mm256_slli_epi32(in_byte, 1));
  const __m256i mask = _mm256_set1_epi32((1 << 2 * width) - 1);
  const __m128i presence_shift = _mm_cvtsi32_si128(table.presence_shift);
  const auto* const presence_bits = reinterpret_cast<const int32_t*>(table.presence_bits.data());

  const int32_t last_start = std::min(last - (kLanes - 1) * step,
                                      (subject.byte_count() - kHalfBytes - step) * kBasesPerByte);
  int32_t start = *s;
  size_t count = 0;
  for (; start <= last_start && count + kLanes <= found.size(); start += kLanes * step) {
    const auto* const bytes = subject.bytes + static_cast<uint32_t>(start) / kBasesPerByte;
    const __m256i halves =
        _mm256_set_m128i(_mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + step)),
                         _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes)));
    const __m256i word =
        _mm256_and_si256(_mm256_srlv_epi32(_mm256_shuffle_epi8(halves, order), shifts), mask);
    alignas(32) uint32_t entries[kLanes];
    _mm256_store_si256(reinterpret_cast<__m256i*>(entries), _mm256_srl_epi32(word, presence_shift));
    const __m256i presence =
        _mm256_set_m128i(load_four(presence_bits, entries + 4), load_four(presence_bits, entries));
    // The word's bit becomes the highest.
    const __m256i occurs =
        _mm256_sllv_epi32(presence, _mm256_andnot_si256(word, _mm256_set1_epi32(31)));
    const auto set = static_cast<uint32_t>(_mm256_movemask_ps(_mm256_castsi256_ps(occurs)));

    // The two middle pairs of lanes change places, for unpacking takes half of each 128 bits.
    const __m256i chosen = _mm256_cvtepu8_epi32(_mm_shufflelo_epi16(
        _mm_cvtsi64_si128(static_cast<int64_t>(kLanesOfSet[set])), _MM_SHUFFLE(3, 1, 2, 0)));
    const __m256i words = _mm256_permutevar8x32_epi32(word, chosen);
    const __m256i places =
        _mm256_add_epi32(_mm256_permutevar8x32_epi32(starts, chosen), _mm256_set1_epi32(start));
    auto* const out = reinterpret_cast<__m256i*>(&found[count]);
    _mm256_storeu_si256(out, _mm256_unpacklo_epi32(words, places));
    _mm256_storeu_si256(out + 1, _mm256_unpackhi_epi32(words, places));
    count += static_cast<size_t>(std::popcount(set));
  }
  *s = start;
  return count;
}

}  // namespace quorl

#endif
