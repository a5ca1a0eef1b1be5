// Finds the words of a query in a subject's index and tests the bases beside them, in vectors. For
// source files about that alone.
#pragma once

#ifdef __x86_64__
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "search_core/engine/avx512.h"
#include "search_core/extend/hits/indexed_words.h"

namespace quorl {

inline constexpr int32_t kWordLanes = 8;

QUORL_AVX512_INLINE __m512i all(uint64_t value) {
  return _mm512_set1_epi64(static_cast<int64_t>(value));
}

// Tests the bases beside eight words. A word passes when one of its flanks may gain half of what
// both together have to: hardly more pass than by the sum, and a bit for each possible flank fits
// into registers, while scores would be read one by one.
class FlankTest {
 public:
  QUORL_AVX512_INLINE FlankTest(const FlankScores& scores, int32_t needed) {
    const int32_t half = needed - needed / 2;
    before_ = bits_of(scores.most_before(), half);
    after_ = bits_of(scores.most_after(), half);
  }

  // By their IndexedWord::differences, above which other bits may be set.
  QUORL_AVX512_INLINE __mmask8 operator()(__m512i differences) const {
    // The first byte of each number is about the bases behind the word, the second about those
    // before it. The three lowest bits of a flank choose a bit, the others a byte of the table.
    const __m512i bytes = _mm512_multishift_epi64_epi8(_mm512_set1_epi16(13 << 8 | 3), differences);
    const __m512i bit = _mm512_maskz_permutexvar_epi8(
        0x0303030303030303, _mm512_multishift_epi64_epi8(_mm512_set1_epi16(10 << 8), differences),
        all(0x8040201008040201));
    const __m512i bits = _mm512_mask_blend_epi8(
        0x0202020202020202, _mm512_permutex2var_epi8(after_.low, bytes, after_.high),
        _mm512_permutex2var_epi8(before_.low, bytes, before_.high));
    return _mm512_test_epi64_mask(bits, bit);
  }

 private:
  struct Bits {
    __m512i low, high;
  };
  QUORL_AVX512_INLINE static Bits bits_of(std::span<const int32_t> scores, int32_t least) {
    alignas(64) std::array<__mmask16, (1 << IndexedWord::kFlank) / 16> bits;
    for (size_t i = 0; i < bits.size(); ++i) {
      bits[i] = _mm512_cmpge_epi32_mask(_mm512_loadu_si512(scores.data() + 16 * i),
                                        _mm512_set1_epi32(least));
    }
    return {_mm512_load_si512(bits.data()), _mm512_load_si512(bits.data() + bits.size() / 2)};
  }

  Bits before_, after_;
};

// A query word that the index has.
struct SharedWord {
  int32_t offset;      // in the query
  uint64_t flanks;     // as in an IndexedWord
  uint64_t ambiguous;  // which bases of a flank are
  std::span<const IndexedWord> places;

  // The places from `first` on; behind the last one they have no meaning.
  QUORL_AVX512_INLINE __m512i eight(size_t first) const {
    return _mm512_loadu_si512(places.data() + first);
  }
  QUORL_AVX512_INLINE uint32_t present(size_t first) const {
    return _bzhi_u32(0xFF,
                     static_cast<uint32_t>(std::min<size_t>(places.size() - first, kWordLanes)));
  }
  // As IndexedWord::differences, with other bits above.
  QUORL_AVX512_INLINE __m512i differences(__m512i eight) const {
    const __m512i planes =
        _mm512_xor_si512(_mm512_srli_epi64(eight, IndexedWord::kOffsetBits), all(flanks));
    return _mm512_or_si512(planes, _mm512_srli_epi64(planes, 2 * IndexedWord::kFlank));
  }
};
QUORL_AVX512_INLINE __m512i offsets_of(__m512i eight) {
  return _mm512_and_si512(eight, all(IndexedWord::kLongestSubject - 1));
}

// The next query words that the index has.
class SharedWords {
  static constexpr size_t kWords = 128;  // that are looked up together
  static constexpr int32_t kFlank = IndexedWord::kFlank;

 public:
  template <class T>
  using Column = std::array<T, kWords + kWordLanes>;  // eight more are stored at a time

  explicit SharedWords(const IndexedQuery& query) : query_(query) {}

  // Reads the query from q on, until there are enough words. Returns where to go on.
  template <class StartsWord>
  QUORL_AVX512_INLINE int32_t read(int32_t q, const SSeqRange& range,
                                   const StartsWord& starts_word) {
    for (count_ = 0; q < range.right && count_ < kWords; q += kWordLanes) {
      uint32_t used = starts_word(q);
      if (q < range.left) used &= 0xFF << (range.left - q);
      if (range.right - q < kWordLanes) used = _bzhi_u32(used, range.right - q);
      read_eight(q, static_cast<__mmask8>(used));
    }
    for (size_t i = 0; i < count_; ++i) {
      numbers_[i] += static_cast<uint64_t>(_mm_popcnt_u64(words_before_[i]));
      __builtin_prefetch(query_.index.words.offsets.bounds.data() + numbers_[i]);
    }
    return q;
  }

