// Tests sixteen words at a time. Some hundred reads are found in a genome (quorln) in 8 % less
// time.
#include "search_core/lookup/possible_words.h"

#ifdef __x86_64__
#include <algorithm>
#include <bit>
#include <cstring>

#include "search_core/engine/avx512.h"

namespace quorl {
namespace {

constexpr size_t kWords = 8;    // that are looked up at once
constexpr int32_t kLanes = 16;  // hits that are tested at once

QUORL_AVX512_INLINE __m512i all(uint64_t value) {
  return _mm512_set1_epi64(static_cast<int64_t>(value));
}

// The columns of some subject words.
class FoundLists {
 public:
  explicit FoundLists(const PossibleWords& words) : words_(words), table_(words.table.offsets[0]) {}

  // Goes over the words three times, so that what one pass prefetches has time to arrive before
  // the next one needs it. Words the table lacks are dropped in the first pass, and the others
  // keep their order. `found` may hold at most kMostWords.
  QUORL_AVX512_INLINE size_t find(std::span<const FoundWord> found, FoundList* lists) {
    size_t count = 0;
    for (size_t i = 0; i < found.size(); i += kWords) {
      count += read_eight(found.subspan(i), count);
    }
    const int32_t* const bounds = table_.offsets.bounds.data();
    for (size_t i = 0; i < count; ++i) {
      // The word's rank among those of its block completes its number. If the block's first word
      // has number 100 and two present words stand before this one, it is 102.
      numbers_[i] += static_cast<uint32_t>(_mm_popcnt_u64(words_before_[i]));
      __builtin_prefetch(bounds + numbers_[i]);
    }
    for (size_t i = 0; i < count; ++i) {
      const int32_t* const bound = bounds + numbers_[i];
      lists[i] = {places_[i], flanks_[i], bound[0], bound[1]};
      __builtin_prefetch(words_.flanks.bases.data() + bound[0]);
    }
    return count;
  }

 private:
  // Appends to the columns what the table has. A word's number is left in two parts, as WordNumbers
  // has it: that of the first word in its block, and a bit for each one between them.
  QUORL_AVX512_INLINE size_t read_eight(std::span<const FoundWord> found, size_t at) {
    // A last group of fewer than eight is loaded under this mask, so nothing behind `found` is
    // read. The unused lanes become word 0 and look into block 0, but the mask keeps them out of
    // `listed`.
    const auto used = static_cast<__mmask8>(found.size() < kWords ? (1 << found.size()) - 1 : 0xFF);
    const __m512i eight = _mm512_maskz_loadu_epi64(used, found.data());
    const __m512i word = _mm512_and_si512(eight, all(UINT32_MAX));
    const WordNumbers::Block* const blocks = table_.numbers.blocks().data();
    // Blocks are 16 bytes apart while the gathers scale by 8, hence the doubling: word 130 is in
    // block 2, at index 4, and has bit 2 there.
    const __m512i block = _mm512_slli_epi64(_mm512_srli_epi64(word, 6), 1);
    const __m512i present = _mm512_i64gather_epi64(block, &blocks->present, 8);
    const __m512i first = _mm512_i64gather_epi64(block, &blocks->first, 8);
    const __m512i bit = _mm512_sllv_epi64(all(1), _mm512_and_si512(word, all(63)));
    const __mmask8 listed = _mm512_mask_test_epi64_mask(used, present, bit);

    const __m512i s = _mm512_srli_epi64(eight, 32);
    const auto add = [&](auto* column, __m512i values)
        __attribute__((QUORL_AVX512_TARGET, always_inline)) {
      // Stores eight values, though only the listed ones count. The next group is appended right
      // behind those and overwrites the rest.
      _mm256_storeu_si256(reinterpret_cast<__m256i*>(column + at),
                          _mm512_cvtepi64_epi32(_mm512_maskz_compress_epi64(listed, values)));
    };
    add(places_, s);
    add(flanks_, flanks_of(s, listed));
    add(numbers_, first);
    _mm512_storeu_si512(words_before_ + at,
                        _mm512_maskz_compress_epi64(
                            listed, _mm512_and_si512(present, _mm512_sub_epi64(bit, all(1)))));
    return static_cast<size_t>(_mm_popcnt_u32(listed));
  }

