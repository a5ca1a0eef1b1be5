// Item numbers, and light visits in the order of the gather walk.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "objects/registry_hooks.h"

namespace quorl {

// Writes number, parent and link into the index blocks of all items of an entity: the given one,
// or for 0 the tree under `data`. `extra` lists sequences whose annotations are numbered, too.
bool AssignIDsInEntity(uint16_t entity, uint16_t type, void* data);
bool AssignIDsInEntityEx(uint16_t entity, uint16_t type, void* data, const ValNode* extra);
// The same for the sequence's entity, unless that is done.
void number_items(Bioseq* sequence);

struct VisitedItem {
  uint16_t entity_id, item_type;
  uint8_t subtype;
  uint16_t parent_type;
  uint32_t item_id;
  void *item, *parent;
  void** previous_link;  // the link that points to the item
  void* user_data;
};
using ItemVisitor = bool (*)(const VisitedItem*);  // false ends the walk

// `filter` holds a flag for each item type, and may be null.
bool GatherObjectsInEntity(uint16_t entity, uint16_t type, void* data, ItemVisitor, void* user_data,
                           const bool* filter);
bool GatherObjectsInEntityEx(uint16_t entity, uint16_t type, void* data, ItemVisitor,
                             void* user_data, const bool* filter, const ValNode* extra);
void* GetPointerForIDs(uint16_t entity, uint32_t item_id, uint16_t item_type);
// The same for a sequence; null for other types.
Bioseq* GetBioseqGivenIDs(uint16_t entity, uint32_t item_id, uint16_t item_type);
// The outermost entry that belongs with that sequence.
SeqEntry* GetBestTopParentForItemID(uint16_t entity, uint32_t item_id, uint16_t item_type);

// The next descriptor of a kind behind `current` that applies to the sequence: its own, then those
// of the sets around it.
SeqDescr* GetNextDescriptorUnindexed(Bioseq* sequence, uint8_t kind, const SeqDescr* current);

}  // namespace quorl
