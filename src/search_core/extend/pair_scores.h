// How an aligned pair of letters scores.
#pragma once

#include "search_core/stats/score_block.h"

namespace quorl {

// By both letters, or by the position in the query and the subject's letter.
struct PairScores {
  ScoreRows rows;
  ShortScoreRows short_rows;  // of positions, in place of the others
  bool by_position = false;

  PairScores() = default;
  // By the position-specific matrix when the block has one.
  PairScores(const QuorlScoreBlk* sbp)  // NOLINT: a score block stands for its scores
      : rows(sbp->pssm ? sbp->pssm->pssm : sbp->matrix), by_position(sbp->pssm) {}
  static PairScores of_positions(ScoreRows rows) {
    PairScores scores;
    scores.rows = rows;
    scores.by_position = true;
    return scores;
  }
  static PairScores of_positions(ShortScoreRows rows) {
    PairScores scores;
    scores.short_rows = rows;
    scores.by_position = true;
    return scores;
  }

  // Those of a query that begins at this position.
  PairScores from(int32_t position) const {
    PairScores scores = *this;
    if (by_position && rows) scores.rows = rows.from(position);
    if (short_rows) scores.short_rows.first = short_rows[position];
    return scores;
  }

  int32_t operator()(const uint8_t* query, int32_t position, uint8_t subject_letter) const {
    if (short_rows) return short_rows[position][subject_letter];
    return rows[by_position ? position : query[position]][subject_letter];
  }
};

}  // namespace quorl
