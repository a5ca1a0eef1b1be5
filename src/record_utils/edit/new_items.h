// Adding sequences, descriptors and features to records.
//
// What the object manager knows of an entity (its number, locks, options and user data) stays with
// the entity when its top record becomes a part of a new set.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct EntryParent {
  uint16_t type = 0;  // OBJ_BIOSEQSET or OBJ_SEQSUB, 0 at the top
  void* record = nullptr;
};
EntryParent GetSeqEntryParent(const SeqEntry* entry);

// Adds an entry, which the target takes over. Into a set it goes as the last member. A sequence, or
// a segmented set that gets a protein, becomes a nucleotide-protein set first: within its own
// entry, to which others point. Sources and publications become the set's, other descriptors stay.
void AddSeqEntryToSeqEntry(SeqEntry* target, SeqEntry* entry);

// An empty descriptor at the end of the entry's list.
SeqDescr* CreateNewDescriptor(SeqEntry* entry, uint8_t choice);
SeqDescr* CreateNewDescriptorOnBioseq(Bioseq* sequence, uint8_t choice);
// Appends the feature, or for null a new one of that kind (SEQFEAT_...), to the entry's first
// feature table, which is made when there is none.
SeqFeat* CreateNewFeature(SeqEntry* entry, uint8_t kind, SeqFeat* feature);

SeqLoc* CreateWholeInterval(SeqEntry* entry);  // all of its sequence; plus for nucleotides
void SetSeqFeatProduct(SeqFeat* feature, const Bioseq* product);  // null removes it

}  // namespace quorl
