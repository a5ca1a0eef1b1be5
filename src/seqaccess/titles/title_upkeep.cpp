#include "seqaccess/titles/title_upkeep.h"

#include <utility>

#include "objects/database_blocks.h"
#include "objects/descriptor.h"
#include "objects/location.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/delete_marked.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/titles/record_kind.h"
#include "seqaccess/titles/record_title.h"

namespace quorl {

namespace {

struct Entity {
  uint16_t number;
  std::vector<SeqEntry*> entries;

  Entity(uint16_t entity, const void* pointer)
      : number(entity != 0 ? entity : ObjMgrGetEntityIDForPointer(pointer)),
        entries(top_entries(number)) {}
  explicit operator bool() const { return !entries.empty(); }

  template <class OnSet, class OnSequence>
  void walk(OnSet on_set, OnSequence on_sequence) const {
    for (SeqEntry* entry : entries) walk_entry(entry, on_set, on_sequence);
  }
  template <class Visit>
  void each_sequence(Visit visit) const {
    walk([](BioseqSet&) {}, visit);
  }
  // Descriptors of all sequences and sets.
  template <class Visit>
  void each_descriptor(uint8_t kind, Visit visit) const {
    auto visit_list = [&](auto& record) {
      for (SeqDescr& descriptor : each(record.descr)) {
        if (descriptor.choice == kind) visit(&descriptor);
      }
    };
    walk(visit_list, visit_list);
  }
  void delete_marked() const { DeleteMarkedObjects(number, 0, nullptr); }
};

void mark(SeqDescr* descriptor) {
  if (IndexBlock* index = index_of(descriptor)) index->delete_mark = true;
}

void clear_blocks(const Entity& entity) {
  entity.each_descriptor(DESCR_MARDECK, [](SeqDescr* descriptor) {
    auto* block = record_of<VQBlock>(descriptor);
    block->keywords = ValNodeFreeData(block->keywords);
    mark(descriptor);
  });
}

bool has_id_of(const Bioseq& sequence, std::initializer_list<uint8_t> kinds) {
  for (const SeqId& id : each(sequence.id)) {
    for (uint8_t kind : kinds) {
      if (id.choice == kind) return true;
    }
  }
  return false;
}

bool is_from_protein_database(const Bioseq& sequence) {
  return has_id_of(sequence, {SEQID_PIR, SEQID_SWISSPROT, SEQID_PATENT, SEQID_PRF, SEQID_PDB});
}

void add_title(Bioseq& sequence) {
  const std::string title = record_title(&sequence, false, false);
  if (title.empty()) return;
  SeqDescrAddPointer(&sequence.descr, DESCR_TITLE, Qel_StringSave(title.c_str()));
}

void AddProtTitles(Bioseq& sequence) {
  if (sequence.mol != MOL_AA || is_from_protein_database(sequence)) return;
  if (!BioseqGetTitle(&sequence)) add_title(sequence);
}

void AddNcTitles(Bioseq& sequence) {
  if (RecordKind(sequence.id).chromosome) add_title(sequence);
}

}  // namespace

bool InstantiateProteinTitles(uint16_t number, const void* pointer) {
  const Entity entity(number, pointer);
  if (!entity) return false;
  entity.each_sequence(AddProtTitles);
  SeqMgrClearFeatureIndexes(entity.number, nullptr);
  return true;
}

bool ClearProteinTitlesInNucProts(uint16_t number, const void* pointer) {
  const Entity entity(number, pointer);
  if (!entity) return false;
  auto mark_titles = [](Bioseq& sequence) {
    if (sequence.mol != MOL_AA || has_id_of(sequence, {SEQID_OTHER})) return;
    for (SeqDescr& descriptor : each(sequence.descr)) {
      if (descriptor.choice == DESCR_TITLE) mark(&descriptor);
    }
  };
  auto visit_set = [&](BioseqSet& set) {
    if (set.class_ != SETCLASS_NUC_PROT) return;
    for (SeqEntry& member : each(set.seq_set)) {
      walk_entry(
          &member, [](BioseqSet&) {}, mark_titles);
    }
  };
  entity.walk(visit_set, [](Bioseq&) {});
  entity.delete_marked();
  return true;
}

void UpdateProteinTitle(Bioseq* protein) {
  if (!protein || protein->mol != MOL_AA || is_from_protein_database(*protein)) return;
  SeqDescr** link = &protein->descr;
  while (*link && (*link)->choice != DESCR_TITLE) link = &(*link)->next;
  if (!*link) return;
  // Only the text is made anew: the feature index may know the descriptor.
  SeqDescr* title = std::exchange(*link, (*link)->next);
  title->next = nullptr;
  const std::string text = record_title(protein, false, false);
  Qel_MemFree(title->data.pointer_value);
  title->data.pointer_value = Qel_StringSave(text.c_str());
  ValNodeLink(&protein->descr, title);
}

bool ClearMardeckKeywords(uint16_t number, const void* pointer) {
  const Entity entity(number, pointer);
  if (!entity) return false;
  clear_blocks(entity);
  entity.delete_marked();
  return true;
}

bool NC_Cleanup(uint16_t number, const void* pointer) {
  const Entity entity(number, pointer);
  if (!entity) return false;
  entity.each_descriptor(DESCR_TITLE, mark);
  clear_blocks(entity);
  entity.delete_marked();
  entity.each_sequence(AddNcTitles);
  return true;
}

}  // namespace quorl
