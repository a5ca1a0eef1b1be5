#include "seqaccess/gather/delete_marked.h"

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature.h"
#include "objects/graph.h"
#include "objects/sequence.h"
#include "objmgr/entity_ids.h"
#include "seqaccess/features/index.h"

namespace quorl {

namespace {

constexpr uint8_t kClassThatMayBeEmpty = 254;

template <class Item>
IndexBlock* own_block(Item* item) {
  return &item->index;
}
IndexBlock* block_of_entry(SeqEntry* entry) {
  return entry->choice == ENTRY_SEQ ? own_block(static_cast<Bioseq*>(entry->data.pointer_value))
                                    : own_block(static_cast<BioseqSet*>(entry->data.pointer_value));
}
IndexBlock* block_of_descriptor(SeqDescr* descriptor) { return index_of(descriptor); }

// Frees the marked nodes, and those that `is_empty` finds to have nothing left. The others learn
// which link points to them now.
template <class Node, class IsEmpty>
void clean(Node** link, IndexBlock* block_of(Node*), Node* free(Node*), IsEmpty is_empty) {
  while (Node* node = *link) {
    IndexBlock* block = block_of(node);
    if ((block && block->delete_mark) || is_empty(node)) {
      *link = node->next;
      node->next = nullptr;
      free(node);
    } else {
      if (block) block->previous_link = reinterpret_cast<void**>(link);
      link = &node->next;
    }
  }
}

bool never(const void*) { return false; }

template <class Item>
void clean_items(void*& list, Item* free(Item*)) {
  clean(reinterpret_cast<Item**>(&list), own_block<Item>, free, never);
}

bool is_empty_annotation(SeqAnnot* annotation) {
  switch (annotation->type) {
    case ANNOT_FTABLE:
      clean_items(annotation->data, SeqFeatFree);
      break;
    case ANNOT_ALIGN:
      clean_items(annotation->data, SeqAlignFree);
      break;
    case ANNOT_GRAPH:
      clean_items(annotation->data, SeqGraphFree);
      break;
    default:
      break;
  }
  return !annotation->data;
}

template <class Record>
void clean_contents(Record* record) {
  clean(&record->descr, block_of_descriptor, SeqDescFree, never);
  clean(&record->annot, own_block<SeqAnnot>, SeqAnnotFree, is_empty_annotation);
}

bool is_empty_entry(SeqEntry* entry) {
  if (entry->choice == ENTRY_SEQ) {
    clean_contents(static_cast<Bioseq*>(entry->data.pointer_value));
    return false;
  }
  auto* set = static_cast<BioseqSet*>(entry->data.pointer_value);
  clean_contents(set);
  clean(&set->seq_set, block_of_entry, SeqEntryFree, is_empty_entry);
  return !set->seq_set && set->class_ != kClassThatMayBeEmpty;
}

}  // namespace

bool DeleteMarkedObjects(uint16_t entity, uint16_t type, void* data) {
  if (entity != 0) {
    const ObjMgrData* record = ObjMgrGetData(entity);
    if (!record) return false;
    type = record->choice ? uint16_t{OBJ_SEQENTRY} : record->datatype;
    data = record->choice ? record->choice : record->dataptr;
  }
  if (!data) return false;
  SeqEntry* top = nullptr;
  SeqEntry** entries = &top;
  switch (type) {
    case OBJ_SEQENTRY:
      top = static_cast<SeqEntry*>(data);
      break;
    case OBJ_BIOSEQ:
      top = static_cast<Bioseq*>(data)->entry;
      break;
    case OBJ_BIOSEQSET:
      top = static_cast<BioseqSet*>(data)->entry;
      break;
    case OBJ_SEQSUB: {
      auto* submission = static_cast<SeqSubmit*>(data);
      if (submission->index.delete_mark) {
        SeqSubmitFree(submission);
        return true;
      }
      if (submission->datatype == SUBMIT_ENTRIES) {
        entries = reinterpret_cast<SeqEntry**>(&submission->data);
      }
      break;
    }
    default:
      break;
  }
  if (!*entries) return false;
  SeqMgrClearFeatureIndexes(entity, data);
  clean(entries, block_of_entry, SeqEntryFree, is_empty_entry);
  if (top) block_of_entry(top)->previous_link = nullptr;  // nothing but this function points to it
  return true;
}

}  // namespace quorl
