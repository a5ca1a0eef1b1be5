// Doubly linked lists of pointers that are closed to a ring.
//
// A ring that ListBreakRing has opened is a linear list: its first node has no `prev`, its last no
// `next`. The data belong to the caller, except for the texts of ListStrCopy and ListStrDel.
#pragma once

namespace quorl {

struct RingNode {
  void* data;
  RingNode* prev;
  RingNode* next;
};

RingNode* ListInsert(void* data, RingNode* node);      // after the node; the new one
RingNode* ListInsertPrev(void* data, RingNode* node);  // before the node, which it returns
// Frees the node, and returns its successor, or the last node that is left of a linear list.
RingNode* ListDelete(RingNode* node);
RingNode* ListGetNext(RingNode* node);
void ListSwapAdj(RingNode* node, RingNode* next);  // neighbours in a linear list
void ListBreakRing(RingNode* node);                // before the node
void ListConnectRing(RingNode* node);

enum : int { kAscending = 0, kDescending = 1 };
RingNode* ListSort(RingNode* node, int (*compare)(RingNode* a, RingNode* b), int order);

RingNode* ListStrCopy(RingNode* node);
void ListStrDel(RingNode* node);

}  // namespace quorl
