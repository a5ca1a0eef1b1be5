/*
 * Settles identity questions by comparing identifiers directly and, where that is uncertain,
 * through the identifier list of a loaded sequence. Only SeqIdLocate goes further: if the sequence
 * is not found loaded, it locks it by its identifier for the time of the choice.
 */
#include "seqaccess/ids/loaded_ids.h"

#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/registry.h"
#include "runtime/record.h"

namespace quorl {

bool SeqIdForSameBioseq(const SeqId* a, const SeqId* b) {
  if (!a || !b) return false;
  uint8_t result = SeqIdComp(a, b);
  if (result != SEQID_COMP_UNCERTAIN) return result == SEQID_COMP_SAME;
  const Hold manager;  // or others might free what is found
  const Bioseq* loaded = BioseqFindCore(a);
  // Only a is looked up, so the answer is false when a is not found, whatever is loaded for b.
  return loaded && SeqIdIn(b, loaded->id);
}

int32_t SeqIdOrderInBioseqIdList(const SeqId* id, const SeqId* list) {
  int32_t place = 0;
  for (const SeqId& other : each(list)) {
    ++place;
    if (SeqIdForSameBioseq(id, &other)) return place;
  }
  return 0;
}

SeqId* SeqIdLocate(const SeqId* id, const uint8_t* ranks, int count) {
  if (!id) return nullptr;
  if (const Bioseq* loaded = BioseqFindCore(id)) return SeqIdSelect(loaded->id, ranks, count);
  Bioseq* locked = BioseqLockById(id);
  if (!locked) return nullptr;
  SeqId* found = SeqIdSelect(locked->id, ranks, count);
  BioseqUnlock(locked);
  return found;
}

}  // namespace quorl
