/*
 * Chooses how a pair's score matrix is adjusted, and turns lambdas into p-values. The choice
 * follows the mode, and only the conditional mode looks at lengths and compositions. The p-value
 * of a lambda is read from a table that is filled once from a few known points, with straight
 * lines between its entries. A separate function merges two p-values into one. Apart from that
 * table nothing is kept between calls.
 */
#include "search_core/composition/adjust_rule.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

namespace quorl {
namespace {

// Whether two letters make up most of a sequence that is long enough to tell.
bool has_high_pair(int32_t length, const AminoAcidFrequencies& composition) {
  constexpr int32_t kShortSequence = 50;
  constexpr double kHighPairThreshold = 0.4;
  // A length of exactly 50 still counts as short.
  if (length <= kShortSequence) return false;
  double first = 0;
  double second = 0;
  for (double p : composition) {
    // A tie with the largest share goes to `second`: 0.25 and 0.25 give 0.5, which is above the
    // threshold.
    if (p > first) {
      second = first;
      first = p;
    } else if (p > second) {
      second = p;
    }
  }
  return first + second > kHighPairThreshold;
}

// Rescaling is enough for a long and a short sequence whose compositions are unusual in different
// ways.
QuorlCompo_AdjustRule s_TestToApplyREAdjustmentConditional(int32_t length1, int32_t length2,
                                                           const AminoAcidFrequencies& composition1,
                                                           const AminoAcidFrequencies& composition2,
                                                           const char* matrix_name) {
  constexpr double kQueryMatchDistance = 0.16;
  constexpr double kLengthRatio = 3;
  constexpr double kAngle = 70;
  constexpr double kPi = 3.1415926543;  // results have depended on these digits ever since
  const AminoAcidFrequencies& background = *Quorl_GetMatrixBackgroundFreq(matrix_name);
  // The three entropies serve as sides of a triangle, and the law of cosines gives the angle at
  // the background's corner, opposite d. Sides of 0.2, 0.2 and 0.25 give about 77 degrees, which
  // passes; three equal sides give 60, which does not.
  const double d1 = Quorl_GetRelativeEntropy(composition2, background);
  const double d2 = Quorl_GetRelativeEntropy(composition1, background);
  const double d = Quorl_GetRelativeEntropy(composition1, composition2);
  // Not a number when a composition is the standard one; every comparison with it fails.
  const double angle = std::acos((d1 * d1 + d2 * d2 - d * d) / 2 / d1 / d2) * 180 / kPi;
  // These are references to the two parameters; temporaries passed here would dangle.
  const auto [shorter, longer] = std::minmax(length1, length2);
  const bool rescale = !has_high_pair(length1, composition1) &&
                       !has_high_pair(length2, composition2) && d > kQueryMatchDistance &&
                       static_cast<double>(longer) / shorter > kLengthRatio && angle > kAngle;
  return rescale ? kRuleScaleOldMatrix : kRuleFixedEntropy;
}

constexpr int kFirstEntry = 35;
constexpr int kLastEntry = 564;
constexpr double kLowestLambda = 0.034;  // of entry 0
constexpr double kLambdaStep = 0.001;

// The share of unrelated pairs whose compositions give the BLOSUM62 scores at most that lambda.
struct Share {
  int entry;
  double p;
};
// Entries and shares must both rise, since the tangents divide by the slopes, and must run from
// kFirstEntry to kLastEntry, or the table keeps zeros that can be read.
constexpr Share kShares[] = {
    {35, 1.122974e-06}, {100, 5.140719e-05}, {200, 0.002626385},
    {250, 0.03023304},  {275, 0.2637095},    {300, 0.8642644},
    {400, 0.9995078},   {500, 0.9999907},    {564, 0.9999992},
};

// All entries: a monotone cubic through the known ones, on the scale of ln(p / (1 - p)).
std::array<double, kLastEntry + 1> make_lambda_table() {
  constexpr int kCount = std::size(kShares);
  double value[kCount], slope[kCount - 1], tangent[kCount];
  for (int k = 0; k < kCount; ++k) value[k] = std::log(kShares[k].p / (1 - kShares[k].p));
  auto width = [](int k) -> double { return kShares[k + 1].entry - kShares[k].entry; };
  for (int k = 0; k + 1 < kCount; ++k) slope[k] = (value[k + 1] - value[k]) / width(k);
  tangent[0] = slope[0];
  tangent[kCount - 1] = slope[kCount - 2];
  // A weighted harmonic mean of the neighbouring slopes stays below three times the smaller one,
  // which keeps the curve from overshooting.
  for (int k = 1; k + 1 < kCount; ++k) {
    const double before = width(k - 1) + 2 * width(k);
    const double after = 2 * width(k - 1) + width(k);
    tangent[k] = (before + after) / (before / slope[k - 1] + after / slope[k]);
  }

  std::array<double, kLastEntry + 1> table{};
  for (int k = 0; k + 1 < kCount; ++k) {
    const double h = width(k);
    // Inner known entries are written twice, with the same value.
    for (int entry = kShares[k].entry; entry <= kShares[k + 1].entry; ++entry) {
      const double t = (entry - kShares[k].entry) / h;
      const double u = 1 - t;
      const double y = u * u * ((1 + 2 * t) * value[k] + t * h * tangent[k]) +
                       t * t * ((1 + 2 * u) * value[k + 1] - u * h * tangent[k + 1]);
      table[entry] = 1 / (1 + std::exp(-y));
    }
  }
  return table;
}

}  // namespace

QuorlCompo_AdjustRule Quorl_ChooseMatrixAdjustRule(int32_t length1, int32_t length2,
                                                   const AminoAcidFrequencies& composition1,
                                                   const AminoAcidFrequencies& composition2,
                                                   const char* matrix_name, CompositionMode mode) {
  switch (mode) {
    case kCompoStats:
      return kRuleScaleOldMatrix;
    case kCompoMatrixConditional:
      return s_TestToApplyREAdjustmentConditional(length1, length2, composition1, composition2,
                                                  matrix_name);
    case kCompoMatrixUnconditional:
      return kRuleFixedEntropy;
    default:
      return kRuleNone;
  }
}

double Quorl_CompositionPvalue(double lambda) {
  static const std::array<double, kLastEntry + 1> P_lambda_table = make_lambda_table();
  // A lambda of 0.2845 lands at about 250.5, halfway between entries 250 and 251.
  const double place = (lambda - kLowestLambda) / kLambdaStep;
  // Entries below the first are zeros and must not be read.
  if (place < kFirstEntry) return P_lambda_table[kFirstEntry];
  if (place > kLastEntry) return 1;
  const int entry = static_cast<int>(place);
  // Interpolating here would read past the end of the table.
  if (entry == kLastEntry) return P_lambda_table[kLastEntry];
  const double fraction = place - entry;
  return (1 - fraction) * P_lambda_table[entry] + fraction * P_lambda_table[entry + 1];
}

double Quorl_Overall_P_Value(double p1, double p2) {
  // For independent, uniform p-values this is the chance of a product at most p: 0.1 and 0.1 give
  // 0.01 and then about 0.056. Zero is returned as it is, because its logarithm would make the
  // result NaN.
  const double p = p1 * p2;
  return p > 0 ? p * (1 - std::log(p)) : p;
}

}  // namespace quorl
