/*
 * Copies matrices out of a score block, either a search's own or a temporary one filled by name,
 * and rearranges protein scores from residue codes to letters.
 */
#include "legacy_engine/stats/matrix_export.h"

#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

QUORL_Matrix QUORL_MatrixFill(const QUORL_ScoreBlk& block) {
  QUORL_Matrix matrix;
  matrix.is_protein = block.is_protein;
  matrix.name = block.matrix_name;
  matrix.base_matrix = block.matrix;
  if (block.pssm) {
    matrix.pos_matrix = block.pssm->pssm;
    matrix.position_freqs = block.pssm->freq_ratios;
  }
  // Only the first context's K is taken; without position-specific gapped parameters the field
  // keeps its 0.
  if (!block.kbp_gap_psi.empty()) matrix.karlin_k = block.kbp_gap_psi.front().K;
  return matrix;
}

std::unique_ptr<QUORL_Matrix> QUORL_MatrixFetch(const char* name) {
  if (!name) return nullptr;
  QUORL_ScoreBlk block(kZorvstdaa, 1);
  // Without this flag QuorlScoreBlkMatFill would ignore the name and build a matrix from reward
  // and penalty.
  block.matrix_from_file = true;
  if (QuorlScoreBlkMatFill(&block, name) != 0) return nullptr;
  return std::make_unique<QUORL_Matrix>(QUORL_MatrixFill(block));
}

std::unique_ptr<DisplayMatrix> QuorlMatrixConvert(const SQuorlScoreMatrix& matrix) {
  if (matrix.empty()) return nullptr;
  auto scores = std::make_unique<DisplayMatrix>();
  // Letters outside the alphabet have no score to copy, so their rows and columns keep kScoreMin.
  for (auto& row : *scores) row.fill(kScoreMin);
  // A position in kZORVstdaa is the residue's code, and the character there is the index in the
  // result. The matrix needs a row and a column for each of these codes.
  for (size_t i = 0; i < kZORVstdaa.size(); ++i) {
    for (size_t j = 0; j < kZORVstdaa.size(); ++j) {
      (*scores)[kZORVstdaa[i]][kZORVstdaa[j]] = matrix[i][j];
    }
  }
  return scores;
}

std::unique_ptr<DisplayMatrix> QuorlMatrixToTxMatrix(const QUORL_Matrix& matrix) {
  return matrix.is_protein ? QuorlMatrixConvert(matrix.base_matrix) : nullptr;
}

}  // namespace quorl
