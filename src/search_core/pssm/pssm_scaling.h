// Scores of a position-specific matrix from its target frequencies, scaled so that they mean the
// same as those of the matrix behind it.
#pragma once

#include <cstdint>
#include <optional>

#include "search_core/stats/karlin.h"
#include "search_core/stats/score_table.h"

namespace quorl {

struct QuorlScoreBlk;

inline constexpr int32_t kPSIScaleFactor = 200;  // resolution of the scores before they are rounded

// The matrices of a construction, a row for each query position.
struct _PSIInternalPssmData {
  explicit _PSIInternalPssmData(size_t query_length);

  SQuorlScoreMatrix pssm;
  SQuorlScoreMatrix scaled_pssm;   // scores times kPSIScaleFactor
  ScoreTable<double> freq_ratios;  // target frequencies
};

// The functions give a PssmStatus. `query` has a letter for each row. Those that find parameters
// write them into the block's first position-specific ones.

// Converts and scales; with a scaling factor other than 1 the scores are that many times finer.
int32_t _PSICreateAndScalePssmFromFrequencyRatios(_PSIInternalPssmData* internal,
                                                  const uint8_t* query, QuorlScoreBlk* block,
                                                  double scaling_factor);
// Fills scaled_pssm. A position without frequencies takes the scores of the standard matrix.
int32_t _PSIConvertFreqRatiosToPSSM(_PSIInternalPssmData* internal, const uint8_t* query,
                                    const QuorlScoreBlk& block);
// Fills pssm so that its lambda is the ideal one.
int32_t _PSIScaleMatrix(_PSIInternalPssmData* internal, const uint8_t* query, QuorlScoreBlk* block);
// Fills pssm, and turns scaled_pssm into scores at `scaling_factor` times its resolution. With
// `search` both are stretched to the ideal lambda; when that fails pssm is the last trial, at the
// resolution asked for.
bool profscanScaleMatrix(SQuorlScoreMatrix* pssm, SQuorlScoreMatrix* scaled_pssm,
                         const uint8_t* query, double scaling_factor, bool search,
                         QuorlScoreBlk* block);
// The same for a profile that is being made: 0, or 1 when it fails.
int32_t Kappa_profscanScaling(_PSIInternalPssmData* internal, const uint8_t* query,
                              double scaling_factor, bool search, QuorlScoreBlk* block);

// The distribution of the matrix's scores for standard letters; without storage when there is none.
Quorl_ScoreFreq _PSIComputeScoreProbabilities(const SQuorlScoreMatrix& pssm, const uint8_t* query);

// Seeks the factor by which a matrix must be stretched to have the target lambda: trial(factor)
// makes the matrix and gives its lambda, if it has one. The last trial stands. False when no two
// factors with a lambda have the target between them.
template <class Trial>
bool seek_scale(double target_lambda, Trial trial) {
  constexpr double kPositScalingPercent = 0.05;
  constexpr int kPositScalingNumIterations = 10;
  double low = 1;
  double high = 1;
  std::optional<double> lambda = trial(1.0);
  if (!lambda) return false;
  const bool too_high = *lambda > target_lambda;
  double& end = too_high ? high : low;
  end += too_high ? kPositScalingPercent : -kPositScalingPercent;
  for (;;) {
    if (end <= 0 || !(lambda = trial(end))) return false;
    if ((*lambda > target_lambda) != too_high) break;
    end += end - 1;
  }
  for (int i = 0; i < kPositScalingNumIterations; ++i) {
    const double factor = (low + high) / 2;
    lambda = trial(factor);  // rounding can leave a small matrix without one in between
    (lambda && *lambda > target_lambda ? low : high) = factor;
  }
  return true;
}

}  // namespace quorl
