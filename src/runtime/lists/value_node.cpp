/*
 * Builds and changes singly linked chains, often through the address of the link that leads to a
 * node, so that the first node needs no special case. Appending goes through ValNodeNew, which
 * walks to the end, so each addition costs more the longer the list is. Functions that take out a
 * single node clear its next before handing it on, because ValNodeFree and ValNodeFreeData follow
 * next to the end of the chain.
 */
#include "runtime/lists/value_node.h"

#include <utility>
#include <vector>

#include "runtime/lists/free_where.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

ValNode* last_node(ValNode* list) {
  while (list->next) list = list->next;
  return list;
}

ValNode* add_node(ValNode** head, int choice) {
  ValNode* node = ValNodeAdd(head);
  // Only the low 8 bits are kept, so 256 becomes 0; the searches below narrow their argument the
  // same way.
  node->choice = static_cast<uint8_t>(choice);
  return node;
}

}  // namespace

ValNode* ValNodeNew(ValNode* list) {
  ValNode* node = new_record<ValNode>();
  if (list) last_node(list)->next = node;
  return node;
}

ValNode* ValNodeAdd(ValNode** head) {
  if (!head) return ValNodeNew(nullptr);
  ValNode* node = ValNodeNew(*head);
  if (!*head) *head = node;
  return node;
}

ValNode* ValNodeAddStr(ValNode** head, int choice, char* text) {
  return text ? ValNodeAddPointer(head, choice, text) : nullptr;
}

ValNode* ValNodeCopyStr(ValNode** head, int choice, const char* text) {
  return ValNodeAddStr(head, choice, Qel_StringSave(text));
}

ValNode* ValNodeAddInt(ValNode** head, int choice, int32_t value) {
  ValNode* node = add_node(head, choice);
  node->data.int_value = value;
  return node;
}

ValNode* ValNodeAddBigInt(ValNode** head, int choice, int64_t value) {
  ValNode* node = add_node(head, choice);
  node->data.bigint_value = value;
  return node;
}

ValNode* ValNodeAddBoolean(ValNode** head, int choice, bool value) {
  ValNode* node = add_node(head, choice);
  node->data.bool_value = value;
  return node;
}

ValNode* ValNodeAddFloat(ValNode** head, int choice, double value) {
  ValNode* node = add_node(head, choice);
  node->data.real_value = value;
  return node;
}

ValNode* ValNodeAddPointer(ValNode** head, int choice, void* pointer) {
  ValNode* node = add_node(head, choice);
  node->data.pointer_value = pointer;
  return node;
}

ValNode* ValNodeAddFunction(ValNode** head, int choice, void (*function)()) {
  ValNode* node = add_node(head, choice);
  node->data.function_value = function;
  return node;
}

ValNode* ValNodeLink(ValNode** head, ValNode* chain) {
  if (!head) return chain;
  if (*head) {
    last_node(*head)->next = chain;
  } else {
    *head = chain;
  }
  return *head;
}

ValNode* ValNodeFree(ValNode* list) {
  // The body frees the node it stands on, so each() must have read next before.
  for (ValNode& node : each(list)) Qel_MemFree(&node);
  return nullptr;
}

ValNode* ValNodeFreeData(ValNode* list) {
  for (ValNode& node : each(list)) {
    // Frees the pointer whatever the node holds, so no node of the list may carry a number or
    // borrowed data.
    Qel_MemFree(node.data.pointer_value);
    Qel_MemFree(&node);
  }
  return nullptr;
}

int32_t ValNodeLen(const ValNode* list) {
  int32_t length = 0;
  for (; list; list = list->next) ++length;
  return length;
}

ValNode* ValNodeFindNext(ValNode* list, ValNode* current, int choice) {
  if (!list) return nullptr;
  ValNode* node = current ? current->next : list;
  if (choice < 0) return node;
  while (node && node->choice != static_cast<uint8_t>(choice)) node = node->next;
  return node;
}

ValNode* ValNodeExtract(ValNode** head, int choice) {
  for (ValNode** link = head; *link; link = &(*link)->next) {
    if ((*link)->choice != static_cast<uint8_t>(choice)) continue;
    ValNode* node = *link;
    *link = std::exchange(node->next, nullptr);
    return node;
  }
  return nullptr;
}

ValNode* ValNodeExtractList(ValNode** head, int choice) {
  ValNode* extracted = nullptr;
  // The address of the last link of the extracted list, so that nodes are appended in their old
  // order without a walk.
  ValNode** end = &extracted;
  for (ValNode** link = head; *link;) {
    if ((*link)->choice == static_cast<uint8_t>(choice)) {
      *end = *link;
      *link = std::exchange((*end)->next, nullptr);
      end = &(*end)->next;
    } else {
      link = &(*link)->next;
    }
  }
  return extracted;
}

