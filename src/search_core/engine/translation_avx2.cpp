// Looks up 32 codons at a time. On processors without AVX-512 one protein is found in a genome
// (tquorln) in a fifth less time.
#include "search_core/engine/translation_blocks.h"

#ifdef __x86_64__
#include "search_core/engine/avx2.h"

namespace quorl {
namespace {

constexpr int32_t kBlockBytes = 24;  // 32 codons in each of the three phases
constexpr int32_t kLoadedBytes = 28;

QUORL_AVX2_INLINE __m256i twice(const void* bytes) {
  return _mm256_broadcastsi128_si256(_mm_loadu_si128(static_cast<const __m128i*>(bytes)));
}

// A codon is six bits: the lower four choose from a sixteenth of the table, the others the part.
QUORL_AVX2_INLINE __m256i residues_of(__m256i codons, const CodonResidues& table) {
  const __m256i odd_part = _mm256_slli_epi16(codons, 3), late_part = _mm256_slli_epi16(codons, 2);
  __m256i found[4];
  for (int i = 0; i < 4; ++i) found[i] = _mm256_shuffle_epi8(twice(&table[16 * i]), codons);
  return _mm256_blendv_epi8(_mm256_blendv_epi8(found[0], found[1], odd_part),
                            _mm256_blendv_epi8(found[2], found[3], odd_part), late_part);
}

// Every third codon of 16 bases, which each lane holds with the first one highest.
QUORL_AVX2_INLINE __m256i codons_of_phase(__m256i lanes, int phase) {
  const __m256i from_phase = _mm256_slli_epi32(lanes, 2 * phase);
  const __m256i codon = _mm256_set1_epi32(63);
  return _mm256_or_si256(
      _mm256_or_si256(
          _mm256_srli_epi32(from_phase, 26),
          _mm256_and_si256(_mm256_srli_epi32(from_phase, 12), _mm256_slli_epi32(codon, 8))),
      _mm256_or_si256(
          _mm256_and_si256(_mm256_slli_epi32(from_phase, 2), _mm256_slli_epi32(codon, 16)),
          _mm256_and_si256(_mm256_slli_epi32(from_phase, 16), _mm256_slli_epi32(codon, 24))));
}

}  // namespace

QUORL_AVX2 int32_t translate_blocks_avx2(const uint8_t* packed, int32_t length,
                                         const CodonResidues& forward, const CodonResidues& reverse,
                                         FrameWriters* writers) {
  // Four lanes of twelve new bases each, in either half.
  constexpr uint8_t kLaneBytes[16] = {3, 2, 1, 0, 6, 5, 4, 3, 9, 8, 7, 6, 12, 11, 10, 9};
  constexpr uint8_t kBackwards[16] = {15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0};
  const int32_t bytes = length / 4;
  int32_t at = 0;
  for (; at + kLoadedBytes <= bytes; at += kBlockBytes) {
    const auto* half = reinterpret_cast<const __m128i*>(packed + at);
    const auto* other_half = reinterpret_cast<const __m128i*>(packed + at + kBlockBytes / 2);
    const __m256i lanes = _mm256_shuffle_epi8(
        _mm256_set_m128i(_mm_loadu_si128(other_half), _mm_loadu_si128(half)), twice(kLaneBytes));
    for (int phase = 0; phase < 3; ++phase) {
      const __m256i codons = codons_of_phase(lanes, phase);
      const __m256i from_end = _mm256_permute4x64_epi64(
          _mm256_shuffle_epi8(codons, twice(kBackwards)), _MM_SHUFFLE(1, 0, 3, 2));
      _mm256_storeu_si256(reinterpret_cast<__m256i*>(writers->plus[phase]),
                          residues_of(codons, forward));
      _mm256_storeu_si256(reinterpret_cast<__m256i*>(writers->minus[phase] - 31),
                          residues_of(from_end, reverse));
      writers->plus[phase] += 32;
      writers->minus[phase] -= 32;
    }
  }
  return at * 4;
}

}  // namespace quorl

#endif
