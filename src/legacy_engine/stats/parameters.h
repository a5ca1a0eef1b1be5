// Extreme-value statistics under the names and with the arguments of the older engine. The
// arithmetic is that of the core engine.
#pragma once

#include <cstdint>

#include "legacy_engine/stats/score_block.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/length_adjustment.h"

namespace quorl {

// Whether the older engine refuses scores of this range.
bool QuorlScoreChk(int32_t lowest, int32_t highest);

// The lambda of a score distribution, -1 when it has none.
double QuorlKarlinLambdaNR(const ScoreDistribution& scores);
// All parameters of a score distribution. 1 when it has none: Lambda, K and H are -1 then.
int16_t QuorlKarlinBlkCalc(Quorl_KarlinBlk* block, const ScoreDistribution& scores);

// The ungapped parameters of a context, standard and position-specific, from the composition of its
// letters. 1 when they have none: the standard ones have failed then.
int16_t QuorlScoreBlkFill(QUORL_ScoreBlk* block, const uint8_t* letters, int32_t length,
                          int32_t context);

// The parameters of the matrix for letters of standard composition.
Quorl_KarlinBlk QuorlKarlinBlkStandardCalcEx(const QUORL_ScoreBlk& block);
// Lets no context from first to last look more significant than that composition would.
int16_t QuorlKarlinBlkStandardCalc(QUORL_ScoreBlk* block, int32_t first_context,
                                   int32_t last_context);

// Scores, e-values and p-values in a search space: the length of the query times that of the
// database. -1, or kScoreMin as a score, when the block has no parameters.
inline double QuorlKarlinStoE_simple(int32_t score, const Quorl_KarlinBlk* block,
                                     double search_space) {
  return QUORL_KarlinStoE_simple(score, block, search_space);
}
double QuorlKarlinStoP_simple(int32_t score, const Quorl_KarlinBlk* block, double search_space);
// The same with the two lengths.
inline double QuorlKarlinStoE(int32_t score, const Quorl_KarlinBlk* block, double query_length,
                              double db_length) {
  return QuorlKarlinStoE_simple(score, block, query_length * db_length);
}
inline int32_t QuorlKarlinEtoS(double evalue, const Quorl_KarlinBlk* block, double query_length,
                               double db_length) {
  return QuorlKarlinEtoS_simple(evalue, block, query_length * db_length);
}
inline double QuorlKarlinStoP(int32_t score, const Quorl_KarlinBlk* block, double query_length,
                              double db_length) {
  return QuorlKarlinStoP_simple(score, block, query_length * db_length);
}
inline double QuorlKarlinEtoP(double evalue) { return QUORL_KarlinEtoP(evalue); }
inline double QuorlKarlinPtoE(double p) { return QUORL_KarlinPtoE(p); }

// The expected length of an alignment with this score.
inline double QuorlKarlinStoLen(const Quorl_KarlinBlk* block, int32_t score) {
  return score * block->Lambda / block->H;
}

// Raises the score cutoff to what the e-value demands; when the score already was the stricter one,
// or no e-value is given (0), the e-value follows from the score. 1 when the block has failed.
inline int16_t QuorlCutoffs(int32_t* score, double* evalue, const Quorl_KarlinBlk* block,
                            double search_space, bool gap_decay, double gap_decay_rate) {
  return QUORL_Cutoffs(score, evalue, block, search_space, gap_decay, gap_decay_rate);
}

// 0 when the iteration converged, 1 when not; the adjustment is usable in both cases.
inline int32_t QuorlComputeLengthAdjustment(double K, double logK, double alpha_d_lambda,
                                            double beta, int32_t query_length, int64_t db_length,
                                            int32_t db_sequence_count, int32_t* adjustment) {
  return QUORL_ComputeLengthAdjustment(K, logK, alpha_d_lambda, beta, query_length, db_length,
                                       db_sequence_count, adjustment);
}

// The weight of a chain of `segments` alignments among chains of every length.
inline double QuorlGapDecayDivisor(double decay_rate, int32_t segments) {
  return QUORL_GapDecayDivisor(decay_rate, segments);
}

// The chance that the normalised scores of `count` alignments sum to `score_sum` or more.
inline double QuorlSumP(int32_t count, double score_sum) { return s_QuorlSumP(count, score_sum); }

// The e-value of a chain of alignments whose normalised scores sum to `score_sum`. Lengths are
// effective ones, that of the database included.
double QuorlSmallGapSumE(int32_t starting_points, int32_t count, double score_sum,
                         int32_t query_length, int32_t subject_length, int64_t db_length,
                         double weight_divisor);
double QuorlLargeGapSumE(int32_t count, double score_sum, int32_t query_length,
                         int32_t subject_length, int64_t db_length, double weight_divisor);
double QuorlUnevenGapSumE(int32_t query_points, int32_t subject_points, int32_t count,
                          double score_sum, int32_t query_length, int32_t subject_length,
                          int64_t db_length, double weight_divisor);

// Significance in a database of `size` as a small number, 0 for chance: 20 times the logarithm.
int16_t ConvertPtoPseudoS(double p, double size);
int16_t ConvertEtoPseudoS(double evalue, double size);
double ConvertPseudoStoE(int16_t score, double size);

}  // namespace quorl
