// Looks up sixteen words at a time. Reads in a genome (quorln) gain nothing over AVX2 that could be
// measured.
#include "search_core/lookup/packed_words.h"

#ifdef __x86_64__

#include <algorithm>
#include <bit>

#include "search_core/engine/avx512.h"
#include "search_core/engine/four_entries.h"

namespace quorl {
namespace {

constexpr int32_t kLanes = 16;
constexpr int32_t kWordBytes = 4;  // that hold a word wherever it begins
constexpr int32_t kBytes = kLanes * kWordBytes;

// Where the bases of sixteen successive words stand, from the byte on that the first begins in.
class WordPlaces {
 public:
  // Only the place of `first` in its byte matters, so one object serves a scan that moves on by
  // multiples of four bases. The step may be at most 16: lane 15 then begins at base 243 at the
  // latest, in byte 60, and its four bytes end at 63, the last of a vector.
  QUORL_AVX512_INLINE WordPlaces(int32_t first, int32_t step, int32_t width) {
    const __m512i lanes = _mm512_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    starts_ = _mm512_mullo_epi32(lanes, _mm512_set1_epi32(step));
    const __m512i bases = _mm512_add_epi32(starts_, _mm512_set1_epi32(first % kBasesPerByte));
    // The first byte becomes the highest.
    const __m512i bytes = _mm512_srli_epi32(bases, 2);
    // The byte indexes of a lane that begins in byte 1 are 0x01020304, so its bases stand in
    // reading order from the top bit down.
    order_ = _mm512_add_epi32(_mm512_mullo_epi32(bytes, _mm512_set1_epi32(0x01010101)),
                              _mm512_set1_epi32(0x00010203));
    const __m512i in_byte = _mm512_and_si512(bases, _mm512_set1_epi32(kBasesPerByte - 1));
    // Brings the word's last base down to bit 0: 32 - 22 - 4 = 6 for 11 bases that begin at the
    // third base of a byte. A width above 13 could make it negative.
    shifts_ = _mm512_sub_epi32(_mm512_set1_epi32(32 - 2 * width), _mm512_slli_epi32(in_byte, 1));
    mask_ = _mm512_set1_epi32((1 << 2 * width) - 1);
  }

  QUORL_AVX512_INLINE __m512i words(__m512i bytes) const {
    const __m512i all = _mm512_permutexvar_epi8(order_, bytes);
    return _mm512_and_si512(_mm512_srlv_epi32(all, shifts_), mask_);
  }
  // Their subject offsets, when the first one is at s.
  QUORL_AVX512_INLINE __m512i offsets(int32_t s) const {
    return _mm512_add_epi32(starts_, _mm512_set1_epi32(s));
  }

 private:
  __m512i starts_, shifts_, order_, mask_;
};

// Stores those of eight words that occur, and returns how many they are.
QUORL_AVX512_INLINE size_t store_found(__m256i words, __m256i places, __mmask8 occurs,
                                       FoundWord* out) {
  static_assert(sizeof(FoundWord) == sizeof(uint64_t));
  const __m512i found = _mm512_or_si512(_mm512_cvtepu32_epi64(words),
                                        _mm512_slli_epi64(_mm512_cvtepu32_epi64(places), 32));
  // Writes all eight lanes, the unused ones as zeros, so `out` needs room for eight whatever is
  // returned. The next store overwrites the rest.
  _mm512_storeu_si512(out, _mm512_maskz_compress_epi64(occurs, found));
  return static_cast<size_t>(std::popcount(occurs));
}

}  // namespace

// Leaves *s at the first word not yet looked up, beyond `last` when all are done, so that a caller
// can go on from there. Stops early when fewer than sixteen places are free in `found`.
QUORL_AVX512 size_t find_words_avx512(const NucleotideTable& table, const PackedBases& subject,
                                      int32_t last, int32_t* s, std::span<FoundWord> found) {
  const int32_t step = table.scan_step;
  const WordPlaces places(*s, step, table.table_word_length);
  const __m128i presence_shift = _mm_cvtsi32_si128(table.presence_shift);
  const auto* const bits = reinterpret_cast<const int32_t*>(table.presence_bits.data());
  size_t count = 0;
  const auto find_sixteen = [&](__m512i bytes, __mmask16 wanted)
      __attribute__((QUORL_AVX512_TARGET, always_inline)) {
    const __m512i word = places.words(bytes);
    alignas(64) uint32_t at[kLanes];
    _mm512_store_si512(at, _mm512_srl_epi32(word, presence_shift));
    const __m256i low = _mm256_set_m128i(load_four(bits, at + 4), load_four(bits, at));
    const __m256i high = _mm256_set_m128i(load_four(bits, at + 12), load_four(bits, at + 8));
    const __m512i presence = _mm512_inserti64x4(_mm512_castsi256_si512(low), high, 1);
    // The word's lowest five bits choose the bit: word 37 tests bit 5. With a shift above 5,
    // several words share a bit, and a stored word need not be in the table.
    const __mmask16 occurs = _mm512_mask_test_epi32_mask(
        wanted, presence, _mm512_rolv_epi32(_mm512_set1_epi32(1), word));
    const __m512i place = places.offsets(*s);
    count += store_found(_mm512_castsi512_si256(word), _mm512_castsi512_si256(place),
                         static_cast<__mmask8>(occurs), &found[count]);
    count += store_found(_mm512_extracti64x4_epi64(word, 1), _mm512_extracti64x4_epi64(place, 1),
                         static_cast<__mmask8>(occurs >> 8), found.data() + count);
  };
  const auto byte_of = [](int32_t base) { return static_cast<uint32_t>(base) / kBasesPerByte; };
  // Up to here sixteen words begin no later than `last`, and 64 bytes can be loaded: of 100 bytes,
  // from base 144 in byte 36 at the latest. It is negative for subjects under 64 bytes, which
  // leaves them to the second loop.
  const int32_t last_start =
      std::min(last - (kLanes - 1) * step, (subject.byte_count() - kBytes) * kBasesPerByte);
  for (; *s <= last_start && count + kLanes <= found.size(); *s += kLanes * step) {
    find_sixteen(_mm512_loadu_si512(subject.bytes + byte_of(*s)), 0xFFFF);
  }
  // Nothing is read behind the subject's end.
  while (*s <= last && count + kLanes <= found.size()) {
    const int32_t words = std::min((last - *s) / step + 1, kLanes);
    const uint32_t byte = byte_of(*s);
    const uint32_t bytes = std::min<uint32_t>(subject.byte_count() - byte, kBytes);
    // Bytes that are masked out are not touched and become zero. With 10 bytes left the shift is
    // 54, which keeps the lowest ten bits; at least one byte must be left for the shift to be
    // defined.
    find_sixteen(_mm512_maskz_loadu_epi8(~uint64_t{0} >> (kBytes - bytes), subject.bytes + byte),
                 static_cast<__mmask16>((1u << words) - 1));
    *s += words * step;
  }
  return count;
}

}  // namespace quorl

#endif