  // ListedFlanks::pack of the subject's words at s.
  QUORL_AVX512_INLINE __m512i flanks_of(__m512i s, __mmask8 wanted) const {
    // The window begins kFlank bases before the word. Near the subject's start this is negative,
    // and the arithmetic shift below keeps it so; as an unsigned number it then fails the test for
    // being inside.
    const __m512i start = _mm512_sub_epi64(s, all(ListedFlanks::kFlank));
    const __m512i byte = _mm512_srai_epi64(start, 2);
    // Negative ones are too large here.
    const __mmask8 inside = _mm512_mask_cmplt_epu64_mask(
        wanted, byte, all(static_cast<uint64_t>(std::max(words_.subject.byte_count() - 7, 0))));
    const __m512i read =
        _mm512_mask_i64gather_epi64(_mm512_setzero_si512(), inside, byte, words_.subject.bytes, 1);
    const __m512i first_byte_highest = _mm512_shuffle_epi8(
        read, _mm512_set_epi64(0x08090A0B0C0D0E0F, 0x0001020304050607, 0x08090A0B0C0D0E0F,
                               0x0001020304050607, 0x08090A0B0C0D0E0F, 0x0001020304050607,
                               0x08090A0B0C0D0E0F, 0x0001020304050607));
    // Drops the up to three bases that share the first byte but stand before the window, so that
    // its first base is at the top.
    const __m512i windows = _mm512_sllv_epi64(
        first_byte_highest, _mm512_slli_epi64(_mm512_and_si512(start, all(3)), 1));
    const int32_t behind = 2 * (ListedFlanks::kFlank + words_.table.table_word_length);
    // The top 16 bits are the eight bases from the window's start and go to the upper half.
    // Shifting out kFlank bases and the word brings the eight behind it to the top, for the lower
    // half. All of them, with the three that may be dropped, must fit into the 32 bases read.
    __m512i flanks = _mm512_or_si512(
        _mm512_slli_epi64(_mm512_srli_epi64(windows, 48), 16),
        _mm512_srli_epi64(_mm512_sll_epi64(windows, _mm_cvtsi32_si128(behind)), 48));
    if (inside != wanted) [[unlikely]] {
      alignas(64) uint64_t each[kWords], places[kWords];
      _mm512_store_si512(each, flanks);
      _mm512_store_si512(places, s);
      // Words whose eight bytes would reach beyond either end of the subject are packed one by
      // one. Each round clears the lowest bit that is left.
      for (uint32_t rest = wanted & ~inside; rest != 0; rest &= rest - 1) {
        const int32_t i = std::countr_zero(rest);
        each[i] = words_.flanks_at(static_cast<int32_t>(places[i]));
      }
      flanks = _mm512_load_si512(each);
    }
    return flanks;
  }

  const PossibleWords& words_;
  const SparseOffsetLists& table_;
  // The columns have kWords more than can be found, because each append writes a whole vector.
  int32_t places_[PossibleWords::kMostWords + kWords];
  uint32_t flanks_[PossibleWords::kMostWords + kWords],
      numbers_[PossibleWords::kMostWords + kWords];
  uint64_t words_before_[PossibleWords::kMostWords + kWords];
};

// PossibleFlanks for sixteen words.
class FlankTest {
 public:
  QUORL_AVX512_INLINE explicit FlankTest(const PossibleFlanks& possible)
      : patterns_(_mm512_loadu_si512(&possible)) {
    static_assert(sizeof possible == sizeof patterns_);
  }

