// Tests the bases beside eight words at a time. Many reads are found in a genome (quorln) in 15 %
// less time than with AVX2.
#include "search_core/extend/hits/word_flanks.h"

#ifdef __x86_64__
#include <algorithm>
#include <span>

#include "search_core/extend/hits/indexed_words_avx512.h"

namespace quorl {
namespace {

class PossibleHits {
 public:
  QUORL_AVX512_INLINE PossibleHits(const FlankNeeds& needs, std::vector<QuorlWordHit>* hits)
      : passes_(needs.scores, needs.gain), hits_(*hits) {
    constexpr int32_t kFlank = IndexedWord::kFlank;
    const int32_t more = std::min((needs.missing + 1) / 2, kFlank);
    nearest_before_ = all(((uint64_t{1} << more) - 1) << kFlank);
    nearest_after_ = all(((uint64_t{1} << more) - 1) << (kFlank - more));
  }

  // First tests up to eight places of each word: a loop over each list would end with a wrongly
  // guessed branch nearly every time.
  QUORL_AVX512_INLINE void operator()(const SharedWords& words, size_t first, size_t end,
                                      size_t places) {
    const size_t room = counts.kept + places + kWordLanes;
    if (hits_.size() < room) hits_.resize(2 * room);
    QuorlWordHit* out = hits_.data() + counts.kept;
    SharedWords::Column<size_t> longer;
    size_t longer_count = 0;
    for (size_t i = first; i < end; ++i) {
      out = test_eight(words[i], 0, out);
      longer[longer_count] = i;
      longer_count += words[i].places.size() > kWordLanes;
    }
    for (const size_t i : std::span(longer.data(), longer_count)) {
      for (size_t from = kWordLanes; from < words[i].places.size(); from += kWordLanes) {
        out = test_eight(words[i], from, out);
      }
    }
    counts.found += static_cast<int64_t>(places);
    counts.kept = static_cast<size_t>(out - hits_.data());
  }

  FlankTestCounts counts;

 private:
  QUORL_AVX512_INLINE QuorlWordHit* test_eight(const SharedWord& word, size_t from,
                                               QuorlWordHit* out) const {
    const __m512i eight = word.eight(from);
    const __m512i differences = _mm512_andnot_si512(all(word.ambiguous), word.differences(eight));
    // On one side the match goes on for half of what the word lacks.
    const auto kept = static_cast<__mmask8>(word.present(from) & passes_(differences) &
                                            (_mm512_testn_epi64_mask(differences, nearest_before_) |
                                             _mm512_testn_epi64_mask(differences, nearest_after_)));
    // A QuorlWordHit has the query's offset in its low half.
    const __m512i hits =
        _mm512_or_si512(_mm512_slli_epi64(offsets_of(eight), 32), _mm512_set1_epi64(word.offset));
    _mm512_storeu_si512(out, _mm512_maskz_compress_epi64(kept, hits));
    return out + _mm_popcnt_u32(kept);
  }

  const FlankTest passes_;
  __m512i nearest_before_, nearest_after_;
  std::vector<QuorlWordHit>& hits_;
};

}  // namespace

QUORL_AVX512 FlankTestCounts test_flanks_avx512(const IndexedQuery& query, const SSeqRange& range,
                                                const std::vector<uint8_t>& word_starts,
                                                const FlankNeeds& needs,
                                                std::vector<QuorlWordHit>* hits) {
  PossibleHits possible(needs, hits);
  visit_indexed_words_avx512(
      query, range, [&](int32_t q) { return word_starts[q / kWordLanes]; }, possible);
  return possible.counts;
}

}  // namespace quorl

#endif
