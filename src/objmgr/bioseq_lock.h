// Sequences by identifier, from memory or through the registered fetch procedures, locked so that
// they stay as long as they are used.
#pragma once

#include "objects/forward.h"

namespace quorl {

Bioseq* BioseqLockById(const SeqId* id);  // null when it cannot be had
Bioseq* BioseqLock(Bioseq* sequence);     // one more lock on a sequence in memory
bool BioseqUnlock(Bioseq* sequence);      // false for null, and when there is no lock to remove
bool BioseqUnlockById(const SeqId* id);

// Finds or fetches a sequence without a lock.
Bioseq* BioseqFetch(const SeqId* id, bool temporary);

// The function that fetches what is not in memory. The usual one asks the registered procedures,
// and with `temporary` puts the record into the cache of loaded records.
using BioseqFetchFunc = Bioseq* (*)(const SeqId* id, bool temporary);
Bioseq* BSFetchFunc(const SeqId* id, bool temporary);
BioseqFetchFunc SeqMgrGetFetchTop();
BioseqFetchFunc SeqMgrSetBSFetchTop(BioseqFetchFunc);  // gives the previous one
bool SeqMgrSetFetchOnLock(bool fetch);                 // does locking fetch? The previous setting

bool SeqMgrFreeCache();  // frees ditched sequences and sets

}  // namespace quorl
