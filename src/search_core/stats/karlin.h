// The extreme-value parameters lambda, K and H of a scoring system, on which every e-value rests,
// computed from the distribution of its scores (Karlin and Altschul 1990).
#pragma once

#include <cstdint>
#include <vector>

namespace quorl {

// All zero: not computed, as for a query context without statistics.
struct Quorl_KarlinBlk {
  double Lambda = 0;  // nats for each score unit
  double K = 0;       // constant of the search space
  double logK = 0;
  double H = 0;       // relative entropy, nats for each aligned pair
  double paramC = 0;  // of pattern searches only
};

// How likely each score of an aligned pair of letters is; a view on the owner's probabilities.
struct ScoreDistribution {
  const double* probabilities;  // of the scores lowest, lowest + 1, ... highest
  int32_t lowest;
  int32_t highest;
  double average;

  double operator[](int32_t score) const { return probabilities[score - lowest]; }
};

// A distribution with its storage.
struct Quorl_ScoreFreq {
  int32_t score_min = 0;  // the range that can be stored
  int32_t score_max = 0;
  int32_t observed_min = 0;  // the range with probabilities above 0; turned round for none
  int32_t observed_max = 0;
  double score_avg = 0;
  std::vector<double> prob_storage;  // of score_min ... score_max

  double& prob(int32_t score) { return prob_storage[score - score_min]; }
  ScoreDistribution observed() const {
    return {prob_storage.data() + (observed_min - score_min), observed_min, observed_max,
            score_avg};
  }
};

// Whether local alignments can be scored in this range: it has both signs and fits in 16 bits.
bool score_range_is_valid(int32_t lowest, int32_t highest);

// A record for that range, without storage when the range is not valid.
Quorl_ScoreFreq Quorl_ScoreFreqNew(int32_t lowest, int32_t highest);

// Seeks x = exp(-lambda * step) as the root in (0, 1) of the sum over all scores s of
// p(s) x^((highest - s) / step), less x^(highest / step), by Newton's method within a bracket.
class LambdaRoot {
 public:
  explicit LambdaRoot(double initial_lambda);

  double x() const { return x_; }
  // Takes the sum and its slope at x. False when x is good enough.
  bool improve(double value, double slope);
  double lambda(int32_t step) const;

 private:
  double x_;
  double low_ = 0, high_ = 1;
  double value_ = 4;  // larger than any other
  bool newton_ = false;
  int steps_ = 0;
};

// Whether the average score is negative and the range valid.
bool has_lambda(const ScoreDistribution& scores);

// Each gives -1 when the distribution has no such parameter: the average score is not negative, or
// the range is not valid.
double Quorl_KarlinLambdaNR(const ScoreDistribution& scores, double initial_lambda);
inline constexpr double kInitialLambda = 0.5;  // unless a better guess is at hand
// By this one the older engine fits profiles and matrices: it takes any range with a score above 0
// that occurs, and no account of a common divisor.
double profscanKarlinLambdaNR(const ScoreDistribution& scores, double initial_lambda);
double QuorlKarlinLtoH(const ScoreDistribution& scores, double lambda);
double QuorlKarlinLHtoK(const ScoreDistribution& scores, double lambda, double H);

// The same search for lambda without the checks, for callers that have limits of their own.
double QelKarlinLambdaNR(const ScoreDistribution& scores, int32_t step, double initial_lambda);
// The greatest common divisor of the scores that occur.
int32_t score_step(const ScoreDistribution& scores);

// All parameters of a distribution. On failure Lambda, K and H are -1 and logK is infinite.
int16_t Quorl_KarlinBlkUngappedCalc(Quorl_KarlinBlk* block, const ScoreDistribution& scores);

}  // namespace quorl
