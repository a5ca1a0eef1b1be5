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

// Moves the higher bits of 32 bases into the upper half of each number, the lower ones into the
// other.
QUORL_AVX512_INLINE __m512i split_bits(__m512i bases) {
  const auto swap = [&](uint64_t bits, int32_t distance)
      __attribute__((QUORL_AVX512_TARGET, always_inline)) {
    const __m128i shift = _mm_cvtsi32_si128(distance);
    const __m512i differ =
        _mm512_and_si512(_mm512_xor_si512(bases, _mm512_srl_epi64(bases, shift)), all(bits));
    bases = _mm512_xor_si512(bases, _mm512_xor_si512(differ, _mm512_sll_epi64(differ, shift)));
  };
  swap(0x2222222222222222, 1);
  swap(0x0C0C0C0C0C0C0C0C, 2);
  swap(0x00F000F000F000F0, 4);
  swap(0x0000FF000000FF00, 8);
  swap(0x00000000FFFF0000, 16);
  return bases;
}

// The lists of some subject words. They are found step by step, so that the memory works on many of
// them at the same time.
class FoundLists {
 public:
  static constexpr size_t kMost = 256;  // words

  struct List {
    int32_t s;
    uint32_t flanks;      // packed, of the subject
    int32_t first, last;  // entries of the table's offsets, the last one exclusive
  };

  explicit FoundLists(const PossibleWords& words) : words_(words), table_(words.table.offsets[0]) {}

  QUORL_AVX512_INLINE std::span<const List> find(std::span<const FoundWord> found) {
    size_t count = 0;
    for (size_t i = 0; i < found.size(); i += kWords) {
      count += read_eight(found.subspan(i), count);
    }
    const int32_t* const bounds = table_.offsets.bounds.data();
    for (size_t i = 0; i < count; ++i) {
      numbers_[i] += static_cast<uint32_t>(_mm_popcnt_u64(words_before_[i]));
      __builtin_prefetch(bounds + numbers_[i]);
    }
    for (size_t i = 0; i < count; ++i) {
      const int32_t* const bound = bounds + numbers_[i];
      lists_[i] = {places_[i], flanks_[i], bound[0], bound[1]};
      __builtin_prefetch(words_.flanks.bases.data() + bound[0]);
      __builtin_prefetch(table_.offsets.offsets.data() + bound[0]);
    }
    return {lists_, count};
  }

