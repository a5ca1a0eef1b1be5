/*
 * Passes position-specific matrices to the core engine's conversion and scaling, and turns its
 * status codes into posted errors. Failures are fatal, except in profscanScaling, which warns and
 * returns false. A substitution matrix is scaled by the same code, laid out as if its rows were
 * the positions of a query. posFreqsToMatrix supplies the `scaled_pssm` that QuorlScaleMatrix
 * works from, so it comes first.
 */
#include "legacy_engine/stats/matrix_scaling.h"

#include <algorithm>
#include <string>
#include <vector>

#include "legacy_engine/stats/score_block.h"
#include "runtime/errors/error_post.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/pattern_statistics.h"

namespace quorl {
namespace {

constexpr char kNoLambda[] = "Matrix has positive average score";

}  // namespace

void posFreqsToMatrix(_PSIInternalPssmData* matrix, const uint8_t* query,
                      const QUORL_ScoreBlk& block) {
  if (_PSIConvertFreqRatiosToPSSM(matrix, query, block) != 0) {
    post_error("LegacyEngine", SEV_FATAL, 1, 0,
               "Frequency ratios for %s scoring matrix are not available\n",
               block.matrix_name.c_str());
  }
}

void QuorlScaleMatrix(_PSIInternalPssmData* matrix, const uint8_t* query, QUORL_ScoreBlk* block) {
  if (_PSIScaleMatrix(matrix, query, block) != 0) {
    post_error("LegacyEngine", SEV_FATAL, 1, 0, kNoLambda);
  }
}

// The block changes as well: its first position-specific parameters are set as for any scaled
// matrix.
SQuorlScoreMatrix QuorlScaleMatrix(const SQuorlScoreMatrix& finer, std::span<const uint8_t> query,
                                   QUORL_ScoreBlk* block) {
  // The rows that the query meets, then all rows at positions of X, which have no part in lambda.
  std::vector<uint8_t> rows(query.begin(), query.end()), letters = rows;
  // For a query of 100 letters and a matrix of 28 rows this makes 128 positions. The row of letter
  // 5 is then also at position 105, whether or not the query contains that letter.
  for (size_t letter = 0; letter < finer.row_count(); ++letter) {
    rows.push_back(static_cast<uint8_t>(letter));
    letters.push_back(kResidueX);
  }
  _PSIInternalPssmData positions(rows.size());
  for (size_t i = 0; i < rows.size(); ++i) {
    std::copy_n(finer[rows[i]], finer.column_count(), positions.scaled_pssm[i]);
  }
  QuorlScaleMatrix(&positions, letters.data(), block);
  SQuorlScoreMatrix matrix(finer.row_count(), finer.column_count());
  for (size_t letter = 0; letter < finer.row_count(); ++letter) {
    // Only the added positions are read back, as they hold each row once and in the order of the
    // codes.
    std::copy_n(positions.pssm[query.size() + letter], finer.column_count(), matrix[letter]);
  }
  return matrix;
}

// The scaling reports only that it failed, so the range of the scores in `pssm` decides which
// warning is given.
bool profscanScaling(_PSIInternalPssmData* matrix, const uint8_t* query, double scaling_factor,
                     bool search, QUORL_ScoreBlk* block) {
  if (Kappa_profscanScaling(matrix, query, scaling_factor, search, block) == 0) return true;
  constexpr int32_t kMaxRange = 10000;
  // Both start from 0, so the range always includes 0, even when all scores have the same sign.
  int32_t lowest = 0;
  int32_t highest = 0;
  for (size_t i = 0; i < matrix->pssm.row_count(); ++i) {
    for (uint8_t letter : trueCharPositions) {
      const int32_t score = matrix->pssm[i][letter];
      // kScoreMin marks a pair without a score. Counted as a score, it would stretch the range and
      // bring up the wrong warning.
      if (score != kScoreMin) lowest = std::min(lowest, score);
      highest = std::max(highest, score);
    }
  }
  // Scores from -4000 to 6000 differ by 10000 and get this message; with 5999 at the top the other
  // one is given.
  if (highest - lowest >= kMaxRange) {
    post_error("LegacyEngine", SEV_WARNING, 0, 0,
               "maxScore is %d, minScore is %d difference is >= allowed score range %d", highest,
               lowest, kMaxRange);
  } else {
    post_error("LegacyEngine", SEV_WARNING, 0, 0, kNoLambda);
  }
  return false;
}

Quorl_KarlinBlk fillCandLambda(const char* matrix, int32_t gap_open, int32_t gap_extend) {
  Quorl_KarlinBlk block;
  std::string problem;
  if (find_pattern_statistics(matrix, gap_open, gap_extend, &block, &problem) != 0) {
    // The text goes in as an argument, so that a percent sign in it isn't read as a format.
    post_error("LegacyEngine", SEV_FATAL, 1, 0, "%s", problem.c_str());
  }
  return block;
}

}  // namespace quorl
