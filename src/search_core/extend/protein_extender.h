// Ungapped extension of protein words under an X-drop rule.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "search_core/extend/diagonals.h"

namespace quorl {

// How a query position scores against a subject letter.
struct LetterScores {
  const int32_t* matrix;  // of SQuorlScoreMatrix, whose stride makes the product a shift
  const uint8_t* query;
  int32_t operator()(ptrdiff_t position, uint8_t letter) const {
    return matrix[query[position] * SQuorlScoreMatrix::kStride + letter];
  }
};
struct PositionScores {
  ScoreRows rows;
  int32_t operator()(ptrdiff_t position, uint8_t letter) const { return rows[position][letter]; }
};

struct Extension {
  QuorlUngappedHit hit;
  bool to_the_right;
  int32_t last_subject;  // where the extension to the right stopped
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

  // From the second of two words, whose first one ends at `first_end`. Only a left half that
  // reaches the first word is worth a right one.
  Extension two_hit(int32_t q, int32_t s, int32_t first_end, int32_t xdrop) const {
    ScoreSum sum(0), seed(0);
    for (int32_t i = 0; i < word_length; ++i) {
      sum.add(scores(q + i, subject[s + i]));
      seed.raise_to(sum);
    }
    q += seed.letters();
    s += seed.letters();
    const ScoreSum back = left(q, s, xdrop, 0);
    const int32_t length = back.letters();
    Extension result = {{q - length, s - length, length, back.score()}, false, s};
    if (length >= s - first_end) {
      const ScoreSum all = right(q, s, xdrop, back.score(), &result.last_subject);
      result.hit.length += all.letters();
      result.hit.score = all.score();
      result.to_the_right = true;
    }
    return result;
  }

  // From the best segment of one word.
  Extension one_hit(int32_t q, int32_t s, int32_t xdrop) const {
    const int32_t diagonal = s - q;
    int32_t sum = 0, best = 0;
    int32_t candidate = q, first = q, last = q + word_length;
    for (int32_t i = q; i < q + word_length; ++i) {
      sum += scores(i, subject[i + diagonal]);
      if (sum > best) {
        best = sum;
        first = candidate;
        last = i;
      } else if (sum <= 0) {
        sum = 0;
        candidate = i + 1;
      }
    }
    Extension result;
    const ScoreSum back = left(first, first + diagonal, xdrop, best);
    const ScoreSum all =
        right(last + 1, last + 1 + diagonal, xdrop, back.score(), &result.last_subject);
    const int32_t start = first - back.letters();
    result.hit = {start, start + diagonal, last + 1 + all.letters() - start, all.score()};
    result.to_the_right = true;
    return result;
  }
};

}  // namespace quorl
