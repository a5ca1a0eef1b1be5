/*
 * Links nodes both ways, so that one can be added or removed without a search. A new node starts
 * as a ring of one that points to itself, and insertion joins it to an existing ring. Sorting
 * opens the ring, reorders the node pointers in a vector and links them anew; the result stays
 * closed only if the list was a ring before.
 */
#include "runtime/lists/ring_list.h"

#include <algorithm>
#include <vector>

#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

RingNode* new_ring(void* data) {
  auto* node = new_record<RingNode>();
  node->data = data;
  node->prev = node->next = node;
  return node;
}

}  // namespace

RingNode* ListInsert(void* data, RingNode* node) {
  if (!data) return nullptr;
  RingNode* added = new_ring(data);
  if (node) {
    added->prev = node;
    added->next = node->next;
    // Needs the old node->next, so it comes before the next line. The node must have a successor,
    // which in a ring of one is itself.
    node->next->prev = added;
    node->next = added;
  }
  return added;
}

RingNode* ListInsertPrev(void* data, RingNode* node) {
  if (!node) return ListInsert(data, nullptr);
  ListInsert(data, node->prev);
  return node;
}

RingNode* ListDelete(RingNode* node) {
  if (!node) return nullptr;
  RingNode* prev = node->prev;
  RingNode* next = node->next;
  const bool alone = next == node;
  Qel_MemFree(node);
  if (alone) return nullptr;
  if (prev) prev->next = next;
  if (next) next->prev = prev;
  return next ? next : prev;
}

RingNode* ListGetNext(RingNode* node) { return node ? node->next : nullptr; }

void ListSwapAdj(RingNode* node, RingNode* next) {
  if (node->next != next || next->prev != node) return;
  if (node->prev) node->prev->next = next;
  if (next->next) next->next->prev = node;
  next->prev = node->prev;
  node->next = next->next;
  next->next = node;
  node->prev = next;
}

void ListBreakRing(RingNode* node) {
  if (!node || !node->prev) return;
  node->prev->next = nullptr;
  node->prev = nullptr;
}

void ListConnectRing(RingNode* node) {
  if (!node) return;
  // Walks from the first node to the last. In a ring that is closed already it stops before coming
  // round, and nothing changes.
  RingNode* last = node;
  while (last->next && last->next != node) last = last->next;
  last->next = node;
  node->prev = last;
}

RingNode* ListSort(RingNode* node, int (*compare)(RingNode* a, RingNode* b), int order) {
  if (!node) return nullptr;
  const bool is_ring = node->prev != nullptr;
  ListBreakRing(node);
  std::vector<RingNode*> nodes;
  for (RingNode& entry : each(node)) nodes.push_back(&entry);
  // Equal nodes keep their order in either direction; any other value of order leaves the list as
  // it was.
  std::stable_sort(nodes.begin(), nodes.end(), [=](RingNode* a, RingNode* b) {
    if (order == kAscending) return compare(a, b) < 0;
    return order == kDescending && compare(a, b) > 0;
  });
  for (size_t i = 0; i < nodes.size(); ++i) {
    RingNode* next = nodes[(i + 1) % nodes.size()];
    nodes[i]->next = next;
    next->prev = nodes[i];
  }
  if (!is_ring) ListBreakRing(nodes.front());
  return nodes.front();
}

RingNode* ListStrCopy(RingNode* node) {
  if (!node) return nullptr;
  RingNode* first = nullptr;
  RingNode* last = nullptr;
  const RingNode* from = node;
  do {
    last = ListInsert(Qel_StringSave(static_cast<const char*>(from->data)), last);
    if (!first) first = last;
    from = from->next;
  } while (from && from != node);
  return first;
}

void ListStrDel(RingNode* node) {
  // At the end of a linear list ListDelete turns back to prev, so the nodes before the given one
  // are freed as well.
  while (node) {
    Qel_MemFree(node->data);
    node = ListDelete(node);
  }
}

}  // namespace quorl
