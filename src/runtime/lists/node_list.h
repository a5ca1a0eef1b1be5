// Lists with numbered items, counted from 1, each a private copy of some bytes.
//
// The list is a chain of ValNode whose first node is a head without an item. The functions that
// change a list return false for arguments that they can't serve.
#pragma once

#include <cstddef>

#include "runtime/types.h"

namespace quorl {

ValNode* NodeListNew();
ValNode* NodeListFree(ValNode* head);
int16_t NodeListLen(const ValNode* head);

// The node of an item; `extend` appends empty items until it exists.
ValNode* NodeListFind(ValNode* head, int16_t item, bool extend);

// Copies an item, which has at least `length` bytes, or clears the buffer when there is none.
bool NodeListRead(ValNode* head, int16_t item, void* buffer, size_t length);

bool NodeListWrite(ValNode* head, int16_t item, const void* data, size_t length);  // extends
bool NodeListAppend(ValNode* head, const void* data, size_t length);
bool NodeListInsert(ValNode* head, int16_t item, const void* data, size_t length);
bool NodeListReplace(ValNode* head, int16_t item, const void* data, size_t length);
bool NodeListDelete(ValNode* head, int16_t item);

}  // namespace quorl
