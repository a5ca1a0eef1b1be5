// Sequences by identifier, from memory or through the registered fetch procedures, locked so that
// they stay as long as they are used.
#pragma once

#include "objects/forward.h"

namespace quorl {

struct ObjMgrData;

Bioseq* BioseqLockById(const SeqId* id);  // null when it cannot be had
Bioseq* BioseqLock(Bioseq* sequence);     // one more lock on a sequence in memory
bool BioseqUnlock(Bioseq* sequence);      // false for null, and when there is no lock to remove
bool BioseqUnlockById(const SeqId* id);

// The top of the record tree that holds a sequence or set, loaded again when its contents were
// ditched, with one more lock when asked for. Null for other records, and when it cannot be had.
ObjMgrData* BioseqReload(ObjMgrData* record, bool lock);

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
