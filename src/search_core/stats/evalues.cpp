/*
 * Converts between scores, e-values and probabilities, for single alignments and for chains. The
 * three chain functions lower the sum of normalised scores by the number of ways to choose the
 * members, get the chance of that sum from s_QuorlSumP and scale it to the search space.
 * s_QuorlSumP picks a closed form, a table or QuorlSumPCalc, depending on the count and the sum.
 * QuorlSumPCalc integrates twice: inner_integrand runs outer_integrand for each y, and both share
 * one SumIntegral.
 */
#include "search_core/stats/evalues.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "search_core/engine/numeric.h"
#include "search_core/stats/karlin.h"
#include "search_core/stats/score_table.h"

namespace quorl {
namespace {

constexpr double kSmallestEvalue = 1.0e-297;  // lower ones leave no room for the score's logarithm
constexpr double kInfiniteEvalue = std::numeric_limits<int32_t>::max();
constexpr double kInvalidEvalue = std::numeric_limits<int32_t>::min();
constexpr double kSumAccuracy = 0.002;

// The chance that 2, 3 or 4 normalised scores sum to -2r, -2r + 1/2, -2r + 1, ..., from the last
// value to the first.
constexpr double kSumOf2[] = {
    0.01669, 0.0249, 0.03683, 0.0539, 0.07794, 0.1111, 0.1559, 0.2146, 0.289,  0.3794,
    0.4836,  0.5965, 0.7092,  0.8114, 0.8931,  0.949,  0.9806, 0.9944, 0.9989,
};
constexpr double kSumOf3[] = {
    0.0001682, 0.0002542, 0.0003829, 0.0005745, 0.0008587, 0.001278, 0.001893, 0.002789, 0.004088,
    0.005958,  0.008627,  0.0124,    0.0177,    0.02505,   0.03514,  0.0488,   0.06704,  0.09103,
    0.122,     0.1612,    0.2097,    0.2682,    0.3368,    0.4145,   0.4994,   0.5881,   0.6765,
    0.7596,    0.8326,    0.8922,    0.9367,    0.9667,    0.9846,   0.9939,   0.998,
};
constexpr double kSumOf4[] = {
    2.658e-07, 4.064e-07, 6.203e-07, 9.45e-07,  1.437e-06, 2.181e-06, 3.302e-06, 4.99e-06,
    7.524e-06, 1.132e-05, 1.698e-05, 2.541e-05, 3.791e-05, 5.641e-05, 8.368e-05, 0.0001237,
    0.0001823, 0.0002677, 0.0003915, 0.0005704, 0.0008275, 0.001195,  0.001718,  0.002457,
    0.003494,  0.004942,  0.006948,  0.009702,  0.01346,   0.01853,   0.02532,   0.03431,
    0.04607,   0.06128,   0.08068,   0.1051,    0.1352,    0.1719,    0.2157,    0.2669,
    0.3254,    0.3906,    0.4612,    0.5355,    0.611,     0.6849,    0.7544,    0.8168,
    0.8699,    0.9127,    0.9451,    0.9679,    0.9827,    0.9915,    0.9963,
};

struct SumTable {
  const double* values;
  int last;
};
constexpr SumTable kSumTables[] = {
    {kSumOf2, std::size(kSumOf2) - 1},
    {kSumOf3, std::size(kSumOf3) - 1},
    {kSumOf4, std::size(kSumOf4) - 1},
};

// For more scores the chance is the integral over y from the sum upwards, and over x, of
// x^(r-2) exp(adj1 - y - exp(x - y/r)).
struct SumIntegral {
  int32_t count;
  double adj1;
  double adj2;  // adj1 - y
  double y_over_r;
};

double outer_integrand(double x, void* user) {
  const auto& args = *static_cast<const SumIntegral*>(user);
  const double m = std::exp(x - args.y_over_r);
  // exp(-m) would be 0 here in any case.
  if (std::isinf(m)) return 0;
  // With two scores the power of x is 1 everywhere. For more, the power is taken through the
  // logarithm, so x = 0 needs its own answer.
  const int32_t power = args.count - 2;
  if (power == 0) return std::exp(args.adj2 - m);
  return x == 0 ? 0 : std::exp(power * std::log(x) + args.adj2 - m);
}

double inner_integrand(double y, void* user) {
  auto* args = static_cast<SumIntegral*>(user);
  // These two values hold for one y while x runs, so they are set before the integration over x.
  // The record is changed by this, so each running integration needs its own.
  args->adj2 = args->adj1 - y;
  args->y_over_r = y / args->count;
  // Beyond y/r the integrand dies off very fast: 3 above it, the factor exp(-exp(3)) is about
  // 2e-9. For y <= 0 a limit of 3 lies at least as far out.
  const double limit = y > 0 ? args->y_over_r + 3 : 3;
  return QUORL_RombergIntegrate(outer_integrand, user, 0, limit, kSumAccuracy, 0, 1);
}

// The e-value of a chain whose score sum has been corrected for the choice of its members.
double chain_evalue(int32_t count, double corrected_sum, double pair, double search_space) {
  // An integral that does not converge must not make the chain look significant.
  const double p = std::min(s_QuorlSumP(count, corrected_sum), 1.0);
  // The e-value for one pair of sequences, scaled up to the search space: a chance of 0.01 gives
  // 0.01005, and 1.005 when the space is 100 times the pair.
  return QUORL_KarlinPtoE(p) * (search_space / pair);
}

double weighted_evalue(double evalue, double weight_divisor) {
  // Also keeps the division below from dividing by 0.
  if (weight_divisor == 0) return kInfiniteEvalue;
  return std::min(evalue / weight_divisor, kInfiniteEvalue);
}

}  // namespace

int32_t QuorlKarlinEtoS_simple(double evalue, const Quorl_KarlinBlk* block, double search_space) {
  if (block->Lambda < 0 || block->K < 0 || block->H < 0) return kScoreMin;
  evalue = std::max(evalue, kSmallestEvalue);
  const double expected = block->K * search_space;  // alignments of score 0
  const double ratio = expected / evalue;           // infinite for the largest spaces
  // The ratio can overflow although both parts are finite: 1e20 / 1e-297 is beyond the range of a
  // double. The difference of the logarithms gives the same value without the overflow.
  const double log_ratio =
      std::isinf(ratio) ? std::log(expected) - std::log(evalue) : std::log(ratio);
  // Rounded up so that the e-value stays at or below the one asked for. With Lambda 0.3, K 0.1, a
  // space of 1e6 and e-value 10, ln(1e4) / 0.3 is 30.7, so the score is 31, whose e-value is about
  // 9.1.
  const double score = std::ceil(log_ratio / block->Lambda);
  return static_cast<int32_t>(std::max<double>(score, kScoreMin));  // no search space: -infinity
}

double QUORL_KarlinStoE_simple(int32_t score, const Quorl_KarlinBlk* block, double search_space) {
  if (block->Lambda < 0 || block->K < 0 || block->H < 0) return -1;
  return search_space * std::exp(-block->Lambda * score + block->logK);
}

int16_t QUORL_Cutoffs(int32_t* score, double* evalue, const Quorl_KarlinBlk* block,
                      double search_space, bool apply_gap_decay, double gap_decay_rate) {
  if (block->Lambda == -1 || block->K == -1 || block->H == -1) return 1;
  const bool has_evalue = *evalue > 0;
  const bool decays = apply_gap_decay && gap_decay_rate > 0 && gap_decay_rate < 1;
  // With a decay rate of 0.5 the divisor is 0.5, so an e-value of 10 demands the score for 5. The
  // way back from score to e-value divides by it again.
  const double divisor = decays ? QUORL_GapDecayDivisor(gap_decay_rate, 1) : 1;
  // Without a given e-value this raises a score cutoff below 1 to 1, and the e-value is then
  // computed from it.
  int32_t demanded = 1;
  if (has_evalue) demanded = QuorlKarlinEtoS_simple(*evalue * divisor, block, search_space);
  if (demanded > *score) {
    *score = demanded;
    // The score now comes from the given e-value, which therefore stays as it is.
    if (has_evalue) return 0;
  }
  *evalue = QUORL_KarlinStoE_simple(*score, block, search_space) / divisor;
  return 0;
}

// A rate of 0.5 gives 0.5, 0.25, 0.125 for 1, 2 and 3 segments; over all lengths the weights sum
// to 1.
double QUORL_GapDecayDivisor(double decay_rate, unsigned segments) {
  return (1 - decay_rate) * QUORL_Powi(decay_rate, static_cast<int32_t>(segments) - 1);
}

// E = -ln(1 - p). Log1p keeps small chances, such as 1e-20, which 1 - p would round away. p = 1
// gives the largest e-value instead of infinity, and p outside 0 to 1 gives -2147483648.
double QUORL_KarlinPtoE(double p) {
  if (p < 0 || p > 1) return kInvalidEvalue;
  return p == 1 ? kInfiniteEvalue : -QUORL_Log1p(-p);
}

double QUORL_KarlinEtoP(double evalue) { return -QUORL_Expm1(-evalue); }

// The first member may lie anywhere in the pair, each further one at `starting_points` places on
// either sequence. For 2 members, lengths of 100 and 40 starting points, the sum falls by 9.21 +
// 7.38 + 0.69 = 17.28.
double QUORL_SmallGapSumE(int32_t starting_points, int32_t count, double score_sum,
                          int32_t query_length, int32_t subject_length, double search_space,
                          double weight_divisor) {
  if (count == 1) return weighted_evalue(search_space * std::exp(-score_sum), weight_divisor);
  // Multiplied as doubles, since two lengths of 100000 would already overflow 32 bits.
  const double pair = static_cast<double>(query_length) * subject_length;
  score_sum -= std::log(pair) + 2 * (count - 1) * std::log(static_cast<double>(starting_points));
  score_sum -= QUORL_LnFactorial(count);
  return weighted_evalue(chain_evalue(count, score_sum, pair, search_space), weight_divisor);
}

// Works like QUORL_SmallGapSumE, but with a separate window for each sequence; equal windows give
// the same result.
double QUORL_UnevenGapSumE(int32_t query_points, int32_t subject_points, int32_t count,
                           double score_sum, int32_t query_length, int32_t subject_length,
                           double search_space, double weight_divisor) {
  if (count == 1) return weighted_evalue(search_space * std::exp(-score_sum), weight_divisor);
  const double pair = static_cast<double>(query_length) * subject_length;
  score_sum -= (count - 1) * (std::log(static_cast<double>(query_points)) +
                              std::log(static_cast<double>(subject_points))) +
               std::log(pair);
  score_sum -= QUORL_LnFactorial(count);
  return weighted_evalue(chain_evalue(count, score_sum, pair, search_space), weight_divisor);
}

double QUORL_LargeGapSumE(int32_t count, double score_sum, int32_t query_length,
                          int32_t subject_length, double search_space, double weight_divisor) {
  if (count == 1) return weighted_evalue(search_space * std::exp(-score_sum), weight_divisor);
  const double pair = static_cast<double>(query_length) * subject_length;
  // Every member may lie anywhere, so ln(pair) counts once for each; ln(count!) is given back
  // because their order does not matter.
  score_sum -= count * std::log(pair) - QUORL_LnFactorial(count);
  return weighted_evalue(chain_evalue(count, score_sum, pair, search_space), weight_divisor);
}

double s_QuorlSumP(int32_t count, double score_sum) {
  if (count < 1) return 0;
  if (count == 1) return -QUORL_Expm1(-std::exp(-score_sum));
  if (count > 4) return QuorlSumPCalc(count, score_sum);
  const double r = count;
  // Far out in the tail the chance is close to s^(r-1) e^-s / (r! (r-1)!). For r = 2 this takes
  // over from a sum of 5, where the table ends.
  if (score_sum >= r * r + r - 1) {
    const double a = QUORL_LnGammaInt(count + 1);
    return r * std::exp((r - 1) * std::log(score_sum) - score_sum - 2 * a);
  }
  if (score_sum <= -2 * r) return 1;
  const SumTable& table = kSumTables[count - 2];
  // Turns the sum into a table position in steps of 1/2, counted from -2r, and interpolates. For r
  // = 2 and a sum of 0.25, t is 8.5 and j is 10, so the result lies midway between 0.3794 and
  // 0.4836, at 0.4315. The two tests above keep j - 1 and j inside the table.
  const double t = 2 * score_sum + 4 * r;
  const int i = static_cast<int>(t);
  const double f = t - i;
  const int j = table.last - i;
  return f * table.values[j - 1] + (1 - f) * table.values[j];
}

double QuorlSumPCalc(int32_t count, double sum) {
  if (count < 1) return 0;
  if (count == 1) return sum > 8 ? std::exp(-sum) : -QUORL_Expm1(-std::exp(-sum));
  // Below these sums the chance is 1 to within the accuracy.
  struct Limit {
    int32_t count;
    double factor;
  };
  // Only the first entry that covers the count is tried: for 5 scores, sums up to -11.5 give 1.
  // Counts above 100 match none and have the next test.
  for (const Limit& limit : {Limit{7, 2.3}, {14, 2.5}, {26, 3.0}, {50, 3.4}, {100, 4.0}}) {
    if (count > limit.count) continue;
    if (sum <= -limit.factor * count) return 1;
    break;
  }
  const double r = count;
  const double sigma = std::sqrt(r);
  if (count > 100 && sum <= -r * (r - 1) - 4 * sigma) return 1;
  const double mean = r * (1 - std::log(r)) - 0.5;
  if (sum <= mean - 4 * sigma) return 1;

  const bool above_mean = sum >= mean;
  // The upper end stands for infinity. For 9 scores sigma is 3 and the mean about -11.3, so a sum
  // of 10 is integrated up to 28.
  const double limit = (above_mean ? sum : mean) + 6 * sigma;
  SumIntegral args{
      count, (r - 2) * std::log(r) - QUORL_LnGammaInt(count - 1) - QUORL_LnGammaInt(count), 0, 0};
  double p;
  int32_t min_rounds = above_mean ? 1 : 2;
  // Below the mean the chance should be well above 0.4, so a smaller result means that the
  // integration stopped too early. It is repeated with a minimum of 3 and then 4 rounds. Sums from
  // the mean upwards get a single pass.
  do {
    p = QUORL_RombergIntegrate(inner_integrand, &args, sum, limit, kSumAccuracy, 0, min_rounds);
    if (std::isinf(p)) return p;
  } while (sum < mean && p < 0.4 && min_rounds++ < 4);
  return std::min(p, 1.0);
}

}  // namespace quorl
