/*
 * Extends many pairs of words at once, one in each lane, with the results that Extender would
 * give. All left halves run first; those that reach back far enough are packed into new lanes for
 * their right halves. Each round writes the scores of the next kBlock letters into columns, one
 * column for each letter, and then steps all lanes through them with vector arithmetic. An
 * extension that is too long or has too large an X-drop is reported as kUnknownScore. The columns
 * and both sets of lanes are members, so one object can't serve two calls at a time.
 */
#include "search_core/extend/hits/side_by_side.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace quorl {
namespace {

// Both types hold four numbers, so that a column's scores line up with the sums they are added to.
typedef int32_t Numbers __attribute__((vector_size(16)));
typedef int16_t SmallNumbers __attribute__((vector_size(8)));

constexpr int32_t kNumbers = sizeof(Numbers) / sizeof(int32_t);
constexpr int32_t kPoint = 256;               // more than the letters of an extension
constexpr int32_t kLargestDrop = -kScoreMin;  // what surely ends one

// A sum is the score times kPoint less one for each letter, as in ScoreSum. Scores 5 and 4 give 9
// * 256 - 2 = 2302; then score_of is 2557 / 256 = 9, and letters_of is 2304 - 2302 = 2. Among
// equal scores the one with fewer letters is greater.
int32_t score_of(int32_t sum) { return (sum + kPoint - 1) / kPoint; }
int32_t letters_of(int32_t sum) { return score_of(sum) * kPoint - sum; }

}  // namespace

DiagonalScores<LetterScores>::DiagonalScores(const Extender<LetterScores>& extender)
    : query_(extender.scores.query), subject_(extender.subject) {
  std::copy_n(extender.scores.matrix, std::size(scores_), scores_);
}

template <bool kToTheRight, class Set>
[[gnu::always_inline]] inline void DiagonalScores<LetterScores>::block(int32_t q, int32_t s,
                                                                       Set set) const {
  using Letters = uint8_t __attribute__((vector_size(kBlock)));
  using Pairs = uint16_t __attribute__((vector_size(2 * kBlock)));
  constexpr int32_t kPairsInWord = sizeof(uint64_t) / sizeof(uint16_t);
  using Words = std::array<uint64_t, kBlock / kPairsInWord>;

  Letters query_letters, subject_letters;
  // Always reads kBlock letters, from q on or those just before it, so the caller must have made
  // sure of that much room on both sequences.
  std::memcpy(&query_letters, query_ + q - (kToTheRight ? 0 : kBlock), kBlock);
  std::memcpy(&subject_letters, subject_ + s - (kToTheRight ? 0 : kBlock), kBlock);
  // Letters are widened first, because the product would not fit into a byte.
  const Pairs pairs = __builtin_convertvector(query_letters, Pairs) * kStride +
                      __builtin_convertvector(subject_letters, Pairs);
  const Words words = std::bit_cast<Words>(pairs);
#pragma GCC unroll 16
  for (int32_t i = 0; i < kBlock; ++i) {
    // To the left the nearest letter is the last one loaded, so i = 0 takes kBlock - 1. Four pairs
    // share a word: pair 6 is in words[1], 32 bits up, and the cast drops those above it.
    const int32_t at = kToTheRight ? i : kBlock - 1 - i;
    set(i, scores_[static_cast<uint16_t>(words[at / kPairsInWord] >> 16 * (at % kPairsInWord))]);
  }
}

template <class Scores>
inline void SideBySideExtender<Scores>::Lanes::set(int32_t lane, int32_t query_offset,
                                                   int32_t subject_offset, int32_t drop,
                                                   int32_t start) {
  q[lane] = query_offset;
  s[lane] = subject_offset;
  xdrop[lane] = drop;
  sum[lane] = best[lane] = start;
  // `going` is a mask, with all bits set while the lane runs and 0 once it has ended.
  going[lane] = -1;
  letters[lane] = 0;
}

