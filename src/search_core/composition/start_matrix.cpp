#include "search_core/composition/start_matrix.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "search_core/composition/profile_scaling.h"
#include "search_core/pssm/pssm_scaling.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

// The ratios behind a position-specific matrix: its own where a position has frequencies, else
// those of the standard matrix. All are logarithms.
ScoreTable<double> s_GetPosBasedStartFreqRatios(const ScoreTable<double>& standard,
                                                const uint8_t* query,
                                                const ScoreTable<double>& frequencies) {
  constexpr double kPosEpsilon = 0.0001;
  const auto& std_probs = QUORL_GetStandardAaProbabilities();
  ScoreTable<double> log_ratios(frequencies.row_count(), kAminoAcidCodes);
  for (size_t i = 0; i < log_ratios.row_count(); ++i) {
    std::copy_n(standard[query[i]], kAminoAcidCodes, log_ratios[i]);
    if (std_probs[query[i]] <= kPosEpsilon) continue;
    for (uint8_t j : trueCharPositions) {
      if (std_probs[j] > kPosEpsilon && frequencies[i][j] > kPosEpsilon) {
        log_ratios[i][j] = std::log(frequencies[i][j] / std_probs[j]);
      }
    }
  }
  return log_ratios;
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
  auto standard = Quorl_MatrixInfoNew(sbp->matrix_name, sbp->kbp_ideal->Lambda / scale);
  if (!standard) return -1;
  *info = std::move(*standard);
  if (!sbp->pssm) return 0;
  info->position_based = true;
  info->log_ratios = s_GetPosBasedStartFreqRatios(info->log_ratios, query, sbp->pssm->freq_ratios);
  if (s_ScalePosMatrix(query, scale, sbp, &info->start_matrix) != 0) return -1;
  info->profile_scores = ProfileScores(info->start_matrix);
  info->close_ratios = close_ratios(info->log_ratios);
  info->ungapped_lambda = sbp->kbp_psi.front().Lambda / scale;
  return 0;
}

}  // namespace quorl
