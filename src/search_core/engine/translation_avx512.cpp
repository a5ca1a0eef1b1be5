// Looks up 64 codons in one step. One protein is found in a genome (tquorln) in a third less time.
#include "search_core/engine/translation_blocks.h"

#ifdef __x86_64__
#include "search_core/engine/avx512.h"

namespace quorl {
namespace {

constexpr int32_t kBlockBases = 192;  // 64 codons in each of the three phases
constexpr int32_t kBlockBytes = kBlockBases / 4;
constexpr int32_t kLoadedBytes = 64;

// Codons are six bits each. Eight of them begin in every six bytes, which are put into one 64-bit
// lane with the first base highest.
constexpr std::array<uint8_t, 64> kLaneBytes = [] {
  std::array<uint8_t, 64> bytes{};
  for (int i = 0; i < 64; ++i) bytes[i] = static_cast<uint8_t>(i / 8 * 6 + 7 - i % 8);
  return bytes;
}();

constexpr std::array<uint8_t, 64> kBackwards = [] {
  std::array<uint8_t, 64> bytes{};
  for (int i = 0; i < 64; ++i) bytes[i] = static_cast<uint8_t>(63 - i);
  return bytes;
}();

// By phase: the lowest bit of each codon in its lane.
constexpr std::array<std::array<uint8_t, 64>, 3> kCodonShifts = [] {
  std::array<std::array<uint8_t, 64>, 3> shifts{};
  for (int phase = 0; phase < 3; ++phase) {
    for (int i = 0; i < 64; ++i)
      shifts[phase][i] = static_cast<uint8_t>(58 - i % 8 * 6 - 2 * phase);
  }
  return shifts;
}();

}  // namespace

__attribute__((target("avx512f,avx512bw,avx512vbmi"))) int32_t translate_blocks_avx512(
    const uint8_t* packed, int32_t length, const CodonResidues& forward,
    const CodonResidues& reverse, FrameWriters* writers) {
  const __m512i lane_bytes = _mm512_loadu_si512(kLaneBytes.data());
  const __m512i backwards = _mm512_loadu_si512(kBackwards.data());
  const __m512i forward_residues = _mm512_loadu_si512(forward.data());
  const __m512i reverse_residues = _mm512_loadu_si512(reverse.data());
  const int32_t bytes = length / 4;
  int32_t at = 0;
  for (; at + kLoadedBytes <= bytes; at += kBlockBytes) {
    const __m512i lanes = _mm512_permutexvar_epi8(lane_bytes, _mm512_loadu_si512(packed + at));
    for (int phase = 0; phase < 3; ++phase) {
      // The lookups take the lowest six bits of each byte.
      const __m512i codons =
          _mm512_multishift_epi64_epi8(_mm512_loadu_si512(kCodonShifts[phase].data()), lanes);
      const __m512i from_end = _mm512_permutexvar_epi8(backwards, codons);
      _mm512_storeu_si512(writers->plus[phase], _mm512_permutexvar_epi8(codons, forward_residues));
      _mm512_storeu_si512(writers->minus[phase] - 63,
                          _mm512_permutexvar_epi8(from_end, reverse_residues));
      writers->plus[phase] += 64;
      writers->minus[phase] -= 64;
    }
  }
  return at * 4;
}

}  // namespace quorl

#endif
