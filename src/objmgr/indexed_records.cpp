#include "objmgr/indexed_records.h"

#include "objects/entry.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "objmgr/manager.h"
#include "runtime/record.h"

namespace quorl {

namespace {

bool free_block(Registered* record) {
  if (!record || !record->extradata || !record->freeextra) return false;
  record->freeextra(record);
  return true;
}

const SeqDescr* descriptors_of(const ObjMgrData* record) {
  switch (record->datatype) {
    case OBJ_BIOSEQ:
      return static_cast<Bioseq*>(record->dataptr)->descr;
    case OBJ_BIOSEQSET:
      return static_cast<BioseqSet*>(record->dataptr)->descr;
    default:
      return nullptr;
  }
}

}  // namespace

int32_t SeqMgrFeaturesAreIndexed(uint16_t entity) {
  const Hold manager;
  const ObjMgrData* top = ObjMgrFindByEntityID(manager, entity);
  return top ? top->indextime : 0;
}

bool SeqMgrClearFeatureIndexes(uint16_t entity, const void* data) {
  const Hold manager;
  if (entity == 0) entity = ObjMgrGetEntityIDForPointer(data);
  auto* top = static_cast<Registered*>(ObjMgrFindByEntityID(manager, entity));
  if (!top) return false;
  bool cleared = false;
  const auto clear_sequences = [&](SeqEntry* entry) {
    walk_entry(
        entry, [](BioseqSet&) {},
        [&](Bioseq& sequence) { cleared |= free_block(ObjMgrLookup(manager, &sequence)); });
  };
  if (top->datatype == OBJ_SEQSUB) {
    for (SeqEntry* entry : top_entries(entity)) clear_sequences(entry);
  } else {
    SeqEntry tree = tree_of(top);
    clear_sequences(&tree);
  }
  free_block(top);
  top->indextime = 0;
  return cleared;
}

SeqDescr* SeqMgrGetNextDescriptor(Bioseq* sequence, const SeqDescr* previous, uint8_t kind,
                                  DescriptorIndexContext* context) {
  if (!context) return nullptr;
  const Hold manager;
  auto* record =
      previous ? static_cast<Registered*>(context->data_record) : ObjMgrLookup(manager, sequence);
  if (!record) return nullptr;
  if (!previous) {
    context->item_id = uint32_t(record->descbase);
    context->position = 0;
    context->level = 0;
  }
  const SeqDescr* next = previous ? previous->next : descriptors_of(record);
  for (;;) {
    for (const SeqDescr& descriptor : each(next)) {
      ++context->item_id;
      ++context->position;
      if (kind != 0 && descriptor.choice != kind) continue;
      context->entity_id = ObjMgrAddEntityID(manager, manager->top_of(record));
      context->descriptor = const_cast<SeqDescr*>(&descriptor);
      context->entry = static_cast<SeqEntry*>(record->choice);
      context->descriptor_type = descriptor.choice;
      context->user_data = nullptr;
      context->data_record = record;
      return context->descriptor;
    }
    record = record->parentptr ? ObjMgrLookup(manager, record->parentptr) : nullptr;
    if (!record) return nullptr;
    context->item_id = uint32_t(record->descbase);
    ++context->level;
    next = descriptors_of(record);
  }
}

}  // namespace quorl
