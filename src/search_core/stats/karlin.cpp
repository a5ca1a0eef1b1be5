/*
 * Computes lambda, H and K of a score distribution, in that order, since each needs the ones
 * before. Lambda comes from the root of a polynomial, found by Newton steps inside a shrinking
 * bracket, and H from a weighted mean score at that lambda. K has a closed form for narrow ranges;
 * otherwise it is summed from the distributions of the total score of 1, 2, 3 and more pairs. A
 * result of -1 marks a parameter that does not exist.
 */
#include "search_core/stats/karlin.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <span>

#include "search_core/engine/instructions.h"
#include "search_core/engine/numeric.h"
#include "search_core/stats/score_table.h"

namespace quorl {
namespace {

// These limits are part of the results: lambda is only as exact as they leave it, and printed
// e-values show it.
constexpr double kLambdaTolerance = 1.0e-5;
constexpr int kMaxLambdaIterations = 20;
constexpr int kMaxSumTerms = 100;
constexpr double kSmallestSumTerm = 0.0001;

// Gives the distribution of the scores of one more pair. `old` has zeros on both sides. Many
// independent sums at once keep the processor busy; each keeps its order of terms.
constexpr int32_t kMostAtOnce = 32;  // so many `sums` may be written beyond `count`
// Result k is the sum over j of single[j] * old[k - j], which is why `from` moves back by one for
// each probability. From old {1} and single {0.75, 0, 0.25} come 0.75, 0 and 0.25. Inlined so that
// it is compiled with the instructions its caller may use.
template <class Vector>
[[gnu::always_inline]] inline void add_one_pair(const double* old, std::span<const double> single,
                                                int32_t count, double* sums) {
  constexpr int32_t kLanes = sizeof(Vector) / sizeof(double);
  for (int32_t k = 0; k < count; k += 4 * kLanes) {
    Vector block[4] = {};
    const double* from = old + k;
    for (const double probability : single) {
      for (int32_t i = 0; i < 4; ++i) {
        Vector some;
        std::memcpy(&some, from + i * kLanes, sizeof some);
        block[i] += some * probability;
      }
      --from;
    }
    std::memcpy(sums + k, block, sizeof block);
  }
}

// Wider registers save searches with thousands of reads (quorln) 8 % of their time.
using TwoNumbers = double __attribute__((vector_size(16)));
using FourNumbers = double __attribute__((vector_size(32)));
using EightNumbers = double __attribute__((vector_size(64)));
#ifdef __x86_64__
__attribute__((target("avx2"))) void add_pair_avx2(const double* old,
                                                   std::span<const double> single, int32_t count,
                                                   double* sums) {
  add_one_pair<FourNumbers>(old, single, count, sums);
}
__attribute__((target("avx512f"))) void add_pair_avx512(const double* old,
                                                        std::span<const double> single,
                                                        int32_t count, double* sums) {
  add_one_pair<EightNumbers>(old, single, count, sums);
}
#endif
void add_pair(const double* old, std::span<const double> single, int32_t count, double* sums) {
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) {
    return add_pair_avx512(old, single, count, sums);
  }
  if (usable_instructions >= Instructions::kAvx2) return add_pair_avx2(old, single, count, sums);
#endif
  add_one_pair<TwoNumbers>(old, single, count, sums);
}

// The distribution of the summed score of 1, 2, 3, ... aligned pairs, in steps of the scores'
// common divisor.
class ScoreSums {
 public:
  // Starts with no pairs: the sum is 0 with probability 1. The margin covers the `range_` places
  // read before a block and those a block reaches past the end. Scores -4 to 2 in steps of 2
  // become -2 to 1, a range of 3 with four probabilities.
  ScoreSums(const ScoreDistribution& scores, int32_t step)
      : low_(scores.lowest / step),
        range_((scores.highest - scores.lowest) / step),
        margin_(range_ + kMostAtOnce),
        single_(range_ + 1),
        first_(margin_),
        sums_(2 * margin_ + 1) {
    for (int32_t j = 0; j <= range_; ++j) single_[j] = scores[scores.lowest + j * step];
    sums_[first_] = 1;
  }

  int32_t lowest() const { return lowest_; }
  int32_t highest() const { return lowest_ + count_ - 1; }
  const double* probabilities() const { return sums_.data() + first_; }  // of the lowest and on

  void add_pair() {
    lowest_ += low_;
    count_ += range_;
    const size_t size = count_ + 2 * margin_;
    if (next_.size() < size) next_.resize(2 * size);
    quorl::add_pair(probabilities(), single_, count_, next_.data() + margin_);
    // Clears what the last block wrote past the end and what an earlier round left there, since
    // the next round reads it as zeros.
    std::fill_n(next_.begin() + margin_ + count_, margin_, 0.0);
    sums_.swap(next_);
    first_ = margin_;
    drop_tails();
  }

