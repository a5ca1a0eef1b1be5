#include "seqaccess/gather/visitor.h"

#include <atomic>

#include "objects/features/feature_definitions.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/gather/item_walk.h"

namespace quorl {

namespace {

std::atomic<int16_t> last_alignment_number = 0;

// Items without an index block: those that only their parent knows.
bool has_block(uint16_t type) {
  switch (type) {
    case OBJ_BIOSEQ:
    case OBJ_BIOSEQSET:
    case OBJ_SEQDESC:
    case OBJ_SEQANNOT:
    case OBJ_ANNOTDESC:
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT:
    case OBJ_SEQALIGN:
    case OBJ_SEQHIST_ALIGN:
    case OBJ_SEQGRAPH:
    case OBJ_SEQSUB:
      return true;
    default:
      return false;
  }
}

IndexBlock* block_of(uint16_t type, void* item) {
  switch (type) {
    case OBJ_BIOSEQ:
      return &static_cast<Bioseq*>(item)->index;
    case OBJ_BIOSEQSET:
      return &static_cast<BioseqSet*>(item)->index;
    case OBJ_SEQANNOT:
      return &static_cast<SeqAnnot*>(item)->index;
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT:
      return &static_cast<SeqFeat*>(item)->index;
    case OBJ_SEQALIGN:
    case OBJ_SEQHIST_ALIGN:
      return &static_cast<SeqAlign*>(item)->index;
    case OBJ_SEQGRAPH:
      return &static_cast<SeqGraph*>(item)->index;
    case OBJ_SEQSUB:
      return &static_cast<SeqSubmit*>(item)->index;
    case OBJ_SEQDESC:
    case OBJ_ANNOTDESC:
      return index_of(static_cast<ValNode*>(item));  // null for a plain list node
    default:
      return nullptr;
  }
}

uint8_t subtype_of(uint16_t type, const void* item) {
  switch (type) {
    case OBJ_BIOSEQ:
      return static_cast<const Bioseq*>(item)->repr;
    case OBJ_BIOSEQSET:
      return static_cast<const BioseqSet*>(item)->class_;
    case OBJ_SEQANNOT:
      return static_cast<const SeqAnnot*>(item)->type;
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT:
      return FindFeatDefType(static_cast<const SeqFeat*>(item));
    case OBJ_SEQALIGN:
    case OBJ_SEQHIST_ALIGN:
      return static_cast<const SeqAlign*>(item)->type;
    case OBJ_SEQDESC:
    case OBJ_ANNOTDESC:
    case OBJ_SEQID:
    case OBJ_BIOSEQ_SEG:
    case OBJ_BIOSEQ_DELTA:
      return static_cast<const ValNode*>(item)->choice;
    default:
      return 0;
  }
}

// Other threads may read what doesn't change.
template <class T>
void update(T& field, const T& value) {
  if (field != value) field = value;
}

// Writes the index blocks.
struct Numberer {
  uint16_t entity;

  void enter_member(SeqEntry*) {}
  void leave_member(SeqEntry*) {}
  bool leave_sequence(Bioseq*) { return true; }
  bool wants_list(uint16_t) { return true; }
  Walk visit(const WalkedItem& walked) {
    if (!has_block(walked.type)) return Walk::enter;
    IndexBlock* block = block_of(walked.type, walked.item);
    if (!block) {
      post_error("ObjMgr", SEV_ERROR, 0, 0,
                 walked.type == OBJ_SEQDESC ? "Descriptor item %d is not an ObjValNode"
                                            : "Annot descriptor item %d is not an ObjValNode",
                 int(walked.id));
      return Walk::enter;
    }
    update(block->subtype, subtype_of(walked.type, walked.item));
    update(block->entity_id, entity);
    update(block->item_type, walked.type);
    update(block->item_id, walked.id);
    update(block->parent_type, walked.parent_type);
    update(block->parent, walked.parent);
    update(block->previous_link, walked.link);
    if (walked.type == OBJ_BIOSEQ) update(static_cast<Bioseq*>(walked.item)->entry, walked.entry);
    if (walked.type == OBJ_BIOSEQSET) {
      update(static_cast<BioseqSet*>(walked.item)->entry, walked.entry);
    }
    if (walked.type == OBJ_SEQALIGN || walked.type == OBJ_SEQHIST_ALIGN) {
      int16_t& number = static_cast<SeqAlign*>(walked.item)->align_id;
      if (number == 0) number = ++last_alignment_number;
    }
    return Walk::enter;
  }
};

// Hands the items to a callback.
struct Guide {
  VisitedItem item;
  ItemVisitor callback;
  const bool* filter;

  void enter_member(SeqEntry*) {}
  void leave_member(SeqEntry*) {}
  bool leave_sequence(Bioseq*) { return true; }
  bool wants_list(uint16_t type) {
    switch (type) {
      case OBJ_SEQDESC:
      case OBJ_ANNOTDESC:
      case OBJ_SEQFEAT:
      case OBJ_SEQALIGN:
      case OBJ_SEQGRAPH:
      case OBJ_BIOSEQ_SEG:
      case OBJ_BIOSEQ_DELTA:
      case OBJ_BIOSEQ_MAPFEAT:
        return wants(type) || leads_to_wanted(type);
      default:
        return true;
    }
  }
  Walk visit(const WalkedItem& walked) {
    if (!wants(walked.type)) return Walk::enter;
    const IndexBlock* block = block_of(walked.type, walked.item);
    if (!block && has_block(walked.type)) return Walk::enter;
    item.item_type = walked.type;
    item.subtype = block ? block->subtype : subtype_of(walked.type, walked.item);
    item.parent_type = walked.parent_type;
    item.item_id = walked.id;
    item.item = walked.item;
    item.parent = walked.parent;
    item.previous_link = walked.link;
    return callback(&item) ? Walk::enter : Walk::end;
  }

