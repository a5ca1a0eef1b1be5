#include "search_core/extend/word_flanks.h"

#ifdef __x86_64__
#include <algorithm>
#include <array>
#include <span>

#include "search_core/engine/avx512.h"

namespace quorl {
namespace {

constexpr int32_t kFlank = IndexedWord::kFlank;
constexpr int32_t kLanes = 8;
constexpr size_t kWords = 128;  // that are looked up together

QUORL_AVX512_INLINE __m512i all(uint64_t value) {
  return _mm512_set1_epi64(static_cast<int64_t>(value));
}

// IndexedWord::flanks_of for eight windows.
QUORL_AVX512_INLINE __m512i flanks_of(__m512i windows, int32_t word_length) {
  const __m512i before = _mm512_srli_epi64(windows, 64 - kFlank);
  const __m512i after = _mm512_srli_epi64(
      _mm512_sll_epi64(windows, _mm_cvtsi32_si128(kFlank + word_length)), 64 - kFlank);
  return _mm512_or_si512(_mm512_slli_epi64(before, kFlank), after);
}

// Tests the bases beside eight words. A word passes when one of its flanks may gain half of what
// both together have to: hardly more pass than by the sum, and a bit for each possible flank fits
// into registers, while scores would be read one by one.
class FlankTest {
 public:
  QUORL_AVX512_INLINE FlankTest(const IndexedQuery& query, int32_t needed) {
    const int32_t half = needed - needed / 2;
    before_ = bits_of(query.scores.most_before(), half);
    after_ = bits_of(query.scores.most_after(), half);
    const int32_t more = std::min((query.missing + 1) / 2, kFlank);
    nearest_before_ = all(((uint64_t{1} << more) - 1) << kFlank);
    nearest_after_ = all(((uint64_t{1} << more) - 1) << (kFlank - more));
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
    // On one side the match goes on for half of what the word lacks.
    return _mm512_test_epi64_mask(bits, bit) &
           (_mm512_testn_epi64_mask(differences, nearest_before_) |
            _mm512_testn_epi64_mask(differences, nearest_after_));
  }

 private:
  struct Bits {
    __m512i low, high;
  };
  QUORL_AVX512_INLINE static Bits bits_of(std::span<const int32_t> scores, int32_t least) {
    alignas(64) std::array<__mmask16, (1 << kFlank) / 16> bits;
    for (size_t i = 0; i < bits.size(); ++i) {
      bits[i] = _mm512_cmpge_epi32_mask(_mm512_loadu_si512(scores.data() + 16 * i),
                                        _mm512_set1_epi32(least));
    }
    return {_mm512_load_si512(bits.data()), _mm512_load_si512(bits.data() + bits.size() / 2)};
  }

  Bits before_, after_;
  __m512i nearest_before_, nearest_after_;
};

// Query words that the index has.
class FoundWords {
  template <class T>
  using Column = std::array<T, kWords + kLanes>;  // eight more are stored at a time

 public:
  explicit FoundWords(const IndexedQuery& query) : query_(query) {}

  // Reads the query from q on, until there are enough words. Returns where to go on.
  QUORL_AVX512 int32_t read(int32_t q, int32_t start, int32_t end) {
    for (count_ = 0; q < end && count_ < kWords; q += kLanes) read_eight(q, start, end);
    for (size_t i = 0; i < count_; ++i) {
      numbers_[i] += static_cast<uint64_t>(_mm_popcnt_u64(words_before_[i]));
      __builtin_prefetch(query_.index.words.offsets.ends.data() + numbers_[i]);
    }
    return q;
  }

  // Returns how many hits they have.
  size_t find_lists() {
    size_t found = 0;
    for (size_t i = 0; i < count_; ++i) {
      lists_[i] = query_.index.words.offsets[numbers_[i]];
      found += lists_[i].size();
      // At least eight entries are read, which mostly lie in two cache lines.
      __builtin_prefetch(lists_[i].data());
      __builtin_prefetch(lists_[i].data() + std::max<size_t>(lists_[i].size(), kLanes) - 1);
    }
    return found;
  }

  // Adds the hits that pass. First tests up to eight of each word: a loop over each list would end
  // with a wrongly guessed branch nearly every time.
  QUORL_AVX512_INLINE QuorlWordHit* test(const FlankTest& passes, QuorlWordHit* out) const {
    Column<size_t> longer;
    size_t longer_count = 0;
    for (size_t i = 0; i < count_; ++i) {
      out = test_eight(i, 0, passes, out);
      longer[longer_count] = i;
      longer_count += lists_[i].size() > kLanes;
    }
    for (const size_t i : std::span(longer.data(), longer_count)) {
      for (size_t from = kLanes; from < lists_[i].size(); from += kLanes) {
        out = test_eight(i, from, passes, out);
      }
    }
    return out;
  }

