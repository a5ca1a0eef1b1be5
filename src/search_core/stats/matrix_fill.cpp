/*
 * Sets up the scores of a search for pairs of letter codes. Quorl_ScoreBlkMatrixFill computes
 * nucleotide scores from reward and penalty; for proteins it tries the built-in matrix and then a
 * file found through the caller's callback. Both protein paths first set the whole matrix to
 * kScoreMin, then write the pairs they know and finally copy the unknown residue's scores to the
 * two rare ones. The score range is taken last, as it is read from the finished matrix.
 */
#include "search_core/stats/matrix_fill.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <cstdlib>
#include <limits>
#include <memory>
#include <string>

#include "search_core/engine/numeric.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_file.h"
#include "search_core/stats/score_block.h"
#include "search_core/stats/standard_matrices.h"

namespace quorl {
namespace {

// Half of the lowest value, so that adding two of them does not wrap around.
constexpr int32_t kNucleotideGapScore = std::numeric_limits<int32_t>::min() / 2;

// Selenocysteine and pyrrolysine score like an unknown residue.
void copy_x_to_rare_residues(SQuorlScoreMatrix* matrix) {
  for (int i = 0; i < kAminoAcidCodes; ++i) {
    for (uint8_t rare : {kResidueU, kResidueO}) {
      (*matrix)[rare][i] = (*matrix)[kResidueX][i];
      (*matrix)[i][rare] = (*matrix)[i][kResidueX];
    }
  }
}

void clear_matrix(QuorlScoreBlk* block) {
  for (int i = 0; i < block->alphabet_size; ++i) {
    std::fill_n(block->matrix[i], block->alphabet_size, kScoreMin);
  }
}

uint8_t letter_code(char letter) {
  // The cast is needed because toupper is undefined for negative char values other than EOF.
  return AMINOACID_TO_ZORVSTDAA[std::toupper(static_cast<unsigned char>(letter))];
}

// Opens the file of a matrix that is not built in; null when there is none.
FILE* open_matrix_file(const QuorlScoreBlk& block, QuorlMatrixPath find_path) {
  if (!block.allow_matrix_file || !find_path) return nullptr;
  const std::unique_ptr<char, decltype(&std::free)> directory(
      find_path(block.matrix_name.c_str(), true), &std::free);
  if (!directory) return nullptr;
  // When fopen fails the result is null as well, so a file that cannot be opened ends in -1 like
  // an unknown matrix.
  return std::fopen((directory.get() + block.matrix_name).c_str(), "r");
}

}  // namespace

int16_t Quorl_ScoreBlkMatrixFill(QuorlScoreBlk* block, QuorlMatrixPath find_path) {
  if (!block->is_protein) {
    QuorlScoreBlkNuclMatrixCreate(block);
  } else if (QuorlScoreBlkProteinMatrixLoad(block) != 0) {
    FILE* file = open_matrix_file(*block, find_path);
    if (!file) return -1;
    const int16_t status = QuorlScoreBlkProteinMatrixRead(block, file);
    std::fclose(file);
    if (status != 0) return status;
  }
  QuorlScoreBlkMaxScoreSet(block);
  return 0;
}

void QuorlScoreBlkNuclMatrixCreate(QuorlScoreBlk* block) {
  block->matrix = QuorlScoreBlkMatCreateEx(block->mismatch_penalty, block->match_reward,
                                           AverageScore::kNearest);
}

SQuorlScoreMatrix QuorlScoreBlkMatCreateEx(int32_t penalty, int32_t reward, AverageScore average) {
  SQuorlScoreMatrix matrix(kQuorlnaCodes, kQuorlnaCodes);
  for (int a = 0; a < kQuorlnaCodes; ++a) {
    for (int b = a; b < kQuorlnaCodes; ++b) {
      const uint8_t bases = QUORLNA_TO_ZORV4NA[b];
      int32_t score = penalty;
      // What the later code can stand for decides how likely a match is.
      if (QUORLNA_TO_ZORV4NA[a] & bases) {
        // For reward 1, penalty -3 and a code of three bases the sum is 2 * -3 + 1 = -5; a third
        // of it is -2 to the nearest number and -1 towards zero.
        const int degeneracy = std::popcount(bases);
        const int32_t sum = (degeneracy - 1) * penalty + reward;
        score = average == AverageScore::kNearest ? QUORL_Nint(double(sum) / degeneracy)
                                                  : sum / degeneracy;
      }
      matrix[a][b] = matrix[b][a] = score;
    }
  }
  // Follows the loop above because it overwrites the scores that the loop gave the gap's row and
  // column.
  constexpr int kGap = kQuorlnaCodes - 1;
  for (int a = 0; a < kQuorlnaCodes; ++a) {
    matrix[a][kGap] = matrix[kGap][a] = kNucleotideGapScore;
  }
  return matrix;
}

// Leaves the matrix untouched when the name is unknown, so that the caller can go on to a file.
int16_t QuorlScoreBlkProteinMatrixLoad(QuorlScoreBlk* block) {
  const PackedScoreMatrix* packed = ZORVSM_GetStandardMatrix(block->matrix_name.c_str());
  if (!packed) return 1;
  clear_matrix(block);
  for (int a = 1; a < kAminoAcidCodes; ++a) {
    for (int b = 1; b < kAminoAcidCodes; ++b) {
      block->matrix[a][b] = ZORVSM_GetScore(packed, a, b);
    }
  }
  copy_x_to_rare_residues(&block->matrix);
  return 0;
}

int16_t QuorlScoreBlkProteinMatrixRead(QuorlScoreBlk* block, FILE* file) {
  const auto matrix = read_score_matrix_file(file, {32, kAminoAcidCodes, kScoreMin, kScoreMax});
  if (!matrix) return 2;
  // The block changes only once the whole file has been parsed, so a malformed one leaves it as it
  // was.
  block->comments = matrix->comments;
  clear_matrix(block);
  for (const ScoreMatrixFile::Row& row : matrix->rows) {
    for (size_t i = 0; i < row.scores.size(); ++i) {
      const uint8_t a = letter_code(row.letter);
      const uint8_t b = letter_code(matrix->columns[i]);
      // Letters that the alphabet lacks have the code of the sentinel between queries, which must
      // stay without scores: extensions stop there.
      if (a != 0 && b != 0) block->matrix[a][b] = row.scores[i].value_or(kScoreMin);
    }
  }
  copy_x_to_rare_residues(&block->matrix);
  return 0;
}

void QuorlScoreBlkMaxScoreSet(QuorlScoreBlk* block) {
  block->min_score = kScoreMax;
  block->max_score = kScoreMin;
  for (int a = 0; a < block->alphabet_size; ++a) {
    for (int b = 0; b < block->alphabet_size; ++b) {
      const int32_t score = block->matrix[a][b];
      // kScoreMin marks pairs without a score; counting them would hide the lowest real score. If
      // no pair counts, min_score stays above max_score.
      if (score <= kScoreMin || score >= kScoreMax) continue;
      block->min_score = std::min(block->min_score, score);
      block->max_score = std::max(block->max_score, score);
    }
  }
}

}  // namespace quorl
