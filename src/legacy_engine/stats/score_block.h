// The score block of the older search engine: that of the core engine, so that its kernels and
// statistics take it as it is, with what only the older engine has.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/stats/score_block.h"

namespace quorl {

// `kbp` and `kbp_gap` are the parameters in use: views on the standard or on the position-specific
// ones. The position-specific matrix (`pssm`) has a row for each letter of the query, and in its
// `kbp` the K that was recorded with it.
struct QUORL_ScoreBlk : QuorlScoreBlk {
  bool matrix_from_file = false;  // else the matrix is built from reward and penalty
  int32_t query_length = 0;

  using QuorlScoreBlk::QuorlScoreBlk;
};

// Null for an alphabet other than protein (kZorvstdaa) and nucleotide (kQuorlna) letters.
QUORL_ScoreBlk* QUORL_ScoreBlkNew(uint8_t alphabet_code, int16_t context_count);
QUORL_ScoreBlk* QUORL_ScoreBlkDestruct(QUORL_ScoreBlk* block);

// Adds a letter, of either case, that compositions do not count. 1 for null.
int16_t QuorlScoreSetAmbigRes(QUORL_ScoreBlk* block, char letter);

// The best score of each row from `start` to `length` - 1 over its first 26 letters; 0 before them.
std::vector<int32_t> QuorlPSIMaxScoreGet(const ScoreRows& pos_matrix, int32_t start,
                                         int32_t length);

}  // namespace quorl