  // See below.
  template <class Visit>
  QUORL_AVX512_INLINE void visit(Visit& visit) {
    constexpr size_t kMostPlaces = 1 << 16;  // at once, but for those of one word
    for (size_t i = 0; i < count_;) {
      const size_t first = i;
      size_t places = 0;
      for (; i < count_ && places < kMostPlaces; ++i) {
        lists_[i] = query_.index.words.offsets[numbers_[i]];
        places += lists_[i].size();
        // At least eight entries are read, which mostly lie in two cache lines.
        __builtin_prefetch(lists_[i].data());
        __builtin_prefetch(lists_[i].data() + std::max<size_t>(lists_[i].size(), kWordLanes) - 1);
      }
      visit(*this, first, i, places);
    }
  }
  QUORL_AVX512_INLINE SharedWord operator[](size_t i) const {
    return {static_cast<int32_t>(offsets_[i]), flanks_[i], ambiguous_[i], lists_[i]};
  }

 private:
  // q is a multiple of eight. A word's number is left in two parts, as WordNumbers has it: that of
  // the first word in its block in numbers_, and a bit for each one between them in words_before_.
  QUORL_AVX512_INLINE void read_eight(int32_t q, __mmask8 used) {
    const __m512i lanes = _mm512_setr_epi64(0, 1, 2, 3, 4, 5, 6, 7);
    const __m512i one = all(1);
    const __m512i words = _mm512_srl_epi64(
        _mm512_sllv_epi64(all(query_.letters.from(q)), _mm512_slli_epi64(lanes, 1)),
        _mm_cvtsi32_si128(64 - 2 * query_.word_length));
    const WordNumbers::Block* const blocks = query_.index.words.numbers.blocks().data();
    const __m512i place = _mm512_slli_epi64(_mm512_srli_epi64(words, 6), 1);
    const __m512i present = _mm512_i64gather_epi64(place, &blocks->present, 8);
    const __m512i first = _mm512_i64gather_epi64(place, &blocks->first, 8);
    const __m512i bit = _mm512_sllv_epi64(one, _mm512_and_si512(words, all(63)));
    const __mmask8 found = _mm512_mask_test_epi64_mask(used, present, bit);

    const BasePlanes::Window bases = query_.bases.from(q - kFlank);
    const __m512i flanks = _mm512_or_si512(
        _mm512_slli_epi64(flanks_of(_mm512_sllv_epi64(all(bases.high), lanes)), 2 * kFlank),
        flanks_of(_mm512_sllv_epi64(all(bases.low), lanes)));
    const __m512i ambiguous =
        flanks_of(_mm512_sllv_epi64(all(query_.ambiguous.from(q - kFlank).high), lanes));
    const auto add = [&](auto* column, __m512i values)
        __attribute__((QUORL_AVX512_TARGET, always_inline)) {
      _mm512_storeu_si512(column->data() + count_, _mm512_maskz_compress_epi64(found, values));
    };
    add(&offsets_, _mm512_add_epi64(lanes, _mm512_set1_epi64(q)));
    add(&flanks_, flanks);
    add(&ambiguous_, ambiguous);
    add(&numbers_, _mm512_and_si512(first, all(UINT32_MAX)));
    add(&words_before_, _mm512_and_si512(present, _mm512_sub_epi64(bit, one)));
    count_ += static_cast<size_t>(_mm_popcnt_u32(found));
  }
  // IndexedWord::flanks_of for eight windows.
  QUORL_AVX512_INLINE __m512i flanks_of(__m512i windows) const {
    const __m512i before = _mm512_srli_epi64(windows, 64 - kFlank);
    const __m512i after = _mm512_srli_epi64(
        _mm512_sll_epi64(windows, _mm_cvtsi32_si128(kFlank + query_.word_length)), 64 - kFlank);
    return _mm512_or_si512(_mm512_slli_epi64(before, kFlank), after);
  }

  const IndexedQuery& query_;
  size_t count_ = 0;
  Column<uint64_t> offsets_;  // in the query
  Column<uint64_t> flanks_, ambiguous_;
  Column<uint64_t> numbers_, words_before_;
  Column<std::span<const IndexedWord>> lists_;
};

// As visit_indexed_words. Here starts_word(q) tells with a bit for each of the eight words from q
// on, a multiple of eight, and visit(words, first, end, places) is given some words at a time, with
// how many places they have together.
template <class StartsWord, class Visit>
QUORL_AVX512_INLINE void visit_indexed_words_avx512(const IndexedQuery& query,
                                                    const SSeqRange& range,
                                                    const StartsWord& starts_word, Visit& visit) {
  SharedWords words(query);
  for (int32_t q = range.left / kWordLanes * kWordLanes; q < range.right;) {
    q = words.read(q, range, starts_word);
    words.visit(visit);
  }
}

}  // namespace quorl

#endif