 private:
  // Sums this unlikely are lost in the rounding of the others, and most of the range is made of
  // them.
  void drop_tails() {
    constexpr double kNegligible = 1e-22;
    // Each dropped place is set to zero because it becomes margin for the next pair. The range
    // keeps -1 and 0, around which the sums for K are split.
    for (; lowest_ < -1 && sums_[first_] < kNegligible; ++lowest_, --count_) sums_[first_++] = 0;
    for (; highest() > 0 && sums_[first_ + count_ - 1] < kNegligible; --count_) {
      sums_[first_ + count_ - 1] = 0;
    }
  }

  int32_t low_;
  int32_t range_;
  int32_t margin_;  // zeros on both sides, in place of tests for the ends
  std::vector<double> single_;
  int32_t lowest_ = 0;
  int32_t count_ = 1;
  int32_t first_;
  std::vector<double> sums_, next_;
};

}  // namespace

bool score_range_is_valid(int32_t lowest, int32_t highest) {
  return lowest < 0 && highest > 0 && lowest >= kScoreMin && highest <= kScoreMax;
}

Quorl_ScoreFreq Quorl_ScoreFreqNew(int32_t lowest, int32_t highest) {
  Quorl_ScoreFreq scores;
  if (!score_range_is_valid(lowest, highest)) return scores;
  scores.score_min = lowest;
  scores.score_max = highest;
  scores.prob_storage.resize(highest - lowest + 1);
  return scores;
}

int32_t score_step(const ScoreDistribution& scores) {
  int32_t step = -scores.lowest;
  // The common divisor of the lowest score and the distances from it is that of the scores
  // themselves. For scores -4 and 2 it starts at 4, meets distance 6 and gives 2.
  for (int32_t i = 1; i <= scores.highest - scores.lowest && step > 1; ++i) {
    if (scores.probabilities[i] != 0) step = QUORL_Gcd(step, i);
  }
  return step;
}

LambdaRoot::LambdaRoot(double initial_lambda) : x_(std::exp(-initial_lambda)) {
  if (!(x_ > 0 && x_ < 1)) x_ = 0.5;
}

// The sum is positive below the root and negative between it and 1, so its sign tells which end of
// the bracket moves to x. Then x takes a Newton step, or the middle of the bracket if that step
// would leave it or the last one cut the value by less than a tenth.
bool LambdaRoot::improve(double value, double slope) {
  const double previous = value_;
  value_ = value;
  if (value > 0) {
    low_ = x_;
  } else if (value < 0) {
    high_ = x_;
  } else {
    return false;
  }
  // The limit shrinks with the distance to 0 and to 1, so that lambda stays exact near both ends.
  if (high_ - low_ < 2 * low_ * (1 - high_) * kLambdaTolerance) {
    x_ = (low_ + high_) / 2;
    return false;
  }
  const bool too_slow = newton_ && std::fabs(value) > 0.9 * std::fabs(previous);
  const double change = -value / slope;
  newton_ = !too_slow && slope < 0 && x_ + change > low_ && x_ + change < high_;
  const bool is_last = ++steps_ == kMaxLambdaIterations;
  if (!newton_) {
    x_ = (low_ + high_) / 2;
    return !is_last;
  }
  x_ += change;
  return !is_last && !(std::fabs(change) < kLambdaTolerance * x_ * (1 - x_));
}

double LambdaRoot::lambda(int32_t step) const { return -std::log(x_) / step; }

// Horner's rule from the lowest score up; the slope is updated first because it needs the value
// from before. Probabilities 0.75 at -1 and 0.25 at 1 give 0.75 x^2 - x + 0.25, with roots 1 and
// 1/3, so lambda is ln 3, about 1.099. `step` must divide the lowest score, or the first loop
// would miss 0.
double QelKarlinLambdaNR(const ScoreDistribution& scores, int32_t step, double initial_lambda) {
  LambdaRoot root(initial_lambda);
  double value, slope;
  do {
    const double x = root.x();
    slope = 0;
    value = scores[scores.lowest];
    for (int32_t s = scores.lowest + step; s < 0; s += step) {
      slope = x * slope + value;
      value = value * x + scores[s];
    }
    slope = x * slope + value;
    // The 1 taken off here is multiplied by x once for each later step and ends as x^(highest /
    // step).
    value = value * x + scores[0] - 1;
    for (int32_t s = step; s <= scores.highest; s += step) {
      slope = x * slope + value;
      value = value * x + scores[s];
    }
  } while (root.improve(value, slope));
  return root.lambda(step);
}

