// Numbers that stand for identifiers: kx numbers, and those of transcript clusters.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// These ask the sequences in memory, then earlier answers, then the procedures that convert
// identifiers (OMPROC_FETCH, from OBJ_SEQID to OBJ_SEQID, where subtype 12 says kx number).
SeqId* GetSeqIdForKX(int32_t kx);        // a new identifier, or null when none is known
int32_t GetKXForSeqId(const SeqId* id);  // 0 when none is known

// The earlier answers. Null for `id` notes that nobody knows the number; that counts only after 50
// further answers, because a procedure that does may be registered yet.
void RecordInSeqIdKxCache(int32_t kx, const SeqId* id);
// False without an answer. `id` receives a new identifier, or null when nobody knows the number.
bool FetchFromSeqIdKxCache(int32_t kx, SeqId** id);
bool FetchFromKxSeqIdCache(const SeqId* id, int32_t* kx);
void FreeSeqIdKxCache();

// The number of a general identifier of one of the cluster databases; 0 for others.
int32_t GetQuandorIDForSeqId(const SeqId* id);

}  // namespace quorl
