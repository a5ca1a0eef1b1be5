// Lists of ValNode: building, searching, sorting, comparing and freeing them.
//
// A list is a pointer to its first node, null when it is empty. Appending walks to the end: build
// long lists with ListBuilder (record.h).
#pragma once

#include "runtime/types.h"

namespace quorl {

// A cleared node, appended at the end of the list that `list` belongs to, or alone for null.
ValNode* ValNodeNew(ValNode* list);

// The functions with a `head` append to *head, and set it when the list was empty. A null `head`
// gives a node that stands alone. Each returns the new node.
ValNode* ValNodeAdd(ValNode** head);
ValNode* ValNodeAddStr(ValNode** head, int choice, char* text);         // takes the text over
ValNode* ValNodeCopyStr(ValNode** head, int choice, const char* text);  // null text: no node
ValNode* ValNodeAddInt(ValNode** head, int choice, int32_t value);
ValNode* ValNodeAddBigInt(ValNode** head, int choice, int64_t value);
ValNode* ValNodeAddBoolean(ValNode** head, int choice, bool value);
ValNode* ValNodeAddFloat(ValNode** head, int choice, double value);
ValNode* ValNodeAddPointer(ValNode** head, int choice, void* pointer);
ValNode* ValNodeAddFunction(ValNode** head, int choice, void (*function)());

// Appends a whole chain, and returns the head of the list.
ValNode* ValNodeLink(ValNode** head, ValNode* chain);

ValNode* ValNodeFree(ValNode* list);      // the nodes alone; null, for assigning back
ValNode* ValNodeFreeData(ValNode* list);  // also the blocks that their pointers own

int32_t ValNodeLen(const ValNode* list);

// The next node of a choice after `current`, or from the start when that is null. A negative choice
// matches every node.
ValNode* ValNodeFindNext(ValNode* list, ValNode* current, int choice);

// Unlinks the first node, or all nodes, of a choice.
ValNode* ValNodeExtract(ValNode** head, int choice);
ValNode* ValNodeExtractList(ValNode** head, int choice);

// Copies of the nodes, which share the data of the original.
ValNode* ValNodeCopyPtr(const ValNode* list);

// All texts of a list in one new text; null when there is nothing in them.
char* ValNodeMergeStrs(const ValNode* list);

// Comparisons get the addresses of two node pointers, and return less than, equal to or more than
// 0.
using ValNodeCompareProc = int (*)(ValNode* const* a, ValNode* const* b);
using ValNodeFreeProc = ValNode* (*)(ValNode* node);

// Sorts by the system's heap sort, which decides the order of equal nodes, and returns the new
// head.
ValNode* ValNodeSort(ValNode* list, ValNodeCompareProc compare);
int SortByIntvalue(ValNode* const* a, ValNode* const* b);   // a comparison: by the integers
int SortVnpByString(ValNode* const* a, ValNode* const* b);  // by the texts, whatever their case

// Leaves the first of each run of equal neighbours, and frees the others.
void ValNodeUnique(ValNode** head, ValNodeCompareProc compare, ValNodeFreeProc free_node);
ValNode* UniqueValNode(ValNode* list);     // of texts, whatever their case; frees them, too
ValNode* UniqueIntValNode(ValNode* list);  // of integers

// Puts a node into a sorted list, behind its equals; at the end without a comparison.
void ValNodeInsert(ValNode** head, ValNode* node, ValNodeCompareProc compare);

// Unlinks and frees the nodes that `is_unwanted` chooses; without `free_node`, not their data.
void ValNodePurge(ValNode** head, bool (*is_unwanted)(ValNode* node), ValNodeFreeProc free_node);

// Compares two lists node by node; the shorter of two that agree comes first.
int ValNodeCompare(ValNode* a, ValNode* b, ValNodeCompareProc compare);

}  // namespace quorl
