// All that scoring and statistics need for one search: the alphabet, the substitution matrix or
// the position-specific one, and the extreme-value parameters of every query context.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "search_core/stats/karlin.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// A matrix with a row for every query position.
struct SPsiQuorlScoreMatrix {
  SQuorlScoreMatrix pssm;
  ScoreTable<double> freq_ratios;  // target frequencies of the residues
  Quorl_KarlinBlk kbp;

  SPsiQuorlScoreMatrix() = default;
  explicit SPsiQuorlScoreMatrix(size_t query_length);
};

struct QuorlScoreBlk {
  uint8_t alphabet_code;  // kZorvstdaa or kQuorlna (stats/alphabet.h)
  bool is_protein;
  int16_t alphabet_size;
  std::string matrix_name;            // upper case for proteins
  std::vector<std::string> comments;  // of a matrix file
  SQuorlScoreMatrix matrix;           // alphabet_size x alphabet_size
  std::optional<SPsiQuorlScoreMatrix> pssm;
  int32_t min_score = 0;  // over the pairs that can be scored
  int32_t max_score = 0;
  int32_t mismatch_penalty = 0;  // negative
  int32_t match_reward = 0;
  double scale_factor = 1.0;
  bool allow_matrix_file = false;  // a protein matrix that is not built in may be read from a file
  bool round_down = false;         // odd gapped nucleotide scores count as the next even one

  // One block a query context, all zero where there are no statistics. `kbp` and `kbp_gap` are the
  // blocks in use, views on the standard or the position-specific ones; empty until they are set.
  std::span<Quorl_KarlinBlk> kbp;
  std::span<Quorl_KarlinBlk> kbp_gap;
  std::vector<Quorl_KarlinBlk> kbp_std;
  std::vector<Quorl_KarlinBlk> kbp_psi;
  std::vector<Quorl_KarlinBlk> kbp_gap_std;
  std::vector<Quorl_KarlinBlk> kbp_gap_psi;
  std::optional<Quorl_KarlinBlk> kbp_ideal;  // of the standard composition, ungapped
  int32_t context_count;

  std::vector<uint8_t> ambiguous_res;  // letters that no composition counts

  QuorlScoreBlk(uint8_t alphabet, int32_t contexts);
  QuorlScoreBlk(const QuorlScoreBlk&) = delete;
  QuorlScoreBlk& operator=(const QuorlScoreBlk&) = delete;
};

QuorlScoreBlk* QuorlScoreBlkNew(uint8_t alphabet, int32_t contexts);
QuorlScoreBlk* QuorlScoreBlkFree(QuorlScoreBlk* block);

// -1 for null, 1 when no context has parameters, else 0.
int32_t QuorlScoreBlkCheck(const QuorlScoreBlk* block);

// Adds a letter, of either case, to the ambiguity residues.
int16_t QUORL_ScoreSetAmbigRes(QuorlScoreBlk* block, char letter);

}  // namespace quorl
