/*
 * Keeps numbered items as a chain of nodes behind a head, so item n is n steps from the head. An
 * item is put in or taken out by changing the node before it, which for item 1 is the head, so the
 * caller's pointer to the list stays valid. Stored bytes go through Qel_WriteToNode, which gives
 * each item its own copy.
 */
#include "runtime/lists/node_list.h"

#include <utility>

#include "runtime/lists/value_node.h"
#include "runtime/memory.h"

namespace quorl {

namespace {

// Leaves the item empty when there is nothing to store.
bool Qel_WriteToNode(ValNode* node, const void* data, size_t length) {
  if (!node) return false;
  // The old copy goes first, so the data must not lie in it.
  Qel_MemFree(node->data.pointer_value);
  node->data.pointer_value = data ? Qel_MemDup(data, length) : nullptr;
  return node->data.pointer_value != nullptr;
}

// The node before an item, which may be the head.
ValNode* find_previous(ValNode* head, int16_t item) {
  return item == 1 ? head : NodeListFind(head, static_cast<int16_t>(item - 1), false);
}

}  // namespace

ValNode* NodeListNew() { return ValNodeNew(nullptr); }

ValNode* NodeListFree(ValNode* head) { return ValNodeFreeData(head); }

int16_t NodeListLen(const ValNode* head) {
  return static_cast<int16_t>(head ? ValNodeLen(head->next) : 0);
}

ValNode* NodeListFind(ValNode* head, int16_t item, bool extend) {
  if (!head || item < 1) return nullptr;
  ValNode* node = head;
  // One step leads from the head to item 1. When extending, ValNodeNew gets the last node and so
  // appends right behind it.
  for (int i = 0; i < item; ++i) {
    if (!node->next && !extend) return nullptr;
    node = node->next ? node->next : ValNodeNew(node);
  }
  return node;
}

bool NodeListRead(ValNode* head, int16_t item, void* buffer, size_t length) {
  if (!head || !buffer || item < 1) return false;
  const ValNode* node = NodeListFind(head, item, false);
  if (!node || !node->data.pointer_value) {
    Qel_MemFill(buffer, 0, length);
    return false;
  }
  Qel_MemCopy(buffer, node->data.pointer_value, length);
  return true;
}

bool NodeListWrite(ValNode* head, int16_t item, const void* data, size_t length) {
  return head && data && Qel_WriteToNode(NodeListFind(head, item, true), data, length);
}

bool NodeListAppend(ValNode* head, const void* data, size_t length) {
  return head && data && Qel_WriteToNode(ValNodeNew(head), data, length);
}

bool NodeListInsert(ValNode* head, int16_t item, const void* data, size_t length) {
  if (!head || !data || item < 1) return false;
  // The item may be one past the end: with two items, 3 appends, but 4 fails since there is no
  // item 3.
  ValNode* previous = find_previous(head, item);
  if (!previous) return false;
  ValNode* node = ValNodeNew(nullptr);
  node->next = std::exchange(previous->next, node);
  return Qel_WriteToNode(node, data, length);
}

bool NodeListReplace(ValNode* head, int16_t item, const void* data, size_t length) {
  return head && data && Qel_WriteToNode(NodeListFind(head, item, false), data, length);
}

bool NodeListDelete(ValNode* head, int16_t item) {
  if (!head || item < 1) return false;
  ValNode* previous = find_previous(head, item);
  if (!previous || !previous->next) return false;
  ValNode* node = previous->next;
  // Cut off from its successors, the node is freed alone; otherwise ValNodeFreeData would free the
  // rest of the chain.
  previous->next = std::exchange(node->next, nullptr);
  ValNodeFreeData(node);
  return true;
}

}  // namespace quorl
