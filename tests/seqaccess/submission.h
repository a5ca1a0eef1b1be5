// Entries that were sent in together, for tests.
#pragma once

#include <initializer_list>

#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objmgr/registry.h"
#include "runtime/record.h"

namespace quorl {

using OwnedSubmission = Owned<SeqSubmit, SeqSubmitFree>;

// Takes the entries, which are one entity then.
inline OwnedSubmission submission_of(std::initializer_list<SeqEntry*> entries) {
  OwnedSubmission submission(SeqSubmitNew());
  submission->datatype = SUBMIT_ENTRIES;
  ListBuilder<SeqEntryFree, SeqEntry> list;
  for (SeqEntry* entry : entries) {
    ObjMgrConnect(entry_item_type(entry), entry->data.pointer_value, OBJ_SEQSUB, submission.get());
    list.append(entry);
  }
  submission->data = list.release();
  ObjMgrRegister(OBJ_SEQSUB, submission.get());
  return submission;
}

}  // namespace quorl
