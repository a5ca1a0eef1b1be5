// Sequences that a record refers to and doesn't hold: the pieces that its sequences are made of,
// those that its features lie on or make, the rows of its alignments. Before a record is shown or
// checked they can be fetched and kept in one go.
#pragma once

#include <cstdint>

#include "objmgr/sequence_hooks.h"
#include "runtime/record.h"

namespace quorl {

// Unlocks the sequences of a list and frees it; null.
ValNode* UnlockFarComponents(ValNode* sequences);
// Locked sequences, as a list of Bioseq; null when there are none.
using LockedSequences = Owned<ValNode, UnlockFarComponents>;

// Fetches and locks what isn't in memory yet: the sequences of these kinds (FarSequences), those of
// the location, if there is one, and what they are made of in turn. Several threads fetch when the
// environment variable ADV_LOCK_FAR_COMPONENTS is "Multi".
LockedSequences LockFarComponentsEx(SeqEntry* entry, uint32_t kinds, const SeqLoc* location);
LockedSequences LockFarComponents(SeqEntry* entry);  // the components
LockedSequences AdvcLockFarComponents(SeqEntry* entry, uint32_t kinds, const SeqLoc* location,
                                      bool use_threads);

// The sequences in the rows of a chain of alignments, but for those that stay in memory anyway.
LockedSequences LockFarAlignmentBioseqs(SeqAlign* alignments);

}  // namespace quorl
