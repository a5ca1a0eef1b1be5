// Extends up to 32 word hits side by side. Searches that compare proteins take a third less time on
// processors without AVX-512, and others when many_hits_avx512.cpp declines.
#include <algorithm>
#include <array>
#include <cstring>
#include <limits>

#include "search_core/extend/hits/lane_extender.h"

namespace quorl {

// Takes the highest score before clamping, so that fits_ notices a matrix too large for bytes. A
// low score cut to -128 still ends an extension: the drop it causes saturates at 127, and xdrop is
// at most 100 here.
LaneScores<LetterScores>::LaneScores(const LetterScores& scores) : query_(scores.query) {
  int32_t highest = 0;
  for (size_t i = 0; i < std::size(scores_); ++i) {
    const int32_t score = scores.matrix[i];
    highest = std::max(highest, score);
    scores_[i] = static_cast<int8_t>(std::clamp<int32_t>(score, INT8_MIN, INT8_MAX));
  }
  fits_ = highest <= ShortRowScores::kHighestByte;
}

}  // namespace quorl

#ifdef __x86_64__
#include "search_core/engine/avx2.h"

namespace quorl {
namespace {

using Vector = __m256i;

// Lanes of one score each. No sum passes the highest or the lowest number.
template <class Score>
constexpr int32_t kLanes = sizeof(Vector) / sizeof(Score);

// Needs an address divisible by 32. The arrays are aligned so, and loops advance by kLanes scores,
// which fill 32 bytes in either size.
template <class Score>
QUORL_AVX2_INLINE Vector load(const Score* from) {
  return _mm256_load_si256(reinterpret_cast<const Vector*>(from));
}
template <class Score>
QUORL_AVX2_INLINE void store(Score* to, Vector v) {
  _mm256_store_si256(reinterpret_cast<Vector*>(to), v);
}
template <class Score>
QUORL_AVX2_INLINE Vector all(int32_t value) {
  return sizeof(Score) == 1 ? _mm256_set1_epi8(static_cast<int8_t>(value))
                            : _mm256_set1_epi16(static_cast<int16_t>(value));
}
template <class Score>
QUORL_AVX2_INLINE Vector add(Vector a, Vector b) {
  return sizeof(Score) == 1 ? _mm256_adds_epi8(a, b) : _mm256_adds_epi16(a, b);
}
template <class Score>
QUORL_AVX2_INLINE Vector subtract(Vector a, Vector b) {
  return sizeof(Score) == 1 ? _mm256_subs_epi8(a, b) : _mm256_subs_epi16(a, b);
}
template <class Score>
QUORL_AVX2_INLINE Vector higher(Vector a, Vector b) {
  return sizeof(Score) == 1 ? _mm256_max_epi8(a, b) : _mm256_max_epi16(a, b);
}
// Lanes where this holds become all one bits, which is -1 as a number; the counting in step relies
// on that.
template <class Score>
QUORL_AVX2_INLINE Vector is_above(Vector a, Vector b) {
  return sizeof(Score) == 1 ? _mm256_cmpgt_epi8(a, b) : _mm256_cmpgt_epi16(a, b);
}
QUORL_AVX2_INLINE Vector keep(Vector chosen, Vector v) { return _mm256_and_si256(chosen, v); }
// Takes b where chosen is set, and a elsewhere.
QUORL_AVX2_INLINE Vector choose(Vector a, Vector chosen, Vector b) {
  return _mm256_blendv_epi8(a, b, chosen);
}

constexpr int32_t kBlock = 16;
using Letters = uint8_t __attribute__((vector_size(kBlock)));
using Places = uint16_t __attribute__((vector_size(2 * kBlock)));

QUORL_AVX2_INLINE Places places_of(const uint8_t* letters) {
  Letters some;
  std::memcpy(&some, letters, sizeof some);
  return __builtin_convertvector(some, Places);
}
// In successive rows.
template <uint16_t kStride>
QUORL_AVX2_INLINE Places places_in_rows(const uint8_t* letters) {
  // Pair i is looked up in row i, so letter 5 in the fourth pair lies at 3 * kStride + 5.
  constexpr Places kRows = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  return places_of(letters) + kRows * kStride;
}
QUORL_AVX2_INLINE void store(uint16_t* to, Places places) {
  std::memcpy(to, &places, sizeof places);
}

}  // namespace

QUORL_AVX2_INLINE const int8_t* LaneScores<LetterScores>::find(ptrdiff_t q, const uint8_t* letters,
                                                               uint16_t* places) const {
  // Rows belong to query letters here, not to query positions, so the places count from the start
  // of the table whatever q is.
  store(places, places_of(query_ + q) * kStride + places_of(letters));
  return scores_;
}
QUORL_AVX2_INLINE const int8_t* LaneScores<ShortRowScores>::find(ptrdiff_t q,
                                                                 const uint8_t* letters,
                                                                 uint16_t* places) const {
  store(places, places_in_rows<ShortRowScores::kStride>(letters));
  return rows_ + q * ShortRowScores::kStride;
}
QUORL_AVX2_INLINE const int16_t* LaneScores<ProfileRowScores>::find(ptrdiff_t q,
                                                                    const uint8_t* letters,
                                                                    uint16_t* places) const {
  store(places, places_in_rows<ProfileRowScores::kStride>(letters));
  return scores_.rows + q * ProfileRowScores::kStride;
}

// Writes the scores of the next letters of some lanes into the columns.
template <class Scores>
template <bool kLeft>
QUORL_AVX2 void LaneExtender<Scores>::score_blocks(const Lanes& lanes,
                                                   std::span<const uint8_t> going, int32_t passed) {
  // First it is found out for all where they lie: a lookup that waits for that would hold up those
  // behind it.
  struct Block {
    const Score* scores;
    size_t lane;
    uint16_t places[kBlock];
  };
  std::array<Block, kMost> blocks;
  Block* end = blocks.data();
  for (const uint8_t lane : going) {
    // The lowest position of the block in both directions: to the left of a word that ends at 40,
    // the first block starts at 24 and the second at 8.
    const int32_t q = lanes.q[lane] + (kLeft ? -passed - kBlock : passed);
    const int32_t s = lanes.s[lane] + (kLeft ? -passed - kBlock : passed);
    const int32_t room = kLeft ? std::min(q, s) + kBlock
                               : std::min(extender_.query_length - q, extender_.subject_length - s);
    const uint8_t* const letters = extender_.subject + s;
    if (room >= kBlock) [[likely]] {
      end->scores = scores_.find(q, letters, end->places);
      end++->lane = lane;
      continue;
    }
    for (int32_t i = 0; i < kBlock; ++i) {
      const int32_t at = kLeft ? kBlock - 1 - i : i;
      // Pairs past an end get the lowest score, which ends the lane whatever its sum, so step
      // needs no check of bounds. To the left with q at -11 and a larger s, room is 5: i = 4 reads
      // query position 0, and i = 5 is already outside.
      columns_[i][lane] = i < room ? static_cast<Score>(scores_(q + at, letters[at]))
                                   : std::numeric_limits<Score>::min();
    }
  }
  for (const Block* block = blocks.data(); block != end; ++block) {
#pragma GCC unroll 16
    for (int32_t i = 0; i < kBlock; ++i) {
      // Column i holds the pair i steps away from the start, so a left block is written backwards.
      // Ended lanes keep old scores here, which step masks out.
      columns_[kLeft ? kBlock - 1 - i : i][block->lane] = block->scores[block->places[i]];
    }
  }
}

// As Extender::two_hit: the letters of the words where extensions begin, and the score.
template <class Scores>
template <HitRules kRules>
QUORL_AVX2 void LaneExtender<Scores>::find_seeds() {
  // Reads the first left block, where columns_[0] belongs to the word's last letter, so a word
  // must not be longer than a block.
  const int32_t word_length = extender_.word_length;
  const Vector word = all<Score>(word_length), nothing = _mm256_setzero_si256();
  for (int32_t lane = 0; lane < left_.count; lane += kLanes<Score>) {
    Vector left, right, sum = nothing, best = nothing;
    // Finds the best stretch inside the word, going left from its end and starting afresh whenever
    // the sum is not positive. Scores of -1, 4, 5 in that order give sums of 0, 4 and 9: left
    // becomes 3, end 1 and right 2, and the extension goes on from 9.
    if constexpr (kRules == HitRules::kOlder) {
      Vector skipped = nothing, end = nothing;
      left = word;
      for (int32_t i = 0; i < word_length; ++i) {
        const Vector letters = all<Score>(i + 1);
        sum = add<Score>(sum, load(columns_[i] + lane));
        const Vector is_best = is_above<Score>(sum, best);
        left = choose(left, is_best, letters);
        end = choose(end, is_best, skipped);
        best = higher<Score>(best, sum);
        const Vector goes_on = is_above<Score>(sum, nothing);
        sum = keep(goes_on, sum);
        skipped = choose(letters, goes_on, skipped);
      }
      right = subtract<Score>(word, end);
      sum = best;
    } else {
      // Goes from the word's first letter to where the sum is highest. Scores of 5, 4, -1 give 5,
      // 9, 8, so right is 2 and left is 1. The sum returns to 0 because the left extension scores
      // the seed's letters itself.
      right = nothing;
      for (int32_t i = 1; i <= word_length; ++i) {
        sum = add<Score>(sum, load(columns_[word_length - i] + lane));
        right = choose(right, is_above<Score>(sum, best), all<Score>(i));
        best = higher<Score>(best, sum);
      }
      left = subtract<Score>(word, right);
      sum = nothing;
    }
    store(left_.letters + lane, left);
    store(left_.sum + lane, sum);
    store(left_.best + lane, sum);
    store(right_begin_ + lane, right);
    // The letters before it count nothing.
    for (int32_t i = 0; i < word_length; ++i) {
      store(columns_[i] + lane,
            keep(is_above<Score>(all<Score>(i + 1), left), load(columns_[i] + lane)));
    }
  }
}

// The rules of Extender::left and Extender::right.
template <class Scores>
template <bool kLeft>
QUORL_AVX2 void LaneExtender<Scores>::step(Lanes* lanes, int32_t passed) {
  const Vector nothing = _mm256_setzero_si256(), one = all<Score>(1);
  for (int32_t lane = 0; lane < lanes->count; lane += kLanes<Score>) {
    const Vector xdrop = load(lanes->xdrop + lane);
    Vector sum = load(lanes->sum + lane), best = load(lanes->best + lane);
    Vector letters = load(lanes->letters + lane), going = load(lanes->going + lane);
    Vector stop = load(lanes->stop + lane), place = all<Score>(passed);
#pragma GCC unroll 16
    for (const auto& column : columns_) {
      place = add<Score>(place, one);
      sum = add<Score>(sum, load(column + lane));
      // A lane ends once its sum is xdrop or more below its best: with xdrop 16 and best 30, 15
      // goes on and 14 ends it. The mask can only lose lanes, so an ended one stays ended.
      going = keep(going, is_above<Score>(xdrop, subtract<Score>(best, sum)));
      if (!kLeft) {
        going = keep(going, is_above<Score>(sum, nothing));
        // Subtracting -1 counts the letter. The mask is updated first, so the letter that ended
        // the lane is left out.
        stop = subtract<Score>(stop, going);
      }
      // An ended lane gets a sum of 0, which cannot pass its best, so its results stay as they
      // are.
      sum = keep(going, sum);
      // Needs the old best, so it must come before the next line.
      letters = higher<Score>(letters, keep(is_above<Score>(sum, best), place));
      best = higher<Score>(best, sum);
    }
    store(lanes->sum + lane, sum);
    store(lanes->best + lane, best);
    store(lanes->letters + lane, letters);
    store(lanes->going + lane, going);
    if (!kLeft) store(lanes->stop + lane, stop);
  }
}

template <class Scores>
template <bool kLeft, HitRules kRules>
QUORL_AVX2 void LaneExtender<Scores>::extend(Lanes* lanes) {
  std::array<uint8_t, kMost> going;
  int32_t count = lanes->count;
  for (int32_t i = 0; i < count; ++i) going[i] = static_cast<uint8_t>(i);
  std::fill_n(lanes->going, count, Score{-1});
  // Steps work on whole vectors, so lanes past the count must start as ended.
  std::fill(lanes->going + count, std::end(lanes->going), Score{0});
  for (int32_t passed = 0; count > 0 && passed < kLongest; passed += kBlock) {
    score_blocks<kLeft>(*lanes, std::span(going).first(count), passed);
    // Must stand between scoring and the first step: it reads the word's scores and sets the sums
    // that step loads.
    if (kLeft && passed == 0) find_seeds<kRules>();
    step<kLeft>(lanes, passed);
    int32_t rest = 0;
    for (int32_t i = 0; i < count; ++i) {
      going[rest] = going[i];
      // Closes up the list without a branch, as the mask is -1 or 0: if lane 1 of 0, 1, 2 has
      // ended, 0, 2 remain.
      rest -= lanes->going[going[i]];
    }
    count = rest;
  }
}

// Extends all hits to the left, then packs those that deserve a right half into new lanes. Takes
// at most kMost hits and writes one result for each, in their order.
template <class Scores>
template <HitRules kRules>
QUORL_AVX2 void LaneExtender<Scores>::extend(std::span<const TwoWords> hits,
                                             ExtensionResult* results) {
  const int32_t word_length = extender_.word_length;
  left_.count = static_cast<int32_t>(hits.size());
  for (int32_t i = 0; i < left_.count; ++i) {
    left_.q[i] = hits[i].query_offset + word_length;
    left_.s[i] = hits[i].subject_offset + word_length;
    left_.xdrop[i] = static_cast<Score>(std::min(hits[i].xdrop, kHighestSum));
  }
  extend<true, kRules>(&left_);

  std::array<uint8_t, kMost> hit_of_lane;
  int32_t lanes = 0;
  for (int32_t i = 0; i < left_.count; ++i) {
    const Score best = left_.best[i];
    // Lanes still going have met the limit of 64 letters, and a best sum at the highest or above
    // may be saturated; neither score can be relied on.
    const bool is_known = !left_.going[i] && best < kHighestSum && hits[i].xdrop <= kHighestSum;
    results[i] = {is_known ? best : kUnknownScore, false, 0};
    // Only a left half that reaches the first word is worth a right one.
    hit_of_lane[lanes] = static_cast<uint8_t>(i);
    right_.q[lanes] = hits[i].query_offset + right_begin_[i];
    right_.s[lanes] = hits[i].subject_offset + right_begin_[i];
    right_.xdrop[lanes] = left_.xdrop[i];
    // The right half goes on from the left one's best, so that its own best is the score of both.
    right_.sum[lanes] = right_.best[lanes] = best;
    right_.letters[lanes] = right_.stop[lanes] = 0;
    // The lane filled above is kept only if this adds 1; otherwise the next hit overwrites it.
    // With the word's end at 53 and 20 letters to the left, the half begins at 33, which satisfies
    // a must_reach of 33 but not of 32.
    lanes += is_known && left_.s[i] - left_.letters[i] <= hits[i].must_reach;
  }
  right_.count = lanes;
  extend<false, kRules>(&right_);
  for (int32_t lane = 0; lane < lanes; ++lane) {
    const bool is_known = !right_.going[lane] && right_.best[lane] < kHighestSum;
    const int32_t letters = kRules == HitRules::kOlder ? right_.letters[lane] : right_.stop[lane];
    results[hit_of_lane[lane]] = {is_known ? right_.best[lane] : kUnknownScore, true,
                                  right_.s[lane] + letters};
  }
}

}  // namespace quorl

#else

namespace quorl {
// Lets the instantiations below compile on other processors; it writes no results.
template <class Scores>
template <HitRules kRules>
void LaneExtender<Scores>::extend(std::span<const TwoWords>, ExtensionResult*) {}
}  // namespace quorl

#endif

namespace quorl {
// The templates are defined in this source, so other sources can link only the combinations listed
// here.
template void LaneExtender<LetterScores>::extend<HitRules::kCore>(std::span<const TwoWords>,
                                                                  ExtensionResult*);
template void LaneExtender<LetterScores>::extend<HitRules::kOlder>(std::span<const TwoWords>,
                                                                   ExtensionResult*);
template void LaneExtender<ProfileRowScores>::extend<HitRules::kCore>(std::span<const TwoWords>,
                                                                      ExtensionResult*);
template void LaneExtender<ShortRowScores>::extend<HitRules::kOlder>(std::span<const TwoWords>,
                                                                     ExtensionResult*);
}  // namespace quorl