// The rules of Extender::left and Extender::right.
template <class Scores>
template <bool kToTheRight>
[[gnu::always_inline]] inline void SideBySideExtender<Scores>::step(const Columns& scores,
                                                                    Lanes* lanes) {
  const auto load = [](const int32_t* from, Numbers* to) { std::memcpy(to, from, sizeof *to); };
  const auto store = [](const Numbers& from, int32_t* to) { std::memcpy(to, &from, sizeof from); };
  for (int32_t lane = 0; lane < lanes->count; lane += kNumbers) {
    Numbers sum, best, going, xdrop, letters;
    load(lanes->sum + lane, &sum);
    load(lanes->best + lane, &best);
    load(lanes->going + lane, &going);
    load(lanes->xdrop + lane, &xdrop);
    load(lanes->letters + lane, &letters);
#pragma GCC unroll 16
    for (const int16_t* column : scores) {
      SmallNumbers score;
      std::memcpy(&score, column + lane, sizeof score);
      sum += __builtin_convertvector(score, Numbers) * kPoint - 1;
      // A comparison gives -1 or 0, so a lane that has ended can't start again. A fall by the
      // whole X-drop ends it: with X-drop 7 the limit is 1792, and from a best of 1279 a score of
      // -7 leads to -514, which is 1793 below.
      going &= best - sum < xdrop;
      if (kToTheRight) {
        going &= sum > 0;
        // Subtracting -1 counts the letter. The one that ends the lane isn't counted, so this
        // becomes the distance to where it stopped.
        letters -= going;
      }
      // An ended lane's sum becomes 0, which can't raise `best`, as that is never negative. This
      // must come before the maximum, and it also makes old scores in the columns harmless.
      sum &= going;
      best = best > sum ? best : sum;
    }
    store(sum, lanes->sum + lane);
    store(best, lanes->best + lane);
    store(going, lanes->going + lane);
    store(letters, lanes->letters + lane);
  }
}

// Writes the scores of one lane's next letters into the columns.
template <class Scores>
template <bool kToTheRight>
[[gnu::always_inline]] inline void SideBySideExtender<Scores>::score_block(const Lanes& lanes,
                                                                           int32_t lane,
                                                                           int32_t letters_before) {
  const int32_t q = lanes.q[lane] + (kToTheRight ? letters_before : -letters_before);
  const int32_t s = lanes.s[lane] + (kToTheRight ? letters_before : -letters_before);
  const int32_t room = kToTheRight
                           ? std::min(extender_.query_length - q, extender_.subject_length - s)
                           : std::min(q, s);
  if (room >= kBlock) [[likely]] {
    scores_.template block<kToTheRight>(
        q, s, [&](int32_t i, int32_t score) { columns_[i][lane] = static_cast<int16_t>(score); });
    return;
  }
  // Past the end of either sequence the score is kScoreMin, which ends the lane because no drop is
  // above kLargestDrop. With room for 5 letters, 0 to 4 get real scores and the lane stops at 5 at
  // the latest.
  for (int32_t i = 0; i < kBlock; ++i) {
    const int32_t at = kToTheRight ? i : -1 - i;
    columns_[i][lane] = static_cast<int16_t>(i < room ? scores_(q + at, s + at) : kScoreMin);
  }
}

template <class Scores>
template <bool kToTheRight>
void SideBySideExtender<Scores>::extend(Lanes* lanes) {
  // The lanes that still run, packed at the front, so that only they get new scores. Lane numbers
  // are kept in bytes, which limits kMost to 256.
  std::array<uint8_t, kMost> going;
  int32_t count = lanes->count;
  for (int32_t i = 0; i < count; ++i) going[i] = static_cast<uint8_t>(i);
  // The last vector may have lanes to spare.
  for (int32_t lane = count; lane % kNumbers != 0; ++lane) {
    lanes->set(lane, 0, 0, 0, 0);
    lanes->going[lane] = 0;
    for (auto& column : columns_) column[lane] = 0;
  }
  // A lane that still runs after kLongest letters keeps its mask, by which the caller knows that
  // its score isn't final.
  for (int32_t letters = 0; count > 0 && letters < kLongest; letters += kBlock) {
    for (int32_t i = 0; i < count; ++i) score_block<kToTheRight>(*lanes, going[i], letters);
    step<kToTheRight>(columns_, lanes);
    int32_t rest = 0;
    for (int32_t i = 0; i < count; ++i) {
      // Written without a branch: the entry is always copied, but `rest` grows only if the lane
      // still runs. It never passes i, so nothing unread is lost.
      going[rest] = going[i];
      rest -= lanes->going[going[i]];
    }
    count = rest;
  }
}

