/*
 * Scores a subject word against all query words at once, by adding up rows of 16-bit scores. The
 * constructor lays out one row for each letter along the query, and one that rules out the places
 * where no word begins. find() shifts the rows of the five letters against each other, so that one
 * column holds the whole score of one query word. Query words too weak to reach the threshold even
 * against themselves are kept in a sorted list, which find() searches afterwards.
 */
#include "search_core/lookup/direct_words.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "search_core/engine/instructions.h"
#include "search_core/lookup/offset_lists.h"

namespace quorl {
namespace {

constexpr int32_t kLetters = 28;
// Enough for 28 letters, as 5 bits hold 32 values; a word takes 25 bits.
constexpr int32_t kBits = 5;
constexpr int32_t kWordLength = DirectWords::kWordLength;
// Either makes a word's sum negative whatever the others add, and all together fit into 16 bits.
constexpr int32_t kNoWord = -10000;  // none begins there
constexpr int32_t kLowestScore = -4000;
// One lowest score and four highest ones give -4000 + 400 = -3600. This rules a word out only as
// long as the threshold is not negative and no matrix score exceeds kHighestScore.
static_assert(kLowestScore + (kWordLength - 1) * DirectWords::kHighestScore < 0);
// The worst sum is -10000 - 5 * 4000 = -30000, still above -32768, so no lane wraps around to a
// high score.
static_assert(kNoWord + kWordLength * kLowestScore >= INT16_MIN);

using Lanes = int16_t __attribute__((vector_size(32)));
constexpr int32_t kLanes = sizeof(Lanes) / sizeof(int16_t);
constexpr int32_t kBlock = 4 * kLanes;  // query words that are tested together
using FourLanes = std::array<uint64_t, sizeof(Lanes) / sizeof(uint64_t)>;

// `rows` are those of the places and of the word's letters.
[[gnu::always_inline]] inline QuorlWordHit* find_in_rows(
    const std::array<const int16_t*, kWordLength + 1>& rows, int32_t query_length,
    int32_t threshold, int32_t s, QuorlWordHit* out) {
  const Lanes needed = Lanes{} + static_cast<int16_t>(threshold);
  // The last block may reach beyond the query. The stride has room for that and for the shift of
  // the rows, and the row of places holds kNoWord there, so nothing is found.
  for (int32_t q = 0; q < query_length; q += kBlock) {
    std::array<Lanes, kBlock / kLanes> is_hit;  // all bits of a lane
#pragma GCC unroll 4
    for (size_t part = 0; part < is_hit.size(); ++part) {
      Lanes sum = {};
#pragma GCC unroll 6
      for (const int16_t* row : rows) {
        Lanes scores;
        std::memcpy(&scores, row + q + part * kLanes, sizeof scores);
        sum += scores;
      }
      is_hit[part] = sum >= needed;
    }
    // Most of the work ends here when no word of the block is a hit: four numbers tell it for 64
    // words.
    const auto any = std::bit_cast<FourLanes>(is_hit[0] | is_hit[1] | is_hit[2] | is_hit[3]);
    if ((any[0] | any[1] | any[2] | any[3]) == 0) continue;
    const auto hits = std::bit_cast<std::array<uint64_t, kBlock / 4>>(is_hit);
    for (size_t i = 0; i < hits.size(); ++i) {
      for (uint64_t lanes = hits[i]; lanes != 0;) {
        // Each number holds four lanes of 16 bits. If the lowest set bit of number 5 is bit 32,
        // the lane is 2 and the query offset q + 4 * 5 + 2 = q + 22.
        const int32_t lane = std::countr_zero(lanes) / 16;
        *out++ = {q + static_cast<int32_t>(4 * i) + lane, s};
        lanes &= ~(uint64_t{0xFFFF} << 16 * lane);
      }
    }
  }
  return out;
}

#ifdef __x86_64__
// The body is the same, but inlined here it is compiled for AVX2, where a Lanes value fits into
// one register.
__attribute__((target("avx2"))) QuorlWordHit* find_avx2(
    const std::array<const int16_t*, kWordLength + 1>& rows, int32_t query_length,
    int32_t threshold, int32_t s, QuorlWordHit* out) {
  return find_in_rows(rows, query_length, threshold, s, out);
}
#endif

QuorlWordHit* find_hits(const std::array<const int16_t*, kWordLength + 1>& rows,
                        int32_t query_length, int32_t threshold, int32_t s, QuorlWordHit* out) {
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx2) {
    return find_avx2(rows, query_length, threshold, s, out);
  }
#endif
  return find_in_rows(rows, query_length, threshold, s, out);
}

// The first letter comes highest. This must agree with the numbers that visit_query_words() gives
// for kBits, since find() looks them up among the weak words.
uint32_t word_of(const uint8_t* letters) {
  uint32_t word = 0;
  for (int32_t i = 0; i < kWordLength; ++i) word = word << kBits | letters[i];
  return word;
}

}  // namespace

DirectWords::DirectWords(int32_t threshold, ScoreRows matrix, const QuorlSequenceBlk* query,
                         const QuorlSeqLoc* ranges)
    : threshold_(threshold),
      query_length_(query->length),
      stride_(query->length + kBlock + kWordLength),
      scores_((kLetters + 1) * stride_) {
  for (size_t letter = 0; letter < kLetters; ++letter) {
    int16_t* const scores = scores_.data() + letter * stride_;
    for (int32_t q = 0; q < query_length_; ++q) {
      // Without the lower bound, a very low matrix score could overflow the 16-bit sums.
      scores[q] = static_cast<int16_t>(std::max(matrix[query->sequence[q]][letter], kLowestScore));
    }
  }
  int16_t* const places = scores_.data() + kLetters * stride_;
  std::fill_n(places, stride_, static_cast<int16_t>(kNoWord));
  visit_query_words(kWordLength, kBits, kWordLength, query, ranges, [&](size_t word, int32_t q) {
    places[q] = 0;
    int32_t self_score = 0;
    for (int32_t i = q; i < q + kWordLength; ++i) self_score += row(query->sequence[i])[i];
    // Such a word would be missed by the scores even where the subject has it unchanged. The
    // others are left out, or an exact match would be reported twice.
    if (self_score < threshold) weak_words_.emplace_back(static_cast<uint32_t>(word), q);
  });
  std::sort(weak_words_.begin(), weak_words_.end());
}

// `out` needs room for query_length() hits, since a query offset is found by its score or as a
// weak word, but not both. The weak ones follow the others, so the offsets as a whole are not in
// order.
QuorlWordHit* DirectWords::find(const uint8_t* letters, int32_t subject_offset,
                                QuorlWordHit* out) const {
  std::array<const int16_t*, kWordLength + 1> rows = {row(kLetters)};
  // Shifted by i, column q holds the score of letter i against query position q + i.
  for (int32_t i = 0; i < kWordLength; ++i) rows[i + 1] = row(letters[i]) + i;
  out = find_hits(rows, query_length_, threshold_, subject_offset, out);
  if (weak_words_.empty()) return out;
  const uint32_t word = word_of(letters);
  // Offsets are not negative, so a pair with 0 comes before all entries of the same word.
  auto weak = std::lower_bound(weak_words_.begin(), weak_words_.end(), std::pair(word, 0));
  for (; weak != weak_words_.end() && weak->first == word; ++weak) {
    *out++ = {weak->second, subject_offset};
  }
  return out;
}

}  // namespace quorl
