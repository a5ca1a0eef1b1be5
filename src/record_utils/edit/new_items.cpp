#include "record_utils/edit/new_items.h"

#include <utility>

#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/feature_tables.h"

namespace quorl {

namespace {

// Calls use(record) with the sequence or set of an entry.
template <class Use>
auto with_record(SeqEntry* entry, Use use) {
  return entry->choice == ENTRY_SEQ ? use(*record_of<Bioseq>(entry))
                                    : use(*record_of<BioseqSet>(entry));
}

// What the record itself knows of its place.
void note_place(SeqEntry* entry, EntryParent parent) {
  with_record(entry, [&](auto& record) {
    record.entry = entry;
    record.index.parent_type = parent.type;
    record.index.parent = parent.record;
  });
}

void join(SeqEntry* member, BioseqSet* set) {
  SeqEntry** end = &set->seq_set;
  while (*end) end = &(*end)->next;
  *end = member;
  note_place(member, {OBJ_BIOSEQSET, set});
  SeqMgrLinkSeqEntry(member, OBJ_BIOSEQSET, set);
}

// The organism and the publications of a sequence are those of its proteins, too.
void hand_up_descriptors(SeqDescr** from, SeqDescr** to) {
  while (SeqDescr* descriptor = *from) {
    if (descriptor->choice == DESCR_SOURCE || descriptor->choice == DESCR_PUB) {
      *from = std::exchange(descriptor->next, nullptr);
      *to = descriptor;
      to = &descriptor->next;
    } else {
      from = &descriptor->next;
    }
  }
}

// The entry now holds a set, and its old record is the first member.
BioseqSet* wrap_in_set(SeqEntry* entry) {
  const EntryParent parent = GetSeqEntryParent(entry);
  void* old_record = entry->data.pointer_value;
  BioseqSet* set = BioseqSetNew();
  set->class_ = SETCLASS_NUC_PROT;
  SeqEntry* member = SeqEntryNew();
  member->choice = entry->choice;
  member->data.pointer_value = old_record;
  entry->choice = ENTRY_SET;
  entry->data.pointer_value = set;
  with_record(member, [set](auto& record) { hand_up_descriptors(&record.descr, &set->descr); });

  if (!parent.record) ObjMgrPassOn(old_record, set);
  join(member, set);
  SeqMgrSeqEntry(OBJ_BIOSEQSET, set, entry);
  if (parent.record) ObjMgrConnect(OBJ_BIOSEQSET, set, parent.type, parent.record);
  note_place(entry, parent);
  return set;
}

bool has_record(const SeqEntry* entry) { return entry && entry->data.pointer_value; }

}  // namespace

EntryParent GetSeqEntryParent(const SeqEntry* entry) {
  const ObjMgrData* record =
      has_record(entry) ? SeqMgrGetOmdpForPointer(entry->data.pointer_value) : nullptr;
  return record && record->parentptr ? EntryParent{record->parenttype, record->parentptr}
                                     : EntryParent{};
}

void AddSeqEntryToSeqEntry(SeqEntry* target, SeqEntry* entry) {
  if (!has_record(target) || !has_record(entry)) return;
  const uint16_t entity = ObjMgrGetEntityIDForChoice(target);
  if (SeqMgrFeaturesAreIndexed(entity) != 0) SeqMgrClearFeatureIndexes(entity, nullptr);
  auto* set = target->choice == ENTRY_SET ? record_of<BioseqSet>(target) : nullptr;
  const bool divides = set && set->class_ == SETCLASS_SEGSET && !FindNucBioseq(entry);
  if (!set || divides) set = wrap_in_set(target);
  join(entry, set);
}

SeqDescr* CreateNewDescriptor(SeqEntry* entry, uint8_t choice) {
  if (!has_record(entry)) return nullptr;
  SeqDescr* descriptor =
      with_record(entry, [](auto& record) { return SeqDescrAdd(&record.descr); });
  descriptor->choice = choice;
  return descriptor;
}

SeqDescr* CreateNewDescriptorOnBioseq(Bioseq* sequence, uint8_t choice) {
  if (!sequence) return nullptr;
  SeqDescr* descriptor = SeqDescrAdd(&sequence->descr);
  descriptor->choice = choice;
  return descriptor;
}

SeqFeat* CreateNewFeature(SeqEntry* entry, uint8_t kind, SeqFeat* feature) {
  if (!has_record(entry)) return nullptr;
  if (!feature) {
    feature = SeqFeatNew();
    feature->data.choice = kind;
  }
  with_record(entry, [&](auto& record) { append_to_table(&record.annot, feature); });
  return feature;
}

SeqLoc* CreateWholeInterval(SeqEntry* entry) {
  if (!has_record(entry)) return nullptr;
  const Bioseq* sequence =
      entry->choice == ENTRY_SEQ ? record_of<Bioseq>(entry) : FindNucBioseq(entry);
  if (!sequence) return nullptr;
  const uint8_t strand = is_nucleotide(sequence->mol) ? STRAND_PLUS : STRAND_UNKNOWN;
  return SeqLocIntNew(0, sequence->length - 1, strand, SeqIdFindBest(sequence->id, 0));
}

void SetSeqFeatProduct(SeqFeat* feature, const Bioseq* product) {
  if (!feature) return;
  SeqLocFree(feature->product);
  feature->product = product ? whole_location(SeqIdFindBest(product->id, 0)) : nullptr;
}

}  // namespace quorl
