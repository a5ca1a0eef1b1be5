// The lists that items stand in, whatever their type: changing them through the link that points to
// an item (GatherItemContext::previous_link).
#pragma once

#include <cstdint>
#include <utility>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/graph.h"
#include "objects/registry_hooks.h"

namespace quorl {

// Where a node of a list keeps its link to the next one; null for items that stand alone. Sequences
// and sets are linked through their entry.
inline void** next_link(uint16_t type, void* node) {
  const auto link = [](auto*& next) { return reinterpret_cast<void**>(&next); };
  switch (type) {
    case OBJ_SEQANNOT:
      return link(static_cast<SeqAnnot*>(node)->next);
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT:
      return link(static_cast<SeqFeat*>(node)->next);
    case OBJ_SEQGRAPH:
      return link(static_cast<SeqGraph*>(node)->next);
    case OBJ_SEQALIGN:
    case OBJ_SEQHIST_ALIGN:
      return link(static_cast<SeqAlign*>(node)->next);
    case OBJ_SEQENTRY:
    case OBJ_BIOSEQ:
    case OBJ_BIOSEQSET:
    case OBJ_SEQDESC:
    case OBJ_ANNOTDESC:
    case OBJ_BIOSEQ_SEG:
    case OBJ_BIOSEQ_DELTA:
    case OBJ_PUB:
    case OBJ_SEQFEAT_CIT:
    case OBJ_PUB_SET:
    case OBJ_SEQLOC:
    case OBJ_SEQID:
      return link(static_cast<ValNode*>(node)->next);
    default:
      return nullptr;
  }
}

// Puts a list in front of the item that the link points to, which may be none.
inline void insert_items(uint16_t type, void** link, void* items) {
  void** end = next_link(type, items);
  while (*end) end = next_link(type, *end);
  *end = std::exchange(*link, items);
}

template <class Node>
void append_items(uint16_t type, Node** head, void* items) {
  auto** link = reinterpret_cast<void**>(head);
  while (*link) link = next_link(type, *link);
  insert_items(type, link, items);
}

}  // namespace quorl