template <class Scores>
template <HitRules kRules>
[[gnu::always_inline]] inline int32_t SideBySideExtender<Scores>::set_to_seed(int32_t lane,
                                                                              const TwoWords& hit) {
  const auto [q, s, must_reach, xdrop] = hit;
  const int32_t word_length = extender_.word_length;
  // The drop is capped so that kScoreMin is sure to end a lane. A hit whose own X-drop was larger
  // gets no score from here.
  const int32_t drop = std::min(xdrop, kLargestDrop) * kPoint;
  if constexpr (kRules == HitRules::kOlder) {
    const auto seed = extender_.best_segment_backwards(q, s);
    left_.set(lane, q + seed.first, s + seed.first, drop, seed.score * kPoint);
    return seed.end;
  }
  // Finds the shortest of the best prefixes. Scores 4, -2 and 5 give 1023, 510 and 1789; the
  // greatest means score 7 with 3 letters. If no prefix is positive, seed stays 0 and the
  // extension starts at the word's first letter. The left half reads the prefix again, so it
  // begins with score 0.
  int32_t sum = 0, seed = 0;
  for (int32_t k = 0; k < word_length; ++k) {
    sum += scores_(q + k, s + k) * kPoint - 1;
    seed = std::max(seed, sum);
  }
  const int32_t letters = letters_of(seed);
  left_.set(lane, q + letters, s + letters, drop, 0);
  return letters;
}

template <class Scores>
template <HitRules kRules>
void SideBySideExtender<Scores>::extend(std::span<const TwoWords> hits, ExtensionResult* results) {
  if (fits_lanes_) return lanes_.template extend<kRules>(hits, results);
  std::array<int32_t, kMost> seed_end;
  left_.count = static_cast<int32_t>(hits.size());
  for (int32_t i = 0; i < left_.count; ++i) seed_end[i] = set_to_seed<kRules>(i, hits[i]);
  extend<false>(&left_);

  std::array<uint8_t, kMost> hit_of_lane;
  int32_t lanes = 0;
  for (int32_t i = 0; i < left_.count; ++i) {
    const int32_t best = left_.best[i], score = score_of(best), s = left_.s[i];
    const bool is_known = !left_.going[i] && hits[i].xdrop <= kLargestDrop;
    results[i] = {is_known ? score : kUnknownScore, false, 0};
    // Only a left half that reaches the first word is worth a right one.
    hit_of_lane[lanes] = static_cast<uint8_t>(i);
    // The lane is filled in any case, but kept only if `lanes` goes up below; otherwise the next
    // hit overwrites it. It starts with the score alone, without the letters of the left half, so
    // that it counts its own.
    right_.set(lanes, hits[i].query_offset + seed_end[i], hits[i].subject_offset + seed_end[i],
               left_.xdrop[i], score * kPoint);
    // The same test as in Extender, turned round: from s = 50 with must_reach 42, the best left
    // half needs at least 8 letters.
    lanes += is_known && letters_of(best) >= s - hits[i].must_reach;
  }
  right_.count = lanes;
  extend<true>(&right_);
  for (int32_t lane = 0; lane < lanes; ++lane) {
    // With kOlder the subject position is the end of the best hit, with kCore the place where the
    // extension stopped.
    const int32_t letters =
        kRules == HitRules::kOlder ? letters_of(right_.best[lane]) : right_.letters[lane];
    results[hit_of_lane[lane]] = {right_.going[lane] ? kUnknownScore : score_of(right_.best[lane]),
                                  true, right_.s[lane] + letters};
  }
}

// The template's body is only in this file, so each pair of scores and rules that others call must
// be listed here.
template void SideBySideExtender<LetterScores>::extend<HitRules::kCore>(std::span<const TwoWords>,
                                                                        ExtensionResult*);
template void SideBySideExtender<LetterScores>::extend<HitRules::kOlder>(std::span<const TwoWords>,
                                                                         ExtensionResult*);
template void SideBySideExtender<ProfileRowScores>::extend<HitRules::kCore>(
    std::span<const TwoWords>, ExtensionResult*);
template void SideBySideExtender<ShortRowScores>::extend<HitRules::kOlder>(
    std::span<const TwoWords>, ExtensionResult*);

}  // namespace quorl
