/*
 * Takes a feature's product from the record or, where allowed, locks it by its id, and unlocks at
 * the end only what it locked itself.
 */
#include "validator/features/product.h"

#include "objmgr/bioseq_lock.h"
#include "validator/records.h"

namespace quorl {

ProductSequence::ProductSequence(const SeqId* id, Bioseq* nearby, bool fetch) : sequence_(nearby) {
  // sequence_ may stay null here, as it does after a failed lock, so callers have to test it.
  if (nearby || !fetch || !id || (id->choice == SEQID_KX && id->data.int_value <= 0)) return;
  sequence_ = BioseqLockById(id);
  is_fetched_ = sequence_ != nullptr;
}
ProductSequence::~ProductSequence() {
  if (is_fetched_) BioseqUnlock(sequence_);
}

bool ProductSequence::is_complete_elsewhere(const SeqFeat* feature, const char* prefix) const {
  if (!is_fetched_ || !feature->partial || !has_curated_accession(sequence_, {prefix})) {
    return false;
  }
  const MolInfo* info = molinfo_of(sequence_);
  return info && !is_partial(info->completeness);
}

}  // namespace quorl
