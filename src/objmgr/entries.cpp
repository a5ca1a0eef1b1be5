#include "objmgr/entries.h"

#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entity_ids.h"
#include "objmgr/manager.h"
#include "runtime/record.h"

namespace quorl {

namespace {

SeqEntry* first_entry(const ObjMgrData* top) {
  if (!top) return nullptr;
  if (top->datatype != OBJ_SEQSUB) return static_cast<SeqEntry*>(top->choice);
  auto* submission = static_cast<SeqSubmit*>(top->dataptr);
  return submission->datatype == SUBMIT_ENTRIES ? static_cast<SeqEntry*>(submission->data)
                                                : nullptr;
}

}  // namespace

SeqEntry* SeqEntryFind(const SeqId* id) {
  const Hold manager;
  const Bioseq* sequence = BioseqFind(id);
  return sequence ? first_entry(manager->top_of(ObjMgrLookup(manager, sequence))) : nullptr;
}

SeqEntry* SeqMgrGetSeqEntryForData(const void* data) { return ObjMgrGetChoiceForData(data); }
SeqEntry* SeqMgrGetSeqEntryForEntityID(uint16_t entity) {
  return ObjMgrGetChoiceForEntityID(entity);
}
SeqEntry* GetTopSeqEntryForEntityID(uint16_t entity) {
  const Hold manager;
  return first_entry(ObjMgrFindByEntityID(manager, entity));
}
std::vector<SeqEntry*> top_entries(uint16_t entity) {
  const Hold manager;
  const ObjMgrData* top = ObjMgrFindByEntityID(manager, entity);
  std::vector<SeqEntry*> entries;
  for (SeqEntry* entry = first_entry(top); entry; entry = entry->next) {
    entries.push_back(entry);
    if (top->datatype != OBJ_SEQSUB) break;  // what follows is a record of its own
  }
  return entries;
}
SeqEntry* top_entry_of(const void* record) {
  const Hold manager;
  const Registered* at = ObjMgrLookup(manager, record);
  while (at && at->parentptr && at->parenttype != OBJ_SEQSUB) {
    at = ObjMgrLookup(manager, at->parentptr);
  }
  return at ? static_cast<SeqEntry*>(at->choice) : nullptr;
}
uint16_t SeqMgrGetEntityIDForSeqEntry(const SeqEntry* entry) {
  return ObjMgrGetEntityIDForChoice(entry);
}

BioseqSet* set_around(const IndexBlock& index) {
  if (index.parent_type != OBJ_BIOSEQSET) return nullptr;
  const Hold manager;  // who takes out a member and frees its set may tell nobody
  return ObjMgrLookup(manager, index.parent) ? static_cast<BioseqSet*>(index.parent) : nullptr;
}

SeqEntry* GetBestTopParentForData(uint16_t entity, Bioseq* sequence) {
  if (!sequence) return GetTopSeqEntryForEntityID(entity);
  SeqEntry* best = sequence->entry;
  for (const BioseqSet* set = set_around(sequence->index); set; set = set_around(set->index)) {
    const bool belongs = set->class_ == SETCLASS_NUC_PROT || set->class_ == SETCLASS_SEGSET ||
                         set->class_ == SETCLASS_PARTS;
    if (!belongs) break;
    best = set->entry;
  }
  return best;
}

SeqEntry* new_entry_of(Bioseq* sequence) {
  SeqEntry* entry = SeqEntryNew();
  entry->choice = ENTRY_SEQ;
  entry->data.pointer_value = sequence;
  SeqMgrSeqEntry(OBJ_BIOSEQ, sequence, entry);
  return entry;
}

bool SeqMgrLinkSeqEntry(SeqEntry* entry, uint16_t parent_type, void* parent) {
  if (!entry) return false;
  const uint16_t type = entry_item_type(entry);
  void* data = entry->data.pointer_value;
  SeqMgrSeqEntry(type, data, entry);
  ObjMgrConnect(type, data, parent_type, parent);
  if (type == OBJ_BIOSEQSET) {
    for (SeqEntry& member : each(static_cast<BioseqSet*>(data)->seq_set)) {
      SeqMgrLinkSeqEntry(&member, OBJ_BIOSEQSET, data);
    }
  }
  return true;
}

}  // namespace quorl
