// Tests the bases beside four words at a time. Many reads are found in a genome (quorln) in 12 %
// less time.
#include "search_core/extend/hits/word_flanks.h"

#ifdef __x86_64__
#include <algorithm>
#include <array>
#include <bit>
#include <span>

#include "search_core/engine/chosen_lanes.h"
#include "search_core/engine/four_entries.h"

namespace quorl {
namespace {

// Takes the query's words in batches of up to 128, looks each up in the subject's index and keeps
// the places whose neighbouring bases could still give the gain that is needed. QueryWords::read
// fills its arrays with words and flanks and returns those that the index has; the returned span
// points into the object, so a batch must be used up before the next read. test_flanks_avx2 then
// holds four places at a time against the query's flanks and packs the survivors at the front of
// the hits. The test is an upper bound, so a survivor is a candidate only.
constexpr int32_t kFlank = IndexedWord::kFlank;
constexpr int32_t kLanes = 4;
constexpr int32_t kByte = 8;  // words that are read together

QUORL_AVX2_INLINE __m256i all(uint64_t value) {
  return _mm256_set1_epi64x(static_cast<int64_t>(value));
}

// The next words of a query, and those of them that the index has.
class QueryWords {
 public:
  static constexpr int32_t kMost = 128;

  struct Found {
    int32_t i;       // of the words
    int32_t number;  // in the index
  };

  explicit QueryWords(const IndexedQuery& query) : query_(query) {}

  // Reads the words from `first` on, a multiple of eight.
  QUORL_AVX2_INLINE std::span<const Found> read(int32_t first, const SSeqRange& range,
                                                const std::vector<uint8_t>& word_starts) {
    const auto& [numbers, lists] = query_.index.words;
    const std::span<const WordNumbers::Block> blocks = numbers.blocks();
    // The last group of eight may run past range.right. The arrays have room for it, as 128 is a
    // multiple of eight, and the mask on the starts below drops the surplus words.
    const int32_t read = std::min(kMost, range.right - first);
    for (int32_t i = 0; i < read; i += kByte) {
      read_four(first + i, 0, i);
      read_four(first + i, kLanes, i + kLanes);
      for (int32_t k = i; k < i + kByte; ++k) __builtin_prefetch(&blocks[words_[k] / 64]);
    }
    size_t count = 0;
    for (int32_t i = 0; i < read; i += kByte) {
      const int32_t q = first + i;
      uint32_t starts = word_starts[q / kByte];
      // For a range.left of 13 and q of 8 the mask is 0xFF shifted by 5, which leaves offsets 13
      // to 15.
      if (q < range.left) starts &= 0xFFu << (range.left - q);
      if (range.right - q < kByte) starts &= (1u << (range.right - q)) - 1;
      for (int32_t k = i; k < i + kByte; ++k, starts >>= 1) {
        const uint64_t word = words_[k];
        const WordNumbers::Block& block = blocks[word / 64];
        // A word's number is its rank among the words present. With bits 0, 1 and 3 set and a word
        // at bit 3, two lie below it, so it gets block.first + 2.
        const uint64_t before = block.present & ((uint64_t{1} << word % 64) - 1);
        // Written for each word but counted only if the word is present and may start here;
        // otherwise the next one overwrites it. This spares a branch that is hard to predict.
        found_[count] = {k, static_cast<int32_t>(block.first + std::popcount(before))};
        count += block.present >> word % 64 & starts & 1;
      }
    }
    for (size_t i = 0; i < count; ++i) __builtin_prefetch(lists.bounds.data() + found_[i].number);
    return {found_, count};
  }

  // As in an IndexedWord.
  uint64_t flanks(int32_t i) const { return flanks_[i]; }
  // Which of a flank's bases are no ambiguity code.
  uint64_t known(int32_t i) const { return known_[i]; }

 private:
  QUORL_AVX2_INLINE void read_four(int32_t q, int32_t from, int32_t i) {
    const __m256i lanes = _mm256_add_epi64(_mm256_setr_epi64x(0, 1, 2, 3), all(from));
    const auto store = [&](uint64_t * column, __m256i values)
        __attribute__((target("avx2,popcnt"), always_inline)) {
      _mm256_store_si256(reinterpret_cast<__m256i*>(column + i), values);
    };
    // The left shift drops the letters before the word, the right shift those behind it. In lane
    // 5, with words of 12 letters, they are 10 and 40 bits. Lane 7 loses 14 bits, so one window
    // serves words of at most 25 letters.
    store(words_, _mm256_srl_epi64(_mm256_sllv_epi64(all(query_.letters.from(q)),
                                                     _mm256_add_epi64(lanes, lanes)),
                                   _mm_cvtsi32_si128(64 - 2 * query_.word_length)));
    const BasePlanes::Window bases = query_.bases.from(q - kFlank);
    store(flanks_, _mm256_or_si256(_mm256_slli_epi64(flanks_of(bases.high, lanes), 2 * kFlank),
                                   flanks_of(bases.low, lanes)));
    store(known_, _mm256_xor_si256(flanks_of(query_.ambiguous.from(q - kFlank).high, lanes),
                                   all((1 << 2 * kFlank) - 1)));
  }
  // IndexedWord::flanks_of for the windows that begin so many bases later.
  QUORL_AVX2_INLINE __m256i flanks_of(uint64_t window, __m256i later) const {
    // The window starts kFlank bases before the first word, so its top bits are the bases before
    // the word. Skipping these and the word itself brings those behind it to the top.
    const __m256i windows = _mm256_sllv_epi64(all(window), later);
    const __m256i before = _mm256_srli_epi64(windows, 64 - kFlank);
    const __m256i after = _mm256_srli_epi64(
        _mm256_sll_epi64(windows, _mm_cvtsi32_si128(kFlank + query_.word_length)), 64 - kFlank);
    return _mm256_or_si256(_mm256_slli_epi64(before, kFlank), after);
  }