 private:
  // Appends to the columns what the table has. A word's number is left in two parts, as WordNumbers
  // has it: that of the first word in its block, and a bit for each one between them.
  QUORL_AVX512_INLINE size_t read_eight(std::span<const FoundWord> found, size_t at) {
    const auto used = static_cast<__mmask8>(found.size() < kWords ? (1 << found.size()) - 1 : 0xFF);
    const __m512i eight = _mm512_maskz_loadu_epi64(used, found.data());
    const __m512i word = _mm512_and_si512(eight, all(UINT32_MAX));
    const WordNumbers::Block* const blocks = table_.numbers.blocks().data();
    const __m512i block = _mm512_slli_epi64(_mm512_srli_epi64(word, 6), 1);
    const __m512i present = _mm512_i64gather_epi64(block, &blocks->present, 8);
    const __m512i first = _mm512_i64gather_epi64(block, &blocks->first, 8);
    const __m512i bit = _mm512_sllv_epi64(all(1), _mm512_and_si512(word, all(63)));
    const __mmask8 listed = _mm512_mask_test_epi64_mask(used, present, bit);

    const __m512i s = _mm512_srli_epi64(eight, 32);
    const auto add = [&](auto* column, __m512i values)
        __attribute__((QUORL_AVX512_TARGET, always_inline)) {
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
    const __m512i planes = split_bits(_mm512_sllv_epi64(
        first_byte_highest, _mm512_slli_epi64(_mm512_and_si512(start, all(3)), 1)));
    const int32_t behind = ListedFlanks::kFlank + words_.table.table_word_length;
    const __m512i sides =
        _mm512_or_si512(_mm512_slli_epi32(_mm512_srli_epi32(planes, 24), 8),
                        _mm512_srli_epi32(_mm512_sll_epi32(planes, _mm_cvtsi32_si128(behind)), 24));
    __m512i flanks = _mm512_or_si512(_mm512_srli_epi64(sides, 16), sides);
    if (inside != wanted) [[unlikely]] {
      alignas(64) uint64_t each[kWords], places[kWords];
      _mm512_store_si512(each, flanks);
      _mm512_store_si512(places, s);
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
  int32_t places_[kMost + kWords];
  uint32_t flanks_[kMost + kWords], numbers_[kMost + kWords];
  uint64_t words_before_[kMost + kWords];
  List lists_[kMost];
};

// PossibleFlanks for sixteen words.
class FlankTest {
 public:
  QUORL_AVX512_INLINE explicit FlankTest(const PossibleFlanks& possible)
      : patterns_(_mm512_loadu_si512(&possible)) {
    static_assert(sizeof possible == sizeof patterns_);
  }

  QUORL_AVX512_INLINE __mmask16 operator()(__m512i a, __m512i b) const {
    const __m512i planes = _mm512_xor_si512(a, b);
    // The lowest byte is about the bases behind the word, the next one about those before it.
    const __m512i flanks = _mm512_or_si512(planes, _mm512_srli_epi32(planes, 16));
    const __m512i bytes =
        _mm512_or_si512(_mm512_and_si512(_mm512_srli_epi16(flanks, 3), _mm512_set1_epi8(31)),
                        _mm512_set1_epi32(sizeof(PossibleFlanks::Patterns)));
    const __m512i bit = _mm512_shuffle_epi8(all(0x8040201008040201),
                                            _mm512_and_si512(flanks, _mm512_set1_epi32(0x0707)));
    return _mm512_test_epi32_mask(_mm512_and_si512(_mm512_permutexvar_epi8(bytes, patterns_), bit),
                                  _mm512_set1_epi32(0xFFFF));
  }

 private:
  __m512i patterns_;
};

// Writes the hits of a list that have a chance, and returns the end of them.
QUORL_AVX512_INLINE QuorlWordHit* copy_hits(const PossibleWords& words, const FlankTest& test,
                                            const FoundLists::List& list, QuorlWordHit* out) {
  const __m512i flanks = _mm512_set1_epi32(static_cast<int32_t>(list.flanks));
  const __m512i s = all(uint64_t{static_cast<uint32_t>(list.s)} << 32);
  const auto store_eight = [&](__m256i offsets, QuorlWordHit * to)
      __attribute__((QUORL_AVX512_TARGET, always_inline)) {
    _mm512_storeu_si512(to, _mm512_or_si512(_mm512_cvtepu32_epi64(offsets), s));
  };
  for (int32_t i = list.first; i < list.last; i += kLanes) {
    uint32_t unknown;
    std::memcpy(&unknown, words.flanks.unknown.data() + i / 8, sizeof unknown);
    const uint32_t possible =
        _bzhi_u32(test(_mm512_loadu_si512(words.flanks.bases.data() + i), flanks) |
                      (unknown >> i % 8 & 0xFFFF),
                  static_cast<uint32_t>(std::min(list.last - i, kLanes)));
    const __m512i offsets = _mm512_maskz_compress_epi32(
        static_cast<__mmask16>(possible),
        _mm512_loadu_si512(words.table.offsets[0].offsets.offsets.data() + i));
    const int32_t count = _mm_popcnt_u32(possible);
    store_eight(_mm512_castsi512_si256(offsets), out);
    if (count > 8) store_eight(_mm512_extracti64x4_epi64(offsets, 1), out + 8);
    out += count;
  }
  return out;
}

}  // namespace

QUORL_AVX512 int32_t copy_found_avx512(const PossibleWords& words, std::span<const FoundWord> found,
                                       int32_t end, QuorlWordHit** out,
                                       const QuorlWordHit* last_out) {
  const FlankTest test(words.possible);
  FoundLists lists(words);
  while (!found.empty()) {
    const std::span<const FoundWord> next = found.first(std::min(found.size(), FoundLists::kMost));
    found = found.subspan(next.size());
    for (const FoundLists::List& list : lists.find(next)) {
      if (*out > last_out) return list.s;
      *out = copy_hits(words, test, list, *out);
      words.found += list.last - list.first;
    }
  }
  return end;
}

}  // namespace quorl

#endif
