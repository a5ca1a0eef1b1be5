#include "search_core/composition/start_matrix.h"

#include <algorithm>
#include <cmath>

#include "search_core/pssm/pssm_scaling.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

// The ratios behind a position-specific matrix: its own where a position has frequencies, else
// those of the standard matrix.
ScoreTable<double> s_GetPosBasedStartFreqRatios(const _PSIMatrixFrequencyRatios& standard,
                                                const uint8_t* query,
                                                const ScoreTable<double>& frequencies) {
  constexpr double kPosEpsilon = 0.0001;
  const auto& std_probs = QUORL_GetStandardAaProbabilities();
  ScoreTable<double> ratios(frequencies.row_count(), kAminoAcidCodes);
  for (size_t i = 0; i < ratios.row_count(); ++i) {
    std::ranges::copy(standard.ratios[query[i]], ratios[i]);
    if (std_probs[query[i]] <= kPosEpsilon) continue;
    for (uint8_t j : trueCharPositions) {
      if (std_probs[j] > kPosEpsilon && frequencies[i][j] > kPosEpsilon) {
        ratios[i][j] = frequencies[i][j] / std_probs[j];
      }
    }
  }
  return ratios;
}

// The start matrix of a position-specific search, from its frequencies at the scaled resolution.
int32_t s_ScalePosMatrix(const uint8_t* query, double scale, QuorlScoreBlk* sbp,
                         SQuorlScoreMatrix* matrix) {
  _PSIInternalPssmData internal(sbp->pssm->pssm.row_count());
  internal.freq_ratios = sbp->pssm->freq_ratios;
  int32_t status = _PSIConvertFreqRatiosToPSSM(&internal, query, *sbp);
  if (status == 0) status = Kappa_profscanScaling(&internal, query, scale, false, sbp);
  *matrix = std::move(internal.scaled_pssm);
  return status;
}

}  // namespace

int32_t s_MatrixInfoInit(const uint8_t* query, double scale, QuorlScoreBlk* sbp,
                         Quorl_MatrixInfo* info) {
  info->matrix_name = sbp->matrix_name;
  info->position_based = sbp->pssm.has_value();
  const _PSIMatrixFrequencyRatios* standard = find_frequency_ratios(sbp->matrix_name.c_str());
  if (!standard) return -1;
  if (info->position_based) {
    info->log_ratios = s_GetPosBasedStartFreqRatios(*standard, query, sbp->pssm->freq_ratios);
    if (s_ScalePosMatrix(query, scale, sbp, &info->start_matrix) != 0) return -1;
    info->ungapped_lambda = sbp->kbp_psi.front().Lambda / scale;
  } else {
    info->log_ratios = ScoreTable<double>(kAminoAcidCodes, kAminoAcidCodes);
    for (int i = 0; i < kAminoAcidCodes; ++i) {
      std::ranges::copy(standard->ratios[i], info->log_ratios[i]);
    }
    info->ungapped_lambda = sbp->kbp_ideal->Lambda / scale;
  }
  for (size_t i = 0; i < info->log_ratios.row_count(); ++i) {
    for (int j = 0; j < kAminoAcidCodes; ++j) {
      info->log_ratios[i][j] = std::log(info->log_ratios[i][j]);
    }
  }
  if (!info->position_based) Quorl_Int4MatrixFromFreq(info);
  return 0;
}

}  // namespace quorl