  const IndexedQuery& query_;
  alignas(32) uint64_t words_[kMost];
  alignas(32) uint64_t flanks_[kMost];
  alignas(32) uint64_t known_[kMost];
  Found found_[kMost + 1];
};

}  // namespace

QUORL_AVX2 FlankTestCounts test_flanks_avx2(const IndexedQuery& query, const SSeqRange& range,
                                            const std::vector<uint8_t>& word_starts,
                                            const FlankNeeds& needs,
                                            std::vector<QuorlWordHit>* hits) {
  const int32_t* const most_before = needs.scores.most_before().data();
  const int32_t* const most_after = needs.scores.most_after().data();
  // The comparison below is a strict one, so one less lets a gain of exactly needs.gain pass.
  const __m128i too_little = _mm_set1_epi32(needs.gain - 1);
  const auto& lists = query.index.words.offsets;
  QueryWords words(query);
  FlankTestCounts counts;
  for (int32_t q = range.left / kByte * kByte; q < range.right; q += QueryWords::kMost) {
    const std::span<const QueryWords::Found> found = words.read(q, range, word_starts);
    for (const auto& word : found) {
      const std::span<const IndexedWord> places = lists[word.number];
      // At least four entries are read, which may lie in two cache lines.
      __builtin_prefetch(places.data());
      __builtin_prefetch(places.data() + std::max<size_t>(places.size(), kLanes) - 1);
    }
    for (const auto& word : found) {
      const std::span<const IndexedWord> places = lists[word.number];
      // Four hits are stored each time, however few are kept, hence the extra kLanes. The output
      // pointer is taken after the resize, which may move the contents.
      const size_t room = counts.kept + places.size() + kLanes;
      if (hits->size() < room) hits->resize(2 * room);
      const __m256i flanks = all(words.flanks(word.i)), known = all(words.known(word.i));
      const __m256i offset = all(static_cast<uint64_t>(q + word.i));
      QuorlWordHit* out = hits->data() + counts.kept;
      for (size_t i = 0; i < places.size(); i += kLanes) {
        // The last load can reach up to three entries beyond the list, so these must be readable.
        // The mask on the kept bits discards them.
        const __m256i four =
            _mm256_loadu_si256(reinterpret_cast<const __m256i*>(places.data() + i));
        const __m256i planes =
            _mm256_xor_si256(_mm256_srli_epi64(four, IndexedWord::kOffsetBits), flanks);
        // A base differs if either of its two bits does. Ambiguous bases of the query are cleared
        // and so count as matches, lest they rule out a hit.
        const __m256i differences =
            _mm256_and_si256(_mm256_or_si256(planes, _mm256_srli_epi64(planes, 2 * kFlank)), known);
        // Those before the words, then those behind them.
        const __m256i sides = _mm256_or_si256(
            _mm256_srli_epi64(differences, kFlank),
            _mm256_slli_epi64(_mm256_and_si256(differences, all((1 << kFlank) - 1)), 32));
        alignas(32) uint32_t entries[2 * kLanes];
        _mm256_store_si256(
            reinterpret_cast<__m256i*>(entries),
            _mm256_permutevar8x32_epi32(sides, _mm256_setr_epi32(0, 2, 4, 6, 1, 3, 5, 7)));
        const __m128i gain =
            _mm_add_epi32(load_four(most_before, entries), load_four(most_after, entries + kLanes));
        // Two bits for each.
        auto kept = static_cast<uint32_t>(_mm256_movemask_ps(
            _mm256_castsi256_ps(_mm256_cvtepi32_epi64(_mm_cmpgt_epi32(gain, too_little)))));
        // With one place left the mask is 0xFF >> 6, which is 3: the two bits of the first lane.
        kept &= 0xFF >> 2 * (kLanes - std::min<size_t>(places.size() - i, kLanes));
        const __m256i chosen =
            _mm256_cvtepu8_epi32(_mm_cvtsi64_si128(static_cast<int64_t>(kLanesOfSet[kept])));
        // A QuorlWordHit has the query's offset in its low half.
        const __m256i found_hits = _mm256_or_si256(
            _mm256_slli_epi64(_mm256_and_si256(four, all(IndexedWord::kLongestSubject - 1)), 32),
            offset);
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out),
                            _mm256_permutevar8x32_epi32(found_hits, chosen));
        // If the first and third are kept, the bits are 0x33, of which four are set, and the
        // output moves on by two.
        out += std::popcount(kept) / 2;
      }
      counts.found += static_cast<int64_t>(places.size());
      counts.kept = static_cast<size_t>(out - hits->data());
    }
  }
  return counts;
}

}  // namespace quorl

#endif
