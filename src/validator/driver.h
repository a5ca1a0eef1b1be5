// Checks a whole record, as a strict curator would before it is published.
//
// Any number of threads may do so at the same time, each with a state of its own: on records that
// call their sequences the same, and on one record as long as nobody changes it, as the option
// `patchBadSequence` does.
#pragma once

#include "validator/state.h"

namespace quorl {

struct GatherItemContext;

// An entry with all that it holds; of a submission also the entries behind it. The counts of the
// state are those of all of them. False when there is nothing to check.
bool ValidateSeqEntry(SeqEntry* entry, ValidStruct* state);

// Checks one item: for a program that shows what is wrong with it while somebody edits it, or that
// walks over a record itself. Set `useFeatureIndex` when the record's features are indexed.
//
//   GatherItem(entity, item_id, OBJ_SEQFEAT, state, Valid1GatherProc);
//   GatherSeqEntry(entry, state, Valid1GatherProc, nullptr);
//
// The counts add up until ValidStructClear, which has to stand between two records. Always true, so
// that the walk goes on.
bool Valid1GatherProc(GatherItemContext* item);

}  // namespace quorl
