// Reading from a stream only what surrounds one sequence, and the load of all object modules.
#pragma once

#include "objects/forward.h"

namespace quorl {

// What SeqEntryAsnGet gives back around the wanted sequence.
enum : int16_t {
  GET_WHOLE_ENTRY = 0,
  GET_BIOSEQ = 1,
  GET_SEGMENTED_SET = 2,
  GET_NUC_PROT_SET = 3,
  GET_PUB_SET = 4
};

// Descriptors and annotations of the sets that are left out go with what is kept. Null when the
// entry does not hold the sequence.
SeqEntry* SeqEntryAsnGet(AsnIo*, AsnType*, SeqId* wanted, int16_t retcode);

// Appends the chain `more`, without its titles when the head has one, and clears it.
void SeqDescrPack(SeqDescr** head, SeqDescr** more);
// Frees the features that concern none of the entry's sequences.
void SeqEntryClearFeatures(SeqEntry*);

// Loads every object module; the first of all modules, or null.
AsnModule* AllObjLoad();

}  // namespace quorl