bool has_lambda(const ScoreDistribution& scores) {
  return scores.average < 0 && score_range_is_valid(scores.lowest, scores.highest);
}

double Quorl_KarlinLambdaNR(const ScoreDistribution& scores, double initial_lambda) {
  if (!has_lambda(scores)) return -1;
  return QelKarlinLambdaNR(scores, score_step(scores), initial_lambda);
}

double profscanKarlinLambdaNR(const ScoreDistribution& scores, double initial_lambda) {
  if (scores.average >= 0) return -1;
  int32_t positive = 1;
  while (positive <= scores.highest && scores[positive] <= 0) ++positive;
  // Without a positive score that occurs there is no root below 1.
  if (positive > scores.highest) return -1;
  return QelKarlinLambdaNR(scores, 1, initial_lambda);
}

// The loop yields the sum of s * p(s) * e^(highest - s); dividing by e^highest turns the weights
// into exp(lambda * s). With 0.75 at -1, 0.25 at 1 and lambda ln 3, H is ln 3 * (0.75 - 0.25),
// about 0.549.
double QuorlKarlinLtoH(const ScoreDistribution& scores, double lambda) {
  if (lambda < 0 || !score_range_is_valid(scores.lowest, scores.highest)) return -1;
  const double e = std::exp(-lambda);
  double sum = scores.lowest * scores[scores.lowest];
  for (int32_t s = scores.lowest + 1; s <= scores.highest; ++s) sum = s * scores[s] + e * sum;
  const double scale = QUORL_Powi(e, scores.highest);
  // e^highest can underflow to 0 for a large lambda or score; the same product is then formed
  // through logarithms.
  if (scale > 0) return lambda * sum / scale;
  return lambda * std::exp(lambda * scores.highest + std::log(sum));
}

double QuorlKarlinLHtoK(const ScoreDistribution& scores, double lambda, double H) {
  if (lambda <= 0 || H <= 0 || scores.average >= 0) return -1;
  const int32_t step = score_step(scores);
  const int32_t low = scores.lowest / step;
  const int32_t high = scores.highest / step;
  // From here on lambda is counted in steps: 0.3 for each score unit is 0.6 for each step of 2.
  lambda *= step;
  double first_term = H / lambda;
  const double e = std::exp(-lambda);

  if (low == -1 && high == 1) {
    const double difference = scores[-step] - scores[step];
    return difference * difference / scores[-step];
  }
  // If one side reaches only a single step, a closed form replaces the sums over many pairs.
  if (low == -1 || high == 1) {
    if (high != 1) {
      const double average = scores.average / step;
      first_term = average * average / first_term;
    }
    return first_term * (1 - e);
  }

  ScoreSums sums(scores, step);
  double outer = 0;
  // Term n is the chance that n pairs sum to 0 or more, plus the chances of negative sums s
  // weighted by exp(lambda * s), all divided by n. The first term of at most 0.0001 is still added
  // and ends the loop.
  for (int n = 1; n <= kMaxSumTerms; ++n) {
    sums.add_pair();
    const double* p = sums.probabilities();
    double inner = 0;
    for (int32_t s = sums.lowest(); s < 0; ++s) inner = *p++ + inner * e;
    inner *= e;
    for (int32_t s = 0; s <= sums.highest(); ++s) inner += *p++;
    inner /= n;
    outer += inner;
    if (!(inner > kSmallestSumTerm)) break;
  }
  // The two minus signs cancel, and expm1 keeps the digits of 1 - e^-lambda that a small lambda
  // would lose.
  return -std::exp(-2 * outer) / (first_term * QUORL_Expm1(-lambda));
}

int16_t Quorl_KarlinBlkUngappedCalc(Quorl_KarlinBlk* block, const ScoreDistribution& scores) {
  block->Lambda = Quorl_KarlinLambdaNR(scores, kInitialLambda);
  if (block->Lambda >= 0) block->H = QuorlKarlinLtoH(scores, block->Lambda);
  if (block->Lambda >= 0 && block->H >= 0) {
    block->K = QuorlKarlinLHtoK(scores, block->Lambda, block->H);
    if (block->K >= 0) {
      block->logK = std::log(block->K);
      return 0;
    }
  }
  // Overwrites the parts that did succeed, so that a failed block is not taken for a usable one;
  // paramC is left alone.
  block->Lambda = block->K = block->H = -1;
  block->logK = std::numeric_limits<double>::infinity();
  return 1;
}

}  // namespace quorl
