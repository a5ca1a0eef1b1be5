// Copies and chains of an alignment's scores.
#pragma once

#include "objects/forward.h"

namespace quorl {

Score* ScoreDup(const Score* score);       // one score
Score* ScoreListDup(const Score* scores);  // a chain
// Append the score, or a copy of it, and give the first of the chain.
Score* ScoreAdd(Score** scores, Score* score);
Score* ScoreDupAdd(Score** scores, const Score* score);

}  // namespace quorl
