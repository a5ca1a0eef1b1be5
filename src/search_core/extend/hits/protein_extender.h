// Ungapped extension of protein words under an X-drop rule.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "search_core/extend/hits/diagonals.h"

namespace quorl {

// The two engines go through the hits of a diagonal alike, but they differ in what a hit starts.
//
//                               kCore                           kOlder
// extension of a pair begins    behind the word's best prefix   at the word's best segment
// its left half must reach      the end of the first word       the last letter of the first word
// afterwards it counts as       closed, up to where the         free, but the next pair is dropped
// the diagonal                  extension stopped               if it lies in the HSP
enum class HitRules { kCore, kOlder };

// How a query position scores against a subject letter.
struct LetterScores {
  const int32_t* matrix;  // of SQuorlScoreMatrix, whose stride makes the product a shift
  const uint8_t* query;
  int32_t operator()(ptrdiff_t position, uint8_t letter) const {
    return matrix[query[position] * SQuorlScoreMatrix::kStride + letter];
  }
};
struct LongRowScores {
  ScoreRows rows;
  int32_t operator()(ptrdiff_t position, uint8_t letter) const { return rows[position][letter]; }
};

// The same with rows in half of their size, so that each lies on a cache line.
struct ShortRowScores {
  static constexpr int32_t kStride = 32;
  static constexpr int32_t kHighestByte = 18;
  static constexpr int32_t kMargin = 112;

  const int16_t* rows;
  // The same in bytes, or null; not when any is higher than kHighestByte. So many rows before and
  // behind them can be read, too. No letter has the last score of a row, which is the lowest.
  const int8_t* bytes = nullptr;

  int32_t operator()(ptrdiff_t position, uint8_t letter) const {
    return rows[position * kStride + letter];
  }
};

// Those of a profile database, which are larger.
struct ProfileRowScores {
  static constexpr int32_t kStride = 32;
  static constexpr int32_t kHighest = 10000;  // so that 16 bits hold a word's

  const int16_t* rows;  // as the bytes above: with a margin, and the lowest score at last
  int32_t highest;

  int32_t operator()(ptrdiff_t position, uint8_t letter) const {
    return rows[position * kStride + letter];
  }
};

struct Extension {
  QuorlUngappedHit hit;
  bool to_the_right;
  int32_t last_subject;  // where that stopped; with HitRules::kOlder the end of the hit
};

// A sum of scores and the letters that gave it in one number, so that the best sum is found without
// a branch, which would be a guess at every letter. The higher sum is the greater one, then that of
// fewer letters.
class ScoreSum {
 public:
  explicit ScoreSum(int32_t start) : value_(start * kPoint) {}

  void add(int32_t score) { value_ += score * kPoint - 1; }
  void raise_to(const ScoreSum& other) { value_ = std::max(value_, other.value_); }

  int32_t score() const { return static_cast<int32_t>((value_ + kPoint - 1) / kPoint); }
  int32_t letters() const { return static_cast<int32_t>(score() * kPoint - value_); }
  bool is_positive() const { return value_ > 0; }
  // How far the sum lies above a later one.
  bool is_above(const ScoreSum& later, int32_t score) const {
    return value_ - later.value_ >= score * kPoint;
  }

 private:
  static constexpr int64_t kPoint = int64_t{1} << 32;
  int64_t value_;
};

template <class Scores>
struct Extender {
  Scores scores;
  const uint8_t* subject;
  int32_t subject_length;
  int32_t query_length;
  int32_t word_length;

  // Backwards from the letters before q and s. Returns the best sum.
  ScoreSum left(ptrdiff_t q, ptrdiff_t s, int32_t xdrop, int32_t start) const {
    ScoreSum sum(start), best(start);
    const ptrdiff_t first = -std::min(q, s);
#pragma GCC unroll 2
    for (ptrdiff_t i = -1; i >= first; --i) {
      sum.add(scores(q + i, subject[s + i]));
      if (best.is_above(sum, xdrop)) break;
      best.raise_to(sum);
    }
    return best;
  }

  // `stop` becomes the subject letter where it stopped.
  ScoreSum right(ptrdiff_t q, ptrdiff_t s, int32_t xdrop, int32_t start, int32_t* stop) const {
    ScoreSum sum(start), best(start);
    const ptrdiff_t room = std::min(query_length - q, subject_length - s);
    ptrdiff_t i = 0;
    for (; i < room; ++i) {
      sum.add(scores(q + i, subject[s + i]));
      if (!sum.is_positive() || best.is_above(sum, xdrop)) break;
      best.raise_to(sum);
    }
    *stop = static_cast<int32_t>(s + i);
    return best;
  }

  // The letters of a word from which an extension goes left and right, and the score it begins
  // with.
  struct Seed {
    int32_t first, end;
    int32_t score;
  };

  // From the second of two words. Only a left half that reaches back to a certain letter is worth a
  // right one.
  template <HitRules kRules>
  Extension two_hit(int32_t q, int32_t s, int32_t must_reach, int32_t xdrop) const {
    if (kRules == HitRules::kOlder) {
      return extend<kRules>(q, s, best_segment_backwards(q, s), must_reach, xdrop);
    }
    ScoreSum sum(0), best(0);
    for (int32_t i = 0; i < word_length; ++i) {
      sum.add(scores(q + i, subject[s + i]));
      best.raise_to(sum);
    }
    return extend<kRules>(q, s, {best.letters(), best.letters(), 0}, must_reach, xdrop);
  }

  // From the best segment of one word.
  template <HitRules kRules>
  Extension one_hit(int32_t q, int32_t s, int32_t xdrop) const {
    const Seed seed =
        kRules == HitRules::kOlder ? best_segment_backwards(q, s) : best_segment(q, s);
    return extend<kRules>(q, s, seed, INT32_MAX, xdrop);
  }

  // The first and shortest of the best segments.
  Seed best_segment(int32_t q, int32_t s) const {
    Seed best = {0, word_length + 1, 0};
    int32_t sum = 0, first = 0;
    for (int32_t i = 0; i < word_length; ++i) {
      sum += scores(q + i, subject[s + i]);
      if (sum > best.score) {
        best = {first, i + 1, sum};
      } else if (sum <= 0) {
        sum = 0;
        first = i + 1;
      }
    }
    return best;
  }
  // The last and shortest of them.
  Seed best_segment_backwards(int32_t q, int32_t s) const {
    Seed best = {word_length, word_length, 0};
    int32_t sum = 0, end = word_length;
    for (int32_t i = word_length - 1; i >= 0; --i) {
      sum += scores(q + i, subject[s + i]);
      if (sum > best.score) {
        best = {i, end, sum};
      } else if (sum <= 0) {
        sum = 0;
        end = i;
      }
    }
    return best;
  }

 private:
  template <HitRules kRules>
  Extension extend(int32_t q, int32_t s, const Seed& seed, int32_t must_reach,
                   int32_t xdrop) const {
    const ScoreSum back = left(q + seed.first, s + seed.first, xdrop, seed.score);
    const int32_t start = seed.first - back.letters();
    Extension result = {{q + start, s + start, seed.end - start, back.score()}, false, s};
    if (s + start <= must_reach) {
      const ScoreSum all =
          right(q + seed.end, s + seed.end, xdrop, back.score(), &result.last_subject);
      result.hit.length += all.letters();
      result.hit.score = all.score();
      result.to_the_right = true;
      if (kRules == HitRules::kOlder) {
        result.last_subject = result.hit.subject_start + result.hit.length;
      }
    }
    return result;
  }
};

}  // namespace quorl
