#include "seqaccess/gather/item_attach.h"

#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/gather/item_links.h"

namespace quorl {

namespace {

bool is_entry(uint16_t type) {
  return type == OBJ_SEQENTRY || type == OBJ_BIOSEQ || type == OBJ_BIOSEQSET;
}
bool is_publication(uint16_t type) { return type == OBJ_PUB || type == OBJ_SEQFEAT_CIT; }
bool is_alignment(uint16_t type) { return type == OBJ_SEQALIGN || type == OBJ_SEQHIST_ALIGN; }

// ---- Publications are descriptors in one place and citations in another

SeqDescr* descriptor_of(Pub* publication) {
  auto* described = new_record<Pubdesc>();
  if (publication->choice == PUB_EQUIV) {
    described->pub = static_cast<Pub*>(std::exchange(publication->data.pointer_value, nullptr));
    PubFree(publication);
  } else {
    described->pub = publication;
  }
  SeqDescr* descriptor = nullptr;
  return SeqDescrAddPointer(&descriptor, DESCR_PUB, described);
}

// Null, and no change, for a record that is no publication.
Pub* publication_of(uint16_t type, void* record) {
  auto* node = static_cast<ValNode*>(record);
  if (is_publication(type)) return node;
  if (type != OBJ_SEQDESC || node->choice != DESCR_PUB || !record_of<Pubdesc>(node)->pub) {
    return nullptr;
  }
  Pub* publication = std::exchange(record_of<Pubdesc>(node)->pub, nullptr);
  SeqDescFree(node);
  if (!publication->next) return publication;
  auto* several = new_record<Pub>();
  several->choice = PUB_EQUIV;
  several->data.pointer_value = publication;
  return several;
}

// ---- Places that can take a record

template <class T>
bool fill(T** place, void* record) {
  if (*place) return false;
  *place = static_cast<T*>(record);
  return true;
}

uint8_t annotation_kind(uint16_t type) {
  return type == OBJ_SEQFEAT    ? ANNOT_FTABLE
         : is_alignment(type)   ? ANNOT_ALIGN
         : type == OBJ_SEQGRAPH ? ANNOT_GRAPH
                                : 0;
}

bool attach_to_annotation(SeqAnnot* annotation, uint16_t type, void* record) {
  const uint8_t kind = annotation_kind(type);
  if (kind == 0 || (annotation->type != 0 && annotation->type != kind)) return false;
  annotation->type = kind;
  append_items(type, &annotation->data, record);
  return true;
}

bool attach_to_annotations(SeqAnnot** annotations, uint16_t type, void* record) {
  if (type == OBJ_SEQANNOT) {
    append_items(type, annotations, record);
    return true;
  }
  const uint8_t kind = annotation_kind(type);
  if (kind == 0) return false;
  SeqAnnot** link = annotations;
  while (*link && (*link)->type != kind) link = &(*link)->next;
  if (!*link) *link = SeqAnnotNew();
  return attach_to_annotation(*link, type, record);
}

bool attach_to_descriptors(SeqDescr** descriptors, uint16_t type, void* record) {
  if (is_publication(type)) {
    record = descriptor_of(static_cast<Pub*>(record));
  } else if (type != OBJ_SEQDESC) {
    return false;
  }
  append_items(OBJ_SEQDESC, descriptors, record);
  return true;
}

// A sequence or set gets an entry when it has none, and its parent is noted.
bool attach_entry(void** link, uint16_t type, void* record, uint16_t parent_type, void* parent) {
  auto* entry = static_cast<SeqEntry*>(record);
  if (type != OBJ_SEQENTRY) {
    const ObjMgrData* known = ObjMgrFindByData(ObjMgrGet(), record);
    if (!known) {
      post_error("Gather", SEV_ERROR, 0, 0, "AttachDataProc: Not entity for Bioseq(Set)");
      return false;
    }
    entry = static_cast<SeqEntry*>(known->choice);
    if (!entry) {
      entry = SeqEntryNew();
      entry->choice = type == OBJ_BIOSEQ ? ENTRY_SEQ : ENTRY_SET;
      entry->data.pointer_value = record;
    }
  }
  insert_items(OBJ_SEQENTRY, link, entry);
  return SeqMgrLinkSeqEntry(entry, parent_type, parent);
}

bool append_entry(SeqEntry** members, uint16_t type, void* record, uint16_t parent_type,
                  void* parent) {
  while (*members) members = &(*members)->next;
  return attach_entry(reinterpret_cast<void**>(members), type, record, parent_type, parent);
}

bool attach_citation(SubmitBlock* block, uint16_t type, void* record) {
  auto* publication = static_cast<Pub*>(record);
  if (!is_publication(type) || publication->choice != PUB_SUB || block->cit) return false;
  block->cit = static_cast<CitSub*>(std::exchange(publication->data.pointer_value, nullptr));
  Qel_MemFree(publication);
  return true;
}

// The record as a member of the set; null, and no change, when it doesn't fit. The members of a set
// may have to be of one kind.
Pub* member_for(const PubSet* set, uint16_t type, void* record) {
  const bool any_kind = !set || set->choice == PUB_GEN;
  const bool fits =
      any_kind || (is_publication(type) && static_cast<Pub*>(record)->choice == set->choice);
  return fits ? publication_of(type, record) : nullptr;
}

bool attach_to_citations(PubSet** set, uint16_t type, void* record) {
  Pub* publication = member_for(*set, type, record);
  if (!publication) return false;
  if (!*set) {
    *set = new_record<PubSet>();
    (*set)->choice = PUB_GEN;
  }
  append_items(OBJ_PUB, &(*set)->data.pointer_value, publication);
  return true;
}

bool attach_to_submission(SeqSubmit* submission, uint16_t type, void* record) {
  const auto holds = [&](uint8_t kind) {
    return submission->datatype == 0 || submission->datatype == kind;
  };
  if (type == OBJ_SUBMIT_BLOCK) return fill(&submission->sub, record);
  if (type == OBJ_SEQSUB_CONTACT) {
    if (!submission->sub) submission->sub = SubmitBlockNew();
    return fill(&submission->sub->contact, record);
  }
  if (is_publication(type)) {
    return submission->sub && attach_citation(submission->sub, type, record);
  }
  if (is_entry(type) && holds(SUBMIT_ENTRIES)) {
    auto** entries = reinterpret_cast<SeqEntry**>(&submission->data);
    if (!append_entry(entries, type, record, OBJ_SEQSUB, submission)) return false;
    submission->datatype = SUBMIT_ENTRIES;
    return true;
  }
  if (!holds(SUBMIT_ANNOTS)) return false;
  auto** annotations = reinterpret_cast<SeqAnnot**>(&submission->data);
  if (!attach_to_annotations(annotations, type, record)) return false;
  submission->datatype = SUBMIT_ANNOTS;
  return true;
}

bool insert_before(const GatherItemContext& target, uint16_t type, void* record) {
  if (!target.previous_link) return false;
  insert_items(type, target.previous_link, record);
  return true;
}

}  // namespace

bool attach_item(const GatherItemContext& target, uint16_t type, void* record) {
  void* const item = target.this_item;
  switch (target.this_type) {
    case OBJ_BIOSEQ: {
      auto* sequence = static_cast<Bioseq*>(item);
      if (is_entry(type)) {
        return target.parent_item && target.previous_link &&
               attach_entry(target.previous_link, type, record, target.parent_type,
                            target.parent_item);
      }
      if (type == OBJ_SEQHIST) return fill(&sequence->hist, record);
      return attach_to_descriptors(&sequence->descr, type, record) ||
             attach_to_annotations(&sequence->annot, type, record);
    }
    case OBJ_BIOSEQSET: {
      auto* set = static_cast<BioseqSet*>(item);
      if (is_entry(type)) return append_entry(&set->seq_set, type, record, OBJ_BIOSEQSET, set);
      return attach_to_descriptors(&set->descr, type, record) ||
             attach_to_annotations(&set->annot, type, record);
    }
    case OBJ_SEQDESC:
      if (is_publication(type) && target.previous_link) {
        return insert_before(target, OBJ_SEQDESC, descriptor_of(static_cast<Pub*>(record)));
      }
      return type == OBJ_SEQDESC && insert_before(target, type, record);
    case OBJ_SEQANNOT: {
      auto* annotation = static_cast<SeqAnnot*>(item);
      if (type == OBJ_SEQANNOT) return insert_before(target, type, record);
      if (type != OBJ_ANNOTDESC) return attach_to_annotation(annotation, type, record);
      append_items(type, &annotation->desc, record);
      return true;
    }
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT: {
      auto* feature = static_cast<SeqFeat*>(item);
      if (type == OBJ_SEQFEAT) return insert_before(target, type, record);
      if (type != OBJ_SEQLOC) return attach_to_citations(&feature->cit, type, record);
      SeqLocFree(std::exchange(feature->location, static_cast<SeqLoc*>(record)));
      return true;
    }
    case OBJ_SEQALIGN:
    case OBJ_SEQHIST_ALIGN:
      return is_alignment(type) && insert_before(target, type, record);
    case OBJ_ANNOTDESC:
    case OBJ_SEQGRAPH:
      return type == target.this_type && insert_before(target, type, record);
    case OBJ_SEQSUB:
      return attach_to_submission(static_cast<SeqSubmit*>(item), type, record);
    case OBJ_SUBMIT_BLOCK: {
      auto* block = static_cast<SubmitBlock*>(item);
      if (type == OBJ_SEQSUB_CONTACT) return fill(&block->contact, record);
      return attach_citation(block, type, record);
    }
    case OBJ_PUB_SET: {
      auto* set = static_cast<PubSet*>(item);
      return attach_to_citations(&set, type, record);
    }
    case OBJ_PUB:
    case OBJ_SEQFEAT_CIT: {
      if (!target.previous_link) return false;
      const bool in_set = target.parent_type == OBJ_PUB_SET;
      Pub* publication =
          member_for(in_set ? static_cast<PubSet*>(target.parent_item) : nullptr, type, record);
      return publication && insert_before(target, OBJ_PUB, publication);
    }
    default:
      return false;
  }
}

}  // namespace quorl