 private:
  bool wants(uint16_t type) const { return !filter || filter[type]; }
  // A list that is not wanted itself may lead to items that are.
  bool leads_to_wanted(uint16_t type) const {
    return (filter[OBJ_PUB_SET] && leads_to(type, OBJ_PUB_SET)) ||
           (filter[OBJ_SEQFEAT_CIT] && leads_to(type, OBJ_SEQFEAT_CIT));
  }
};

// With an entity its record tells the top.
template <class Visitor>
bool visit_entity(uint16_t entity, uint16_t type, void* top, Visitor& visitor,
                  const ValNode* extra) {
  if (entity != 0) {
    const ObjMgrData* record = ObjMgrGetData(entity);
    if (!record) return false;
    type = record->choice ? uint16_t{OBJ_SEQENTRY} : record->datatype;
    top = record->choice ? record->choice : record->dataptr;
  }
  if (!top || !ItemWalk<Visitor>::can_walk(type)) return false;
  ItemWalk<Visitor> items(visitor);
  if (!items.walk(type, top)) return true;  // a callback has had enough
  for (const ValNode& holder : each(extra)) {
    auto* sequence = record_of<Bioseq>(&holder);
    if (!items.annotations(&sequence->annot, OBJ_BIOSEQ, sequence)) return false;
  }
  return true;
}

}  // namespace

bool AssignIDsInEntity(uint16_t entity, uint16_t type, void* data) {
  return AssignIDsInEntityEx(entity, type, data, nullptr);
}

bool AssignIDsInEntityEx(uint16_t entity, uint16_t type, void* data, const ValNode* extra) {
  // Subtypes need this table, and loading it takes the manager's lock behind its own.
  FeatDefSetLoad();
  const Hold one_at_a_time;
  Numberer numberer{.entity = entity};
  return visit_entity(entity, type, data, numberer, extra);
}

void number_items(Bioseq* sequence) {
  const auto has_number = [=] {
    const Hold numbering;
    return sequence->index.entity_id != 0;
  };
  if (has_number()) return;
  if (const uint16_t entity = ObjMgrGetEntityIDForPointer(sequence)) {
    AssignIDsInEntity(entity, 0, nullptr);
  }
}

bool GatherObjectsInEntity(uint16_t entity, uint16_t type, void* data, ItemVisitor callback,
                           void* user_data, const bool* filter) {
  return GatherObjectsInEntityEx(entity, type, data, callback, user_data, filter, nullptr);
}

bool GatherObjectsInEntityEx(uint16_t entity, uint16_t type, void* data, ItemVisitor callback,
                             void* user_data, const bool* filter, const ValNode* extra) {
  if (!callback) return false;
  Guide guide{.item = {}, .callback = callback, .filter = filter};
  guide.item.entity_id = entity;
  guide.item.user_data = user_data;
  return visit_entity(entity, type, data, guide, extra);
}

void* GetPointerForIDs(uint16_t entity, uint32_t item_id, uint16_t item_type) {
  if (item_type >= OBJ_MAX) return nullptr;
  struct Search {
    uint32_t item_id;
    void* found;
  } search{item_id, nullptr};
  bool filter[OBJ_MAX] = {};
  filter[item_type] = true;
  GatherObjectsInEntity(
      entity, 0, nullptr,
      [](const VisitedItem* item) {
        auto* wanted = static_cast<Search*>(item->user_data);
        if (item->item_id != wanted->item_id) return true;
        wanted->found = item->item;
        return false;
      },
      &search, filter);
  return search.found;
}

Bioseq* GetBioseqGivenIDs(uint16_t entity, uint32_t item_id, uint16_t item_type) {
  if (item_type != OBJ_BIOSEQ) return nullptr;
  return static_cast<Bioseq*>(GetPointerForIDs(entity, item_id, item_type));
}

SeqEntry* GetBestTopParentForItemID(uint16_t entity, uint32_t item_id, uint16_t item_type) {
  Bioseq* sequence = GetBioseqGivenIDs(entity, item_id, item_type);
  return sequence ? GetBestTopParentForData(entity, sequence) : nullptr;
}

SeqDescr* GetNextDescriptorUnindexed(Bioseq* sequence, uint8_t kind, const SeqDescr* current) {
  if (!sequence || kind == 0) return nullptr;
  bool is_behind = !current;
  const auto next_in = [&](SeqDescr* list) -> SeqDescr* {
    for (SeqDescr& descriptor : each(list)) {
      if (is_behind && descriptor.choice == kind) return &descriptor;
      is_behind |= &descriptor == current;
    }
    return nullptr;
  };
  SeqDescr* found = next_in(sequence->descr);
  const BioseqSet* set = set_around(sequence->index);
  for (; set && !found; set = set_around(set->index)) found = next_in(set->descr);
  return found;
}

}  // namespace quorl
