// What the registry itself tells of indexed records: whether an entity has a feature index
// (seqaccess/features/index.h), and the descriptors that apply to a sequence.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct ObjMgrData;

struct DescriptorIndexContext {
  uint16_t entity_id;
  uint32_t item_id;
  SeqDescr* descriptor;
  SeqEntry* entry;          // that holds it
  uint16_t level;           // sets between the sequence and the holder, 0 for its own
  uint8_t descriptor_type;  // DESCR_...
  void* user_data;
  ObjMgrData* data_record;  // of the sequence or set that holds it
  int32_t position;         // from 1, counting all descriptors from the sequence outward
};

// When the entity's features were indexed; 0 when they are not.
int32_t SeqMgrFeaturesAreIndexed(uint16_t entity);
// Drops the index of an entity: the given one, or for 0 the one that holds the pointer.
bool SeqMgrClearFeatureIndexes(uint16_t entity, const void* data);

// Descriptors of a kind (0 for any) that apply to the sequence, its own first. Needs no index.
SeqDescr* SeqMgrGetNextDescriptor(Bioseq* sequence, const SeqDescr* previous, uint8_t kind,
                                  DescriptorIndexContext* context);

}  // namespace quorl