ValNode* ValNodeCopyPtr(const ValNode* list) {
  ListBuilder<ValNodeFree> copy;
  for (const ValNode& node : each(list)) {
    ValNode* twin = copy.add(node.choice, nullptr);
    twin->extended = node.extended;
    // Pointers are copied as they are, so free the copy with ValNodeFree; ValNodeFreeData would
    // free blocks that the original still uses.
    twin->data = node.data;
  }
  return copy.release();
}

char* ValNodeMergeStrs(const ValNode* list) {
  size_t length = 0;
  for (const ValNode& node : each(list)) {
    length += Qel_StringLen(static_cast<const char*>(node.data.pointer_value));
  }
  if (length == 0) return nullptr;
  char* merged = new_array<char>(length + 2);
  char* end = merged;
  for (const ValNode& node : each(list)) {
    end = Qel_StringMove(end, static_cast<const char*>(node.data.pointer_value));
  }
  return merged;
}

ValNode* ValNodeSort(ValNode* list, ValNodeCompareProc compare) {
  std::vector<ValNode*> nodes;
  for (ValNode& node : each(list)) nodes.push_back(&node);
  // The comparison gets addresses of places in the vector, not of links in the chain, so it must
  // go by the nodes alone.
  heap_sort(nodes, [compare](ValNode* const& a, ValNode* const& b) { return compare(&a, &b); });

  ValNode* sorted = nullptr;
  ValNode** link = &sorted;
  for (ValNode* node : nodes) {
    *link = node;
    // The old next is overwritten in the following round, and the last node's after the loop, or
    // it could lead back into the chain.
    link = &node->next;
  }
  *link = nullptr;
  return sorted;
}

void ValNodeUnique(ValNode** head, ValNodeCompareProc compare, ValNodeFreeProc free_node) {
  if (!head || !compare || !free_node) return;
  ValNode* current = *head;
  // Compares neighbours only: 1 1 2 1 becomes 1 2 1, so equal nodes must be adjacent, as after
  // sorting. After a removal current stays, to be compared with its new neighbour.
  while (current && current->next) {
    if (compare(&current, &current->next) != 0) {
      current = current->next;
    } else {
      ValNode* duplicate = current->next;
      current->next = std::exchange(duplicate->next, nullptr);
      free_node(duplicate);
    }
  }
}

void ValNodeInsert(ValNode** head, ValNode* node, ValNodeCompareProc compare) {
  if (!head || !node) return;
  if (!*head || !compare) {
    ValNodeLink(head, node);
    return;
  }
  ValNode** link = head;
  while (*link && compare(link, &node) <= 0) link = &(*link)->next;
  node->next = *link;
  *link = node;
}

void ValNodePurge(ValNode** head, bool (*is_unwanted)(ValNode* node), ValNodeFreeProc free_node) {
  if (!head || !is_unwanted) return;
  // free_where clears next before it frees, so ValNodeFree takes just that node and not the rest.
  free_where(
      head, [=](ValNode& node) { return is_unwanted(&node); }, free_node ? free_node : ValNodeFree);
}

int SortByIntvalue(ValNode* const* a, ValNode* const* b) {
  const int32_t one = (*a)->data.int_value, other = (*b)->data.int_value;
  // A difference could overflow: for -2147483648 and 1 it doesn't fit in 32 bits.
  return one < other ? -1 : one > other;
}

int SortVnpByString(ValNode* const* a, ValNode* const* b) {
  const auto* one = static_cast<const char*>((*a)->data.pointer_value);
  const auto* other = static_cast<const char*>((*b)->data.pointer_value);
  return one && other ? Qel_StringICmp(one, other) : 0;
}

// SortVnpByString would not do here: for it a missing text equals any other, so a neighbour with a
// text could be freed as a duplicate.
ValNode* UniqueValNode(ValNode* list) {
  const auto compare = [](ValNode* const* a, ValNode* const* b) {
    return Qel_StringICmp(static_cast<const char*>((*a)->data.pointer_value),
                          static_cast<const char*>((*b)->data.pointer_value));
  };
  ValNodeUnique(&list, compare, ValNodeFreeData);
  return list;
}

ValNode* UniqueIntValNode(ValNode* list) {
  ValNodeUnique(&list, SortByIntvalue, ValNodeFree);
  return list;
}

int ValNodeCompare(ValNode* a, ValNode* b, ValNodeCompareProc compare) {
  if (!compare) return 0;
  for (; a && b; a = a->next, b = b->next) {
    if (const int order = compare(&a, &b); order != 0) return order;
  }
  // When both have ended this is 0, when only b has ended 1, and when only a has ended -1.
  return (a != nullptr) - (b != nullptr);
}

}  // namespace quorl
