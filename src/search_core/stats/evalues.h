// Scores to e-values and back, for single alignments and for chains of them.
#pragma once

#include <cstdint>

namespace quorl {

struct Quorl_KarlinBlk;

// The lowest score with at most this e-value. kScoreMin when the block has no parameters.
int32_t QuorlKarlinEtoS_simple(double evalue, const Quorl_KarlinBlk* block, double search_space);
// -1 when the block has no parameters.
double QUORL_KarlinStoE_simple(int32_t score, const Quorl_KarlinBlk* block, double search_space);

// Raises the score cutoff to what the e-value demands; when the score already was the stricter one,
// or no e-value is given (0), the e-value follows from the score. 1 when the block has failed.
int16_t QUORL_Cutoffs(int32_t* score, double* evalue, const Quorl_KarlinBlk* block,
                      double search_space, bool apply_gap_decay, double gap_decay_rate);

// The weight of a chain of `segments` alignments among chains of every length.
double QUORL_GapDecayDivisor(double decay_rate, unsigned segments);

double QUORL_KarlinPtoE(double p);
double QUORL_KarlinEtoP(double evalue);

// The e-value of a chain of alignments whose normalised scores sum to `score_sum`. A chain's
// members lie close together on both sides (small gaps), within different windows on each (uneven
// gaps), or anywhere (large gaps). `weight_divisor` is the chance of trying this kind of chain; 0
// and results beyond it give 2147483647.
double QUORL_SmallGapSumE(int32_t starting_points, int32_t count, double score_sum,
                          int32_t query_length, int32_t subject_length, double search_space,
                          double weight_divisor);
double QUORL_UnevenGapSumE(int32_t query_points, int32_t subject_points, int32_t count,
                           double score_sum, int32_t query_length, int32_t subject_length,
                           double search_space, double weight_divisor);
double QUORL_LargeGapSumE(int32_t count, double score_sum, int32_t query_length,
                          int32_t subject_length, double search_space, double weight_divisor);

// The chance that the normalised scores of `count` alignments sum to `score_sum` or more.
double s_QuorlSumP(int32_t count, double score_sum);
// The same by integration for any count, which takes longer.
double QuorlSumPCalc(int32_t count, double score_sum);

}  // namespace quorl
