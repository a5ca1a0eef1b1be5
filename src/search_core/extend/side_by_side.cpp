#include "search_core/extend/side_by_side.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "search_core/engine/instructions.h"

namespace quorl {
namespace {

typedef int32_t FourLanes __attribute__((vector_size(16)));
typedef int32_t EightLanes __attribute__((vector_size(32)));

constexpr int32_t kMostLanes = sizeof(EightLanes) / sizeof(int32_t);
constexpr int32_t kPoint = 1 << 16;
constexpr uint16_t kStride = SQuorlScoreMatrix::kStride;

// What sums can hold. A lower score than the lowest ends an extension as surely.
constexpr int32_t kHighestScore = 200;
constexpr int32_t kLowestScore = -4096;
constexpr int32_t kLargestDrop = -kLowestScore;

int32_t score_of(int32_t sum) { return (sum + kPoint - 1) / kPoint; }
int32_t letters_of(int32_t sum) { return score_of(sum) * kPoint - sum; }

}  // namespace

SideBySideExtender::SideBySideExtender(const Extender<LetterScores>& extender)
    : extender_(extender) {
  static_assert(2 * kLongest * kHighestScore < INT32_MAX / kPoint);
  int32_t highest = 0;
  for (int32_t pair = 0; pair < kNoPair; ++pair) {
    const int32_t score = extender.scores.matrix[pair];
    highest = std::max(highest, score);
    scores_[pair] = std::clamp(score, kLowestScore, kHighestScore) * kPoint - 1;
  }
  can_score_ = highest <= kHighestScore;
  scores_[kNoPair] = kLowestScore * kPoint;
}

inline void SideBySideExtender::Lanes::set(int32_t lane, int32_t query_offset,
                                           int32_t subject_offset, int32_t drop, int32_t start) {
  q[lane] = query_offset;
  s[lane] = subject_offset;
  xdrop[lane] = drop;
  sum[lane] = best[lane] = start;
  going[lane] = -1;
  letters[lane] = 0;
}

// The rules of Extender::left and Extender::right.
template <bool kToTheRight, class Vector>
[[gnu::always_inline]] inline void SideBySideExtender::step(const Columns& scores, Lanes* lanes) {
  constexpr int32_t kWidth = sizeof(Vector) / sizeof(int32_t);
  const auto load = [](const int32_t* from, Vector* to) { std::memcpy(to, from, sizeof *to); };
  const auto store = [](const Vector& from, int32_t* to) { std::memcpy(to, &from, sizeof from); };
  for (int32_t lane = 0; lane < lanes->count; lane += kWidth) {
    Vector sum, best, going, xdrop, letters, score;
    load(lanes->sum + lane, &sum);
    load(lanes->best + lane, &best);
    load(lanes->going + lane, &going);
    load(lanes->xdrop + lane, &xdrop);
    load(lanes->letters + lane, &letters);
#pragma GCC unroll 16
    for (const int32_t* column : scores) {
      load(column + lane, &score);
      sum += score;
      going &= best - sum < xdrop;
      if (kToTheRight) {
        going &= sum > 0;
        letters -= going;
      }
      sum &= going;
      best = best > sum ? best : sum;
    }
    store(sum, lanes->sum + lane);
    store(best, lanes->best + lane);
    store(going, lanes->going + lane);
    store(letters, lanes->letters + lane);
  }
}

#ifdef __x86_64__
template <bool kToTheRight>
__attribute__((target("avx2"))) void SideBySideExtender::step_avx2(const Columns& scores,
                                                                   Lanes* lanes) {
  step<kToTheRight, EightLanes>(scores, lanes);
}
#endif

// Writes the scores of one lane's next letters into the columns.
template <bool kToTheRight>
[[gnu::always_inline]] inline void SideBySideExtender::score_block(const Lanes& lanes, int32_t lane,
                                                                   int32_t letters_before) {
  using Letters = uint8_t __attribute__((vector_size(kBlock)));
  using Pairs = uint16_t __attribute__((vector_size(2 * kBlock)));
  constexpr int32_t kPairsInWord = sizeof(uint64_t) / sizeof(uint16_t);
  using Words = std::array<uint64_t, kBlock / kPairsInWord>;

  const int32_t q = lanes.q[lane] + (kToTheRight ? letters_before : -letters_before);
  const int32_t s = lanes.s[lane] + (kToTheRight ? letters_before : -letters_before);
  const int32_t room = kToTheRight
                           ? std::min(extender_.query_length - q, extender_.subject_length - s)
                           : std::min(q, s);
  const uint8_t* const query = extender_.scores.query + q - (kToTheRight ? 0 : kBlock);
  const uint8_t* const subject = extender_.subject + s - (kToTheRight ? 0 : kBlock);
  Pairs pairs;
  if (room >= kBlock) [[likely]] {
    Letters query_letters, subject_letters;
    std::memcpy(&query_letters, query, kBlock);
    std::memcpy(&subject_letters, subject, kBlock);
    pairs = __builtin_convertvector(query_letters, Pairs) * kStride +
            __builtin_convertvector(subject_letters, Pairs);
  } else {
    for (int32_t i = 0; i < kBlock; ++i) {
      const bool is_inside = kToTheRight ? i < room : kBlock - i <= room;
      pairs[i] = is_inside ? query[i] * kStride + subject[i] : kNoPair;
    }
  }
  const Words words = std::bit_cast<Words>(pairs);
#pragma GCC unroll 16
  for (int32_t i = 0; i < kBlock; ++i) {
    const int32_t at = kToTheRight ? i : kBlock - 1 - i;
    const auto pair = static_cast<uint16_t>(words[at / kPairsInWord] >> 16 * (at % kPairsInWord));
    columns_[i][lane] = scores_[pair];
  }
}

template <bool kToTheRight>
void SideBySideExtender::extend(Lanes* lanes) {
  std::array<uint8_t, kMost> going;
  int32_t count = lanes->count;
  for (int32_t i = 0; i < count; ++i) going[i] = static_cast<uint8_t>(i);
  // The last vector may have lanes to spare.
  for (int32_t lane = count; lane % kMostLanes != 0; ++lane) {
    lanes->set(lane, 0, 0, 0, 0);
    lanes->going[lane] = 0;
    for (auto& column : columns_) column[lane] = 0;
  }
  for (int32_t letters = 0; count > 0 && letters < kLongest; letters += kBlock) {
    for (int32_t i = 0; i < count; ++i) score_block<kToTheRight>(*lanes, going[i], letters);
#ifdef __x86_64__
    if (usable_instructions >= Instructions::kAvx2) {
      step_avx2<kToTheRight>(columns_, lanes);
    } else
#endif
    {
      step<kToTheRight, FourLanes>(columns_, lanes);
    }
    int32_t rest = 0;
    for (int32_t i = 0; i < count; ++i) {
      going[rest] = going[i];
      rest -= lanes->going[going[i]];
    }
    count = rest;
  }
}

template <HitRules kRules>
[[gnu::always_inline]] inline int32_t SideBySideExtender::set_to_seed(int32_t lane,
                                                                      const TwoWords& hit) {
  const auto [q, s, must_reach, xdrop] = hit;
  const int32_t word_length = extender_.word_length;
  const int32_t drop = std::min(xdrop, kLargestDrop) * kPoint;
  if constexpr (kRules == HitRules::kOlder) {
    const auto seed = extender_.best_segment_backwards(q, s);
    left_.set(lane, q + seed.first, s + seed.first, drop, seed.score * kPoint);
    return seed.end;
  }
  const uint8_t* const query = extender_.scores.query + q;
  const uint8_t* const subject = extender_.subject + s;
  int32_t sum = 0, seed = 0;
  for (int32_t k = 0; k < word_length; ++k) {
    sum += scores_[query[k] * kStride + subject[k]];
    seed = std::max(seed, sum);
  }
  const int32_t letters = letters_of(seed);
  left_.set(lane, q + letters, s + letters, drop, 0);
  return letters;
}

template <HitRules kRules>
void SideBySideExtender::extend(std::span<const TwoWords> hits, Result* results) {
  std::array<int32_t, kMost> seed_end;
  left_.count = static_cast<int32_t>(hits.size());
  for (int32_t i = 0; i < left_.count; ++i) seed_end[i] = set_to_seed<kRules>(i, hits[i]);
  extend<false>(&left_);

  std::array<uint8_t, kMost> hit_of_lane;
  int32_t lanes = 0;
  for (int32_t i = 0; i < left_.count; ++i) {
    const int32_t best = left_.best[i], score = score_of(best), s = left_.s[i];
    const bool is_known = !left_.going[i] && hits[i].xdrop <= kLargestDrop;
    results[i] = {is_known ? score : kUnknown, false, 0};
    // Only a left half that reaches the first word is worth a right one.
    hit_of_lane[lanes] = static_cast<uint8_t>(i);
    right_.set(lanes, hits[i].query_offset + seed_end[i], hits[i].subject_offset + seed_end[i],
               left_.xdrop[i], score * kPoint);
    lanes += is_known && letters_of(best) >= s - hits[i].must_reach;
  }
  right_.count = lanes;
  extend<true>(&right_);
  for (int32_t lane = 0; lane < lanes; ++lane) {
    const int32_t letters =
        kRules == HitRules::kOlder ? letters_of(right_.best[lane]) : right_.letters[lane];
    results[hit_of_lane[lane]] = {right_.going[lane] ? kUnknown : score_of(right_.best[lane]), true,
                                  right_.s[lane] + letters};
  }
}
template void SideBySideExtender::extend<HitRules::kCore>(std::span<const TwoWords>, Result*);
template void SideBySideExtender::extend<HitRules::kOlder>(std::span<const TwoWords>, Result*);

}  // namespace quorl
