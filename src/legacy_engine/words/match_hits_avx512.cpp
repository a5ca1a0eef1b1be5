// Tests the bases beside eight words at a time. The older engine finds many reads in a genome in a
// fifth less time.
#include "legacy_engine/words/match_hits.h"

#ifdef __x86_64__
#include "search_core/extend/hits/indexed_words_avx512.h"

namespace quorl {
namespace {

// The visitor that tests the places of query words and writes the hits into a MatchHits. It must
// give the same answers as MatchRules::has_hit.
class MatchTest {
 public:
  QUORL_AVX512_INLINE MatchTest(const MatchRules& rules, MatchHits* hits)
      : rules_(rules), may_be_good_(rules.scores, rules.needed), hits_(*hits) {}

  QUORL_AVX512_INLINE void operator()(const SharedWords& words, size_t first, size_t end,
                                      size_t places) const {
    // A place gives at most one hit, but each store writes eight, so the last one may reach up to
    // eight hits past those that count.
    MatchHit* out = hits_.room(places + kWordLanes);
    for (size_t i = first; i < end; ++i) out = test(words[i], out);
    hits_.set_end(out);
  }

 private:
  // MatchRules::has_hit for eight places at a time.
  QUORL_AVX512_INLINE MatchHit* test(const SharedWord& word, MatchHit* out) const {
    const int32_t q = word.offset;
    const uint8_t* const begins_hit = rules_.begins_hit + q;
    // An ambiguous base counts as a mismatch here, and so does one before the query. At q = 1 the
    // nearest base before the word stays open and those beyond it are set.
    const __m512i unknown =
        all(word.ambiguous | MatchRules::kAllBefore << std::min(q, MatchRules::kFlank));
    for (size_t i = 0; i < word.places.size(); i += kWordLanes) {
      const __m512i eight = word.eight(i);
      const __m512i s = offsets_of(eight);
      const __m512i before = _mm512_and_si512(s, all(2));
      const __mmask8 is_inside =
          _mm512_test_epi64_mask(before, before);  // hits behind the first base
      // The bytes must be 0 or 1, as negation makes them a mask of no lanes or all. For begins 1,
      // inside 0 and is_inside 0b11110000 the result is 0b00001111.
      const auto by_place = [is_inside](uint8_t begins, uint8_t inside)
          __attribute__((always_inline)) {
        return static_cast<__mmask8>((-begins & ~is_inside) | (-inside & is_inside));
      };
      const __m512i differences = word.differences(eight);
      // Bases beyond the ends of the subject. The shifts give zero for counts of 64 and more, so
      // has_hit's limit of kFlank isn't needed.
      const __m512i outside = _mm512_or_si512(
          _mm512_sllv_epi64(all(MatchRules::kAllBefore), s),
          _mm512_srlv_epi64(all(MatchRules::kTwoBehind), _mm512_sub_epi64(all(rules_.last), s)));
      const __m512i mismatches = _mm512_or_si512(_mm512_or_si512(differences, unknown), outside);
      const __m512i nearest = _mm512_or_si512(
          _mm512_and_si512(_mm512_srli_epi64(mismatches, MatchRules::kNearest), all(31)),
          _mm512_slli_epi64(before, 4));
      // `nearest` is below 64: the 2 in `before` becomes 32 and selects the upper half of
      // `sufficient`.
      const __mmask8 is_long_enough =
          _mm512_test_epi64_mask(all(rules_.sufficient), _mm512_sllv_epi64(all(1), nearest));
      const __m512i earlier =
          _mm512_mask_blend_epi64(is_inside, all(rules_.earlier[0]), all(rules_.earlier[1]));
      // The earlier hit begins four query positions before this one, which is at -4 from the word,
      // or at -2 when this hit begins two bases inside.
      const __mmask8 is_next =
          _mm512_testn_epi64_mask(mismatches, earlier) & by_place(begins_hit[-4], begins_hit[-2]);
      // Unlike in the test for a hit, differences at ambiguous bases are left out here.
      const __mmask8 may_be_good =
          may_be_good_(_mm512_andnot_si512(all(word.ambiguous), differences));
      const auto kept = static_cast<__mmask8>(word.present(i) & is_long_enough &
                                              by_place(begins_hit[0], begins_hit[2]) & ~is_next);
      // A MatchHit has the query's offset in its low half, with the flag above it.
      const __m512i query_offsets = _mm512_add_epi64(_mm512_set1_epi64(q), before);
      const __m512i flagged =
          _mm512_mask_or_epi64(query_offsets, may_be_good, query_offsets, all(uint64_t{1} << 31));
      // Both offsets move by `before`, so the hit stays on the word's diagonal.
      const __m512i hits =
          _mm512_or_si512(_mm512_slli_epi64(_mm512_add_epi64(s, before), 32), flagged);
      // Kept hits move to the front. For a mask of 0b00100101 three count, and the next store
      // overwrites the other five.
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

// The processor must have AVX-512. Hits that weren't handed on remain in `hits` for the caller.
QUORL_AVX512 void find_matches_avx512(const IndexedQuery& query, int32_t end,
                                      const MatchRules& rules, MatchHits* hits) {
  const MatchTest test(rules, hits);
  const __m512i lanes = _mm512_setr_epi64(0, 1, 2, 3, 4, 5, 6, 7);
  // Ones in the highest word_length bits, where the shifts below bring the bases of a word.
  const __m512i word = all(~(~uint64_t{0} >> query.word_length));
  // Lane k shifts the ambiguity bits by k, so one load tells for eight query positions whether
  // their words have no ambiguous base.
  const auto is_known = [&](int32_t q) __attribute__((QUORL_AVX512_TARGET, always_inline)) {
    return _mm512_testn_epi64_mask(_mm512_sllv_epi64(all(query.ambiguous.from(q).high), lanes),
                                   word);
  };
  visit_indexed_words_avx512(query, {0, end}, is_known, test);
}

}  // namespace quorl

#endif
