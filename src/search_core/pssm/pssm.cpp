/*
 * Turns an alignment, or target frequencies that were stored, into a matrix with its statistical
 * parameters. An alignment passes through blocks, sequence weights, target frequencies and
 * scaling, each step reading what the earlier ones filled; the first status other than success
 * ends the work before the caller's matrix is written. Scaling leaves its parameters in the score
 * block, from where they are copied into the result, so two constructions must not share a block
 * at the same time.
 */
#include "search_core/pssm/pssm.h"

#include "search_core/engine/options.h"
#include "search_core/pssm/alignment_prep.h"
#include "search_core/pssm/pssm_scaling.h"
#include "search_core/pssm/target_freqs.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

// Runs only after scaling succeeded, as the block holds this matrix's parameters from then on.
// Scaling renews K of the gapped set but not its Lambda and H, which are passed on as the block
// had them. The scores are moved out, so internal->pssm must not be read afterwards.
void s_PSISavePssm(_PSIInternalPssmData* internal, const QuorlScoreBlk& block, PSIMatrix* pssm) {
  const Quorl_KarlinBlk& gapped = block.kbp_gap_psi.front();
  const Quorl_KarlinBlk& ungapped = block.kbp_psi.front();
  *pssm = {std::move(internal->pssm), gapped.Lambda, gapped.K,  gapped.H,
           ungapped.Lambda,           ungapped.K,    ungapped.H};
}

PSIDiagnosticsResponse _PSISaveDiagnostics(const PSIDiagnosticsRequest& request, const _PSIMsa& msa,
                                           const std::vector<PSIAlignedBlock>& blocks,
                                           const _PSISequenceWeights& weights,
                                           const ScoreTable<double>& freq_ratios) {
  PSIDiagnosticsResponse response;
  if (request.information_content) {
    response.information_content = _PSICalculateInformationContentFromFreqRatios(freq_ratios);
  }
  // Counted after the alignment was prepared, so in compatibility mode these reflect the
  // customized rows.
  if (request.residue_freqs) response.residue_freqs = msa.residue_counts;
  if (request.weighted_residue_freqs) response.weighted_residue_freqs = weights.weighted_freqs;
  if (request.frequency_ratios) response.frequency_ratios = freq_ratios;
  if (request.gapless_column_weights) {
    response.gapless_column_weights = weights.gapless_column_weights;
  }
  if (request.sigma) response.sigma = weights.sigma;
  if (request.interval_sizes) {
    for (const PSIAlignedBlock& block : blocks) response.interval_sizes.push_back(block.size);
  }
  if (request.num_matching_seqs) response.num_matching_seqs = msa.num_matching_seqs;
  return response;
}

}  // namespace

PSIDiagnosticsRequest PSIDiagnosticsRequestNewEx(bool full_report) {
  PSIDiagnosticsRequest request;
  request.frequency_ratios = true;
  request.information_content = request.weighted_residue_freqs = full_report;
  request.gapless_column_weights = request.sigma = full_report;
  request.interval_sizes = request.num_matching_seqs = full_report;
  return request;
}

int32_t PSICreatePssm(const PSIMsa* msa, const PSIQuorlOptions* options, QuorlScoreBlk* block,
                      PSIMatrix* pssm) {
  return PSICreatePssmWithDiagnostics(msa, options, block, nullptr, pssm, nullptr);
}

int32_t PSICreatePssmWithDiagnostics(const PSIMsa* alignment, const PSIQuorlOptions* options,
                                     QuorlScoreBlk* block, const PSIDiagnosticsRequest* request,
                                     PSIMatrix* pssm, PSIDiagnosticsResponse* diagnostics) {
  if (!alignment || !options || !block || !pssm) return kPssmBadParameter;
  const bool structure_group = options->compatibility_mode;
  // The steps below work on this object; the customization changes it and not the caller's
  // alignment, which is const.
  _PSIMsa msa(*alignment);
  int32_t status = kPssmSuccess;
  // Compatibility mode skips the validation, so the statuses for gaps and unaligned columns cannot
  // come from here.
  if (structure_group) {
    _PSIStructureGroupCustomization(&msa);
  } else {
    status = _PSIValidateMSA(msa, options->ignore_unaligned_positions);
  }
  if (status != kPssmSuccess) return status;

  const std::vector<PSIAlignedBlock> blocks = _PSIComputeAlignmentBlocks(msa);
  _PSISequenceWeights weights(msa.query_length());
  status = _PSIComputeSequenceWeights(msa, blocks, structure_group, &weights);
  if (status != kPssmSuccess) return status;
  _PSIInternalPssmData internal(msa.query_length());
  status = _PSIComputeFreqRatios(msa, weights, blocks, *block, options->pseudocount,
                                 structure_group, &internal.freq_ratios);
  if (status != kPssmSuccess) return status;
  // Needs the frequencies from the step before. A failure here can leave the block's parameters
  // changed although pssm is untouched.
  status = _PSICreateAndScalePssmFromFrequencyRatios(&internal, msa.query.data(), block,
                                                     options->scaling_factor);
  if (status != kPssmSuccess) return status;

  s_PSISavePssm(&internal, *block, pssm);
  // Saving took only the scores, so the frequency ratios are still there to be copied.
  if (request && diagnostics) {
    *diagnostics = _PSISaveDiagnostics(*request, msa, blocks, weights, internal.freq_ratios);
  }
  return kPssmSuccess;
}

int32_t PSICreatePssmFromFrequencyRatios(const uint8_t* query, uint32_t query_length,
                                         QuorlScoreBlk* block,
                                         const ScoreTable<double>& freq_ratios,
                                         double scaling_factor, PSIMatrix* pssm) {
  _PSIInternalPssmData internal(query_length);
  // Replaces the whole table, so freq_ratios must bring at least query_length rows: the conversion
  // walks the rows of the matrix, not of this table.
  internal.freq_ratios = freq_ratios;
  const int32_t status =
      _PSICreateAndScalePssmFromFrequencyRatios(&internal, query, block, scaling_factor);
  // With a factor of 32 a score of 5 is stored as about 160, while lambda and K remain those of
  // the matrix at ordinary resolution.
  if (status == kPssmSuccess) s_PSISavePssm(&internal, *block, pssm);
  return status;
}

}  // namespace quorl
