// Copies of a search's matrices that outlive its score block, for reports and later searches.
#pragma once

#include <memory>
#include <string>

#include "search_api/report/display_matrix.h"
#include "search_core/stats/score_table.h"

namespace quorl {

struct QUORL_ScoreBlk;

struct QUORL_Matrix {
  bool is_protein = false;
  std::string name;
  SQuorlScoreMatrix base_matrix;      // by two letter codes
  SQuorlScoreMatrix pos_matrix;       // a row for each query position, or empty
  ScoreTable<double> position_freqs;  // of the same rows, or empty
  double karlin_k = 0;                // gapped and position-specific, 0 when unknown

  // What the search scored with.
  const SQuorlScoreMatrix& matrix() const { return pos_matrix.empty() ? base_matrix : pos_matrix; }
};

QUORL_Matrix QUORL_MatrixFill(const QUORL_ScoreBlk& block);
// A protein matrix by name; none when it can't be had.
std::unique_ptr<QUORL_Matrix> QUORL_MatrixFetch(const char* name);

// Scores by amino acid codes as scores by letters; null for an empty matrix.
std::unique_ptr<DisplayMatrix> QuorlMatrixConvert(const SQuorlScoreMatrix& matrix);
// The scores of a protein matrix by letters, for the texts of alignments; null for any other.
std::unique_ptr<DisplayMatrix> QuorlMatrixToTxMatrix(const QUORL_Matrix& matrix);

}  // namespace quorl
