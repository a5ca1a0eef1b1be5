/*
 * Looks up sixteen words of a packed subject at a time. scan_subject() cuts them out of 64 loaded
 * bytes, gathers those whose presence bit is set into a batch, and has copy_found() turn the batch
 * into hits while there is room. What is left near the end, too little for a full load or for
 * sixteen words, goes to scan_packed(). large_word_scan_avx512() offers the routine only for steps
 * at which sixteen words fit into one load.
 */
#include "search_core/lookup/large_word_scan.h"

#ifdef __x86_64__

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "search_core/engine/avx512.h"
#include "search_core/lookup/large_words.h"
#include "search_core/lookup/word_scan.h"

namespace quorl {
namespace {

constexpr int32_t kLanes = 16;
constexpr int32_t kBytes = 64;   // read at once
constexpr size_t kBatch = 1024;  // words that are found before their hits are copied

// How sixteen successive words stand in the bytes from the first one's on.
struct WordPlaces {
  __m512i bytes;   // the four that hold a lane's word, the first highest
  __m512i shifts;  // to the right, of these as a number
  __m512i mask;    // of the word
};

// With first = 1, step = 5 and width = 12, word 2 begins at base 1 + 10 = 11 of the load, which is
// base 3 of byte 2. Its lane takes bytes 5, 4, 3, 2, lowest first, so that byte 2 ends up highest,
// and is shifted by 32 - 2 * (12 + 3) = 2. Four bytes hold 16 bases, so the width may be 13 at
// most.
QUORL_AVX512 WordPlaces places_of(int32_t first, int32_t step, int32_t width) {
  alignas(64) std::array<uint8_t, kBytes> bytes;
  alignas(64) std::array<int32_t, kLanes> shifts;
  for (int32_t i = 0; i < kLanes; ++i) {
    const int32_t base = first % kBasesPerByte + i * step;
    for (int32_t k = 0; k < 4; ++k) {
      bytes[4 * i + k] = static_cast<uint8_t>(base / kBasesPerByte + 3 - k);
    }
    shifts[i] = 32 - 2 * (width + base % kBasesPerByte);
  }
  return {_mm512_load_si512(bytes.data()), _mm512_load_si512(shifts.data()),
          _mm512_set1_epi32((1 << 2 * width) - 1)};
}

// Stores those of eight words that occur, and returns how many they are.
QUORL_AVX512_INLINE size_t store_found(__m256i words, __m256i places, __mmask8 occurs,
                                       FoundWord* out) {
  static_assert(sizeof(FoundWord) == sizeof(uint64_t));
  const __m512i found = _mm512_or_si512(_mm512_cvtepu32_epi64(words),
                                        _mm512_slli_epi64(_mm512_cvtepu32_epi64(places), 32));
  // All eight places of `out` are written, with zeros behind the found ones; the next call
  // overwrites those.
  _mm512_storeu_si512(out, _mm512_maskz_compress_epi64(occurs, found));
  return static_cast<size_t>(std::popcount(occurs));
}

template <bool kAlsoLast>
QUORL_AVX512 int32_t scan_subject(const LookupTableWrap* lookup_wrap, const PackedBases& subject,
                                  int32_t start, QuorlWordHit* offset_pairs, int32_t max_hits,
                                  int32_t* end_offset) {
  const auto& table = *lookup_table<QuorlQGLookupTable>(lookup_wrap);
  const LargeWords words(table);
  const int32_t step = table.scan_step;
  const int32_t width = table.table_word_length;
  QuorlWordHit* out = offset_pairs;
  // Up to here, even the word with the most hits still fits. `max_hits` must not be less than
  // longest_chain().
  const QuorlWordHit* const last_out = out + (max_hits - words.longest_chain());

  // Made once for the whole scan: s grows by 16 steps, a multiple of four bases, so the words keep
  // their places within the loaded bytes.
  const WordPlaces places = places_of(start, step, width);
  const __m512i starts =
      _mm512_mullo_epi32(_mm512_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15),
                         _mm512_set1_epi32(step));
  const __m128i presence_shift = _mm_cvtsi32_si128(table.presence_shift);
  // The first bound keeps the sixteenth word from beginning behind the end offset, the second
  // keeps the load within the subject. For a short subject the result may be negative, and the
  // loop is skipped.
  const int32_t last_start =
      std::min(*end_offset - (kLanes - 1) * step, (subject.byte_count() - kBytes) * kBasesPerByte);
  // A batch may stand at 1023 words when another sixteen are added, hence the extra lanes.
  std::array<FoundWord, kBatch + kLanes> found;
  int32_t s = start;
  while (s <= last_start) {
    size_t count = 0;
    for (; s <= last_start && count < kBatch; s += kLanes * step) {
      const __m512i bytes =
          _mm512_loadu_si512(subject.bytes + static_cast<uint32_t>(s) / kBasesPerByte);
      const __m512i bases =
          _mm512_srlv_epi32(_mm512_permutexvar_epi8(places.bytes, bytes), places.shifts);
      const __m512i word = _mm512_and_si512(bases, places.mask);
      const __m512i presence = _mm512_i32gather_epi32(_mm512_srl_epi32(word, presence_shift),
                                                      table.presence_bits.data(), 4);
      // The rotation uses only the lowest five bits of the word, which choose the bit within the
      // gathered number. Words may share a bit, so a set one means that the word may occur, a
      // clear one that it does not.
      const __m512i bit = _mm512_rolv_epi32(_mm512_set1_epi32(1), word);
      const __mmask16 occurs = _mm512_test_epi32_mask(presence, bit);
      const __m512i place = _mm512_add_epi32(starts, _mm512_set1_epi32(s));
      count += store_found(_mm512_castsi512_si256(word), _mm512_castsi512_si256(place),
                           static_cast<__mmask8>(occurs), &found[count]);
      count += store_found(_mm512_extracti64x4_epi64(word, 1), _mm512_extracti64x4_epi64(place, 1),
                           static_cast<__mmask8>(occurs >> 8), &found[count]);
    }
    const int32_t stop = copy_found(words, std::span(found).first(count), s, &out, last_out);
    // When all of the batch is copied, `stop` is where the next one begins. Otherwise the room ran
    // out, and the caller learns from the end offset where to go on.
    if (stop == s) continue;
    *end_offset = stop;
    return static_cast<int32_t>(out - offset_pairs);
  }
  const auto found_count = static_cast<int32_t>(out - offset_pairs);
  // Goes on at the first word not yet tested, behind the hits written so far and with the room
  // they leave.
  return found_count + scan_packed<1, false>(
                           words, subject, {s, *end_offset, step}, kAlsoLast,
                           [=](uint64_t bases, int32_t) {
                             // The word stands in the highest bits here, so one shift isolates it
                             // and no mask is needed.
                             return static_cast<uint32_t>(bases >> (64 - 2 * width));
                           },
                           out, max_hits - found_count, end_offset);
}

}  // namespace

NaScanRoutine large_word_scan_avx512(const NucleotideTable& table, bool also_last) {
  const int32_t bases = (kLanes - 1) * table.scan_step + kBasesPerByte;
  // A word may begin up to 3 bases into the first byte and needs four bytes. At step 16 this gives
  // 244 / 4 + 3 = 64, which just fits; at step 17 it is 67, and the caller needs another routine.
  if (bases / kBasesPerByte + 3 > kBytes) return nullptr;
  return also_last ? &scan_subject<true> : &scan_subject<false>;
}

}  // namespace quorl

#else

namespace quorl {
NaScanRoutine large_word_scan_avx512(const NucleotideTable&, bool) { return nullptr; }
}  // namespace quorl

#endif
