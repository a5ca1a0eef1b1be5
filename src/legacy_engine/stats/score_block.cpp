/*
 * Makes and frees score blocks for the two supported alphabets and works out, for a
 * position-specific matrix, the best score that each row can give.
 */
#include "legacy_engine/stats/score_block.h"

#include <algorithm>

#include "search_core/stats/alphabet.h"

namespace quorl {

QUORL_ScoreBlk* QUORL_ScoreBlkNew(uint8_t alphabet_code, int16_t context_count) {
  if (alphabet_code != kZorvstdaa && alphabet_code != kQuorlna) return nullptr;
  return new QUORL_ScoreBlk(alphabet_code, context_count);
}

QUORL_ScoreBlk* QUORL_ScoreBlkDestruct(QUORL_ScoreBlk* block) {
  delete block;
  return nullptr;
}

int16_t QuorlScoreSetAmbigRes(QUORL_ScoreBlk* block, char letter) {
  return QUORL_ScoreSetAmbigRes(block, letter);
}

std::vector<int32_t> QuorlPSIMaxScoreGet(const ScoreRows& pos_matrix, int32_t start,
                                         int32_t length) {
  constexpr int kLetters = 26;
  std::vector<int32_t> best(length);
  for (int32_t i = start; i < length; ++i) {
    best[i] = kScoreMin;
    for (int letter = 0; letter < kLetters; ++letter) {
      const int32_t score = pos_matrix[i][letter];
      // Scores of kScoreMax or above are passed over, so that they can't count as the best; a row
      // with none below that keeps kScoreMin.
      if (score < kScoreMax) best[i] = std::max(best[i], score);
    }
  }
  return best;
}

}  // namespace quorl
