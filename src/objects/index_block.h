// What the object manager keeps inside the records themselves: the number of each item, its parent
// and the link that points to it. The data model only clears it. Sequences and sets learn of their
// parent when they are connected, all else comes from the object manager's visitors.
#pragma once

#include "runtime/types.h"

namespace quorl {

struct ObjMgrData;  // the object manager's record of one registered pointer

struct IndexBlock {
  uint16_t entity_id;
  uint16_t item_type;    // OBJ_...
  uint8_t subtype;       // by item type: representation, class, data kind, feature definition ...
  bool delete_mark;      // set by editing code: the item is to be removed
  uint16_t parent_type;  // 0 at the top
  uint32_t item_id;      // number within its type, from 1
  void* parent;
  void** previous_link;  // the link that points to this item
};

// The node of a descriptor list: a list node (`extended` is 1) with an index block behind it.
struct ObjValNode {
  ValNode node;
  IndexBlock index;
  void* scratch;  // free for code that works on lists of items; never written or freed here
};

// The index block of a descriptor, or null for a plain list node.
inline IndexBlock* index_of(ValNode* node) {
  return node && node->extended ? &reinterpret_cast<ObjValNode*>(node)->index : nullptr;
}
inline const IndexBlock* index_of(const ValNode* node) {
  return node && node->extended ? &reinterpret_cast<const ObjValNode*>(node)->index : nullptr;
}

}  // namespace quorl
