/*
 * Copies scores and links them through their next pointers. ScoreListDup chains up copies from
 * ScoreDup, while ScoreAdd links the very score it is given, so ScoreDupAdd makes the copy first.
 */
#include "align/scores.h"

#include "objects/alignment.h"
#include "objects/general.h"
#include "runtime/record.h"

namespace quorl {

Score* ScoreDup(const Score* score) {
  if (!score) return nullptr;
  Score* copy = ScoreNew();
  copy->id = ObjectIdDup(score->id);
  copy->choice = score->choice;
  copy->value = score->value;
  return copy;
}

Score* ScoreListDup(const Score* scores) {
  ListBuilder<ScoreSetFree, Score> copies;
  for (const Score& score : each(scores)) copies.append(ScoreDup(&score));
  return copies.release();
}

Score* ScoreAdd(Score** scores, Score* score) {
  // Walking along the links instead of the scores lets an empty chain take its first score without
  // a case of its own.
  Score** end = scores;
  while (*end) end = &(*end)->next;
  *end = score;
  return *scores;
}

Score* ScoreDupAdd(Score** scores, const Score* score) { return ScoreAdd(scores, ScoreDup(score)); }

}  // namespace quorl