 private:
  // q is a multiple of eight. A word's number is left in two parts, as WordNumbers has it: that of
  // the first word in its block in numbers_, and a bit for each one between them in words_before_.
  QUORL_AVX512_INLINE void read_eight(int32_t q, int32_t start, int32_t end) {
    const __m512i lanes = _mm512_setr_epi64(0, 1, 2, 3, 4, 5, 6, 7);
    const __m512i one = all(1);
    const __m512i words =
        _mm512_srl_epi64(_mm512_sllv_epi64(all(query_.table.packed_query.bases().from(q)),
                                           _mm512_slli_epi64(lanes, 1)),
                         _mm_cvtsi32_si128(64 - 2 * query_.word_length));
    const WordNumbers::Block* const blocks = query_.index.words.numbers.blocks().data();
    const __m512i place = _mm512_slli_epi64(_mm512_srli_epi64(words, 6), 1);
    const __m512i present = _mm512_i64gather_epi64(place, &blocks->present, 8);
    const __m512i first = _mm512_i64gather_epi64(place, &blocks->first, 8);
    const __m512i bit = _mm512_sllv_epi64(one, _mm512_and_si512(words, all(63)));
    uint32_t used = query_.table.word_starts[q / kLanes];
    if (q < start) used &= 0xFF << (start - q);
    if (end - q < kLanes) used = _bzhi_u32(used, end - q);
    const __mmask8 found = _mm512_mask_test_epi64_mask(static_cast<__mmask8>(used), present, bit);

    const BasePlanes::Window bases = query_.bases.from(q - kFlank);
    const __m512i flanks = _mm512_or_si512(
        _mm512_slli_epi64(flanks_of(_mm512_sllv_epi64(all(bases.high), lanes), query_.word_length),
                          2 * kFlank),
        flanks_of(_mm512_sllv_epi64(all(bases.low), lanes), query_.word_length));
    const __m512i ambiguous = flanks_of(
        _mm512_sllv_epi64(all(query_.ambiguous.from(q - kFlank).high), lanes), query_.word_length);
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

  QUORL_AVX512_INLINE QuorlWordHit* test_eight(size_t i, size_t from, const FlankTest& passes,
                                               QuorlWordHit* out) const {
    const __m512i words = _mm512_loadu_si512(lists_[i].data() + from);
    // As IndexedWord::differences.
    __m512i differences =
        _mm512_xor_si512(_mm512_srli_epi64(words, IndexedWord::kOffsetBits), all(flanks_[i]));
    differences = _mm512_or_si512(differences, _mm512_srli_epi64(differences, 2 * kFlank));
    differences = _mm512_andnot_si512(all(ambiguous_[i]), differences);
    const uint32_t kept =
        _bzhi_u32(passes(differences),
                  static_cast<uint32_t>(std::min<size_t>(lists_[i].size() - from, kLanes)));
    // A QuorlWordHit has the query's offset in its low half.
    const __m512i places = _mm512_and_si512(words, all(IndexedWord::kLongestSubject - 1));
    const __m512i hits = _mm512_or_si512(_mm512_slli_epi64(places, 32), all(offsets_[i]));
    _mm512_storeu_si512(out, _mm512_maskz_compress_epi64(static_cast<__mmask8>(kept), hits));
    return out + _mm_popcnt_u32(kept);
  }

  const IndexedQuery& query_;
  size_t count_ = 0;
  Column<uint64_t> offsets_;  // in the query
  Column<uint64_t> flanks_, ambiguous_;
  Column<uint64_t> numbers_, words_before_;
  Column<std::span<const IndexedWord>> lists_;
};

}  // namespace

QUORL_AVX512 FlankTestCounts test_flanks_avx512(const IndexedQuery& query, int32_t start,
                                                int32_t end, int32_t needed,
                                                std::vector<QuorlWordHit>* hits) {
  FoundWords words(query);
  const FlankTest passes(query, needed);
  FlankTestCounts counts;
  for (int32_t q = start / kLanes * kLanes; q < end;) {
    q = words.read(q, start, end);
    const size_t found = words.find_lists();
    counts.found += static_cast<int64_t>(found);
    const size_t room = counts.kept + found + kLanes;
    if (hits->size() < room) hits->resize(2 * room);
    const QuorlWordHit* last = words.test(passes, hits->data() + counts.kept);
    counts.kept = static_cast<size_t>(last - hits->data());
  }
  return counts;
}

}  // namespace quorl

#endif