  // A hit passes when the pattern of differences on either side of the word is marked as possible;
  // one side is enough.
  QUORL_AVX512_INLINE __mmask16 operator()(__m512i a, __m512i b) const {
    // As PossibleFlanks::patterns.
    const __m512i bits = _mm512_xor_si512(a, b);
    const __m512i differences =
        _mm512_and_si512(_mm512_or_si512(bits, _mm512_srli_epi32(bits, 1)), _mm512_set1_epi8(0x55));
    // Each differing base has left one bit, at an even place. Bits 8, 10, 12 and 14 of each half
    // move to 1, 3, 5 and 7, so the half's low byte holds a pattern of eight bases. The high bytes
    // are ignored at the end.
    const __m512i patterns = _mm512_or_si512(differences, _mm512_srli_epi32(differences, 7));
    // The third byte is about the bases before the word.
    const __m512i bytes =
        _mm512_or_si512(_mm512_and_si512(_mm512_srli_epi16(patterns, 3), _mm512_set1_epi8(31)),
                        _mm512_set1_epi32(sizeof(PossibleFlanks::Patterns)));
    // The byte index is the pattern divided by 8, and this is the bit within that byte: pattern 19
    // is bit 3 of byte 2.
    const __m512i bit = _mm512_shuffle_epi8(
        all(0x8040201008040201), _mm512_and_si512(patterns, _mm512_set1_epi32(0x00070007)));
    return _mm512_test_epi32_mask(_mm512_and_si512(_mm512_permutexvar_epi8(bytes, patterns_), bit),
                                  _mm512_set1_epi32(0x00FF00FF));
  }

 private:
  __m512i patterns_;
};

}  // namespace

QUORL_AVX512 size_t find_lists_avx512(const PossibleWords& words, std::span<const FoundWord> found,
                                      FoundList* lists) {
  return FoundLists(words).find(found, lists);
}

// A list that is begun is also finished, so hits can go beyond last_out by the longest list, and
// vectors write some more behind that. The caller must leave room for both.
QUORL_AVX512 size_t copy_lists_avx512(const PossibleWords& words, std::span<const FoundList> lists,
                                      QuorlWordHit** out, const QuorlWordHit* last_out) {
  const FlankTest test(words.possible);
  const __m512i lanes = _mm512_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
  QuorlWordHit* hits = *out;
  size_t done = 0;
  for (; done < lists.size() && hits <= last_out; ++done) {
    const FoundList& list = lists[done];
    const __m512i flanks = _mm512_set1_epi32(static_cast<int32_t>(list.flanks));
    const __m512i s = all(uint64_t{static_cast<uint32_t>(list.s)} << 32);
    const auto store_eight = [&](__m256i entries, QuorlWordHit * to)
        __attribute__((QUORL_AVX512_TARGET, always_inline)) {
      _mm512_storeu_si512(to, _mm512_or_si512(_mm512_cvtepu32_epi64(entries), s));
    };
    for (int32_t i = list.first; i < list.last; i += kLanes) {
      uint32_t unknown;
      // Four bytes from the one that holds bit i always contain the next sixteen bits: for i = 21
      // they are read from byte 2 and shifted by 5. This and the load of the flanks can reach
      // behind the list's end, so both arrays need readable space there.
      std::memcpy(&unknown, words.flanks.unknown.data() + i / 8, sizeof unknown);
      // Entries with unknown flanks pass in any case. Lanes behind the list are cut off: in a list
      // from 100 to 120 the second round starts at 116 and keeps four.
      const uint32_t possible =
          _bzhi_u32(test(_mm512_loadu_si512(words.flanks.bases.data() + i), flanks) |
                        (unknown >> i % 8 & 0xFFFF),
                    static_cast<uint32_t>(std::min(list.last - i, kLanes)));
      const __m512i entries = _mm512_maskz_compress_epi32(
          static_cast<__mmask16>(possible), _mm512_add_epi32(lanes, _mm512_set1_epi32(i)));
      const int32_t count = _mm_popcnt_u32(possible);
      store_eight(_mm512_castsi512_si256(entries), hits);
      if (count > 8) store_eight(_mm512_extracti64x4_epi64(entries, 1), hits + 8);
      hits += count;
    }
  }
  *out = hits;
  return done;
}

}  // namespace quorl

#endif
