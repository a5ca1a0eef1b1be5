/*
 * Turns score distributions into Karlin parameters and converts between scores, e-values, p-values
 * and pseudo-scores. A context's parameters come from its letter composition and the block's
 * lowest and highest score, which must be set beforehand. Score ranges are checked before the core
 * engine sees them, and a negative Lambda marks parameters that could not be found. The functions
 * for chains of alignments only work out the search space and pass it on.
 */
#include "legacy_engine/stats/parameters.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "search_core/engine/numeric.h"
#include "search_core/stats/residue_freqs.h"

namespace quorl {
namespace {

constexpr int32_t kLowestScore = -10000;
constexpr int32_t kHighestScore = 1000;

constexpr double kLeastSignificance = 1e-300;
constexpr double kPseudoScoreScale = 20;

// The given composition is paired with the standard one for the other sequence. The status is
// dropped, so callers look at Lambda.
Quorl_KarlinBlk parameters_of(const QUORL_ScoreBlk& block, const Quorl_ResFreq& composition) {
  Quorl_KarlinBlk parameters;
  Quorl_ScoreFreq scores = Quorl_ScoreFreqNew(block.min_score, block.max_score);
  QuorlScoreFreqCalc(block, &scores, composition, Quorl_ResFreqStdComp(block.alphabet_code));
  QuorlKarlinBlkCalc(&parameters, scores.observed());
  return parameters;
}

// The lengths become doubles before they are multiplied: 2,000,000,000 times 5,000,000,000 is
// 1e19, more than a 64-bit integer holds.
double search_space(int32_t query_length, int64_t db_length) {
  return static_cast<double>(query_length) * static_cast<double>(db_length);
}

}  // namespace

// True means refused. A range needs a negative and a positive score, so 0 to 5 is out; -10000 to
// 1000 just passes, and one step beyond either end does not.
bool QuorlScoreChk(int32_t lowest, int32_t highest) {
  return lowest >= 0 || highest <= 0 || lowest < kLowestScore || highest > kHighestScore;
}

double QuorlKarlinLambdaNR(const ScoreDistribution& scores) {
  if (QuorlScoreChk(scores.lowest, scores.highest)) return -1;
  return Quorl_KarlinLambdaNR(scores, kInitialLambda);
}

// An accepted range can still fail in the core engine, whose status is then returned. For a
// refused one the logarithm of K is set to infinity.
int16_t QuorlKarlinBlkCalc(Quorl_KarlinBlk* block, const ScoreDistribution& scores) {
  if (!QuorlScoreChk(scores.lowest, scores.highest)) {
    return Quorl_KarlinBlkUngappedCalc(block, scores);
  }
  *block = {-1, -1, std::numeric_limits<double>::infinity(), -1, 0};
  return 1;
}

int16_t QuorlScoreBlkFill(QUORL_ScoreBlk* block, const uint8_t* letters, int32_t length,
                          int32_t context) {
  const Quorl_KarlinBlk parameters =
      parameters_of(*block, Quorl_ResFreqString(*block, letters, length));
  // The standard parameters are stored even when they have failed, while the position-specific
  // ones keep their former value then.
  block->kbp_std[context] = parameters;
  if (parameters.Lambda < 0) return 1;
  block->kbp_psi[context] = parameters;
  return 0;
}

// They don't depend on the query, and to find them takes most of its set-up. So those of the last
// distribution of scores are kept.
Quorl_KarlinBlk QuorlKarlinBlkStandardCalcEx(const QUORL_ScoreBlk& block) {
  // Each thread has its own copy, so no lock is needed.
  thread_local std::optional<Quorl_ScoreFreq> last;
  thread_local Quorl_KarlinBlk parameters;
  const Quorl_ResFreq standard = Quorl_ResFreqStdComp(block.alphabet_code);
  Quorl_ScoreFreq scores = Quorl_ScoreFreqNew(block.min_score, block.max_score);
  QuorlScoreFreqCalc(block, &scores, standard, standard);
  // The distribution is computed on every call, as it is what tells whether the kept parameters
  // still apply. The lowest score has to match too, since the same probabilities at other scores
  // have another lambda. A failed result is kept like any other.
  if (!last || scores.score_min != last->score_min || scores.prob_storage != last->prob_storage) {
    QuorlKarlinBlkCalc(&parameters, scores.observed());
    // The move comes last because the calculation above still reads the distribution.
    last = std::move(scores);
  }
  return parameters;
}

int16_t QuorlKarlinBlkStandardCalc(QUORL_ScoreBlk* block, int32_t first_context,
                                   int32_t last_context) {
  const Quorl_KarlinBlk standard = QuorlKarlinBlkStandardCalcEx(*block);
  // Without standard parameters there is nothing to compare with, so the contexts stay as they
  // are.
  if (standard.Lambda < 0) return 0;
  for (int32_t context = first_context; context <= last_context; ++context) {
    Quorl_KarlinBlk& current = block->kbp[context];
    // A smaller lambda makes the same score less significant. With a standard lambda of 0.32, a
    // context at 0.35 is replaced and one at 0.30 stays. A failed context with -1 stays failed.
    if (standard.Lambda <= current.Lambda) current = standard;
  }
  return 0;
}

double QuorlKarlinStoP_simple(int32_t score, const Quorl_KarlinBlk* block, double search_space) {
  const double evalue = QuorlKarlinStoE_simple(score, block, search_space);
  // The -1 of a block without parameters is passed on, as the formula would make a meaningless
  // number of it.
  return evalue == -1 ? -1 : QuorlKarlinEtoP(evalue);
}

double QuorlSmallGapSumE(int32_t starting_points, int32_t count, double score_sum,
                         int32_t query_length, int32_t subject_length, int64_t db_length,
                         double weight_divisor) {
  return QUORL_SmallGapSumE(starting_points, count, score_sum, query_length, subject_length,
                            search_space(query_length, db_length), weight_divisor);
}

double QuorlLargeGapSumE(int32_t count, double score_sum, int32_t query_length,
                         int32_t subject_length, int64_t db_length, double weight_divisor) {
  return QUORL_LargeGapSumE(count, score_sum, query_length, subject_length,
                            search_space(query_length, db_length), weight_divisor);
}

double QuorlUnevenGapSumE(int32_t query_points, int32_t subject_points, int32_t count,
                          double score_sum, int32_t query_length, int32_t subject_length,
                          int64_t db_length, double weight_divisor) {
  return QUORL_UnevenGapSumE(query_points, subject_points, count, score_sum, query_length,
                             subject_length, search_space(query_length, db_length), weight_divisor);
}

// Goes through the e-value, -ln(1 - p). The first test keeps p = 1 away from the logarithm, where
// the result would be infinite. Log1p keeps small values: for p = 1e-20, 1 - p rounds to 1 and a
// plain logarithm would give 0.
int16_t ConvertPtoPseudoS(double p, double size) {
  if (p > 0.99) return 0;
  if (p < kLeastSignificance) return std::numeric_limits<int16_t>::max();
  return ConvertEtoPseudoS(-QUORL_Log1p(-p), size);
}

int16_t ConvertEtoPseudoS(double evalue, double size) {
  if (evalue < kLeastSignificance) return std::numeric_limits<int16_t>::max();
  if (evalue > size) return 0;
  // Adding 0.5 rounds to the nearest number. An e-value of 0.001 in a size of 1,000,000 gives 20
  // times 20.72, which is 414. The limits above keep the result from being negative, and even the
  // largest double as size gives about 28,000, which fits.
  return static_cast<int16_t>(0.5 - kPseudoScoreScale * std::log(evalue / size));
}

// Undoes the conversion up to its rounding, about 2.5 percent: 414 in a size of 1,000,000 gives
// 0.00102. A score of 0 gives the size itself, and the highest 16-bit score gives 0.
double ConvertPseudoStoE(int16_t score, double size) {
  return size * std::exp(-score / kPseudoScoreScale);
}

}  // namespace quorl
