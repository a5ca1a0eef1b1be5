#include "legacy_engine/words/match_hits.h"

#ifdef __x86_64__
#include "search_core/extend/indexed_words_avx512.h"

namespace quorl {
namespace {

class MatchTest {
 public:
  QUORL_AVX512_INLINE MatchTest(const MatchRules& rules, MatchHits* hits)
      : rules_(rules), may_be_good_(rules.scores, rules.needed), hits_(*hits) {}

  QUORL_AVX512_INLINE void operator()(const FoundWords& words, size_t first, size_t end,
                                      size_t places) const {
    MatchHit* out = hits_.room(places + kLanes);
    for (size_t i = first; i < end; ++i) out = test(words[i], out);
    hits_.set_end(out);
  }

 private:
  QUORL_AVX512_INLINE MatchHit* test(const FoundWord& word, MatchHit* out) const {
    const int32_t q = word.offset;
    const uint8_t* const begins_hit = rules_.begins_hit + q;
    const __m512i begins =
        all(begins_hit[1] | begins_hit[2] << 1 | begins_hit[3] << 2 | begins_hit[4] << 3);
    const __mmask8 has_base_before = q > 0 ? 0xFF : 0;
    const __mmask8 covers = begins_hit[0] & rules_.covers_next() ? 0xFF : 0;
    for (size_t i = 0; i < word.places.size(); i += kLanes) {
      const __m512i eight = word.eight(i);
      const __m512i s = offsets_of(eight);
      const __m512i before =
          _mm512_and_si512(_mm512_sub_epi64(_mm512_setzero_si512(), s), all(kBasesPerByte - 1));
      const __m512i differences = word.differences(eight);
      const __m512i mismatches = _mm512_or_si512(differences, all(word.ambiguous));
      const __mmask8 is_next = has_base_before & _mm512_test_epi64_mask(s, s) &
                               _mm512_testn_epi64_mask(mismatches, all(MatchRules::kBaseBefore)) &
                               (covers | _mm512_cmplt_epi64_mask(before, all(kBasesPerByte - 1)));
      const __mmask8 is_long_enough =
          _mm512_cmpge_epi64_mask(before, _mm512_set1_epi64(rules_.more_bases - 1)) &
          _mm512_testn_epi64_mask(mismatches, all(rules_.bases_behind())) &
          _mm512_cmple_epi64_mask(s, _mm512_set1_epi64(rules_.last));
      const __mmask8 begins_here =
          _mm512_test_epi64_mask(begins, _mm512_sllv_epi64(all(1), before));
      const __mmask8 may_be_good =
          may_be_good_(_mm512_andnot_si512(all(word.ambiguous), differences));
      const auto kept =
          static_cast<__mmask8>(word.present(i) & is_long_enough & begins_here & ~is_next);
      // A MatchHit has the query's offset in its low half, with the flag above it.
      const __m512i query_offsets = _mm512_add_epi64(_mm512_set1_epi64(q), before);
      const __m512i flagged =
          _mm512_mask_or_epi64(query_offsets, may_be_good, query_offsets, all(uint64_t{1} << 31));
      const __m512i hits =
          _mm512_or_si512(_mm512_slli_epi64(_mm512_add_epi64(s, before), 32), flagged);
      _mm512_storeu_si512(out, _mm512_maskz_compress_epi64(kept, hits));
      out += _mm_popcnt_u32(kept);
    }
    return out;
  }

  const MatchRules rules_;
  const FlankTest may_be_good_;
  MatchHits& hits_;
};

}  // namespace

QUORL_AVX512 void find_matches_avx512(const IndexedQuery& query, int32_t end,
                                      const MatchRules& rules, MatchHits* hits) {
  const MatchTest test(rules, hits);
  const __m512i lanes = _mm512_setr_epi64(0, 1, 2, 3, 4, 5, 6, 7);
  const __m512i word = all(~(~uint64_t{0} >> query.word_length));
  const auto is_known = [&](int32_t q) __attribute__((QUORL_AVX512_TARGET, always_inline)) {
    return _mm512_testn_epi64_mask(_mm512_sllv_epi64(all(query.ambiguous.from(q).high), lanes),
                                   word);
  };
  visit_indexed_words_avx512(query, {0, end}, is_known, test);
}

}  // namespace quorl

#endif
