// Small containers of the core engine: lists of tagged pointers, growable arrays of integers, and
// the process-wide registry of genetic codes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorl {

void* QuorlMemDup(const void* source, size_t size);  // null for nothing to copy

struct ListNode {
  uint8_t choice;
  void* data;
  ListNode* next;
};

ListNode* ListNodeNew(ListNode* last);   // linked behind the chain's end when one is given
ListNode* ListNodeAdd(ListNode** head);  // appended; without a head it stands alone
ListNode* ListNodeAddPointer(ListNode** head, uint8_t choice, void* value);
ListNode* ListNodeCopyStr(ListNode** head, uint8_t choice, const char* text);
ListNode* ListNodeFree(ListNode* head);      // the nodes alone
ListNode* ListNodeFreeData(ListNode* head);  // the nodes and their data

struct DynamicUint4Array {
  uint32_t count;
  uint32_t capacity;
  uint32_t* values;
};

struct DynamicInt4Array {
  uint32_t count;
  uint32_t capacity;
  int32_t* values;
};

DynamicUint4Array* DynamicUint4ArrayNew();
DynamicUint4Array* DynamicUint4ArrayNewEx(uint32_t capacity);
DynamicUint4Array* DynamicUint4ArrayFree(DynamicUint4Array* array);
int16_t DynamicUint4Array_Append(DynamicUint4Array* array, uint32_t value);
DynamicUint4Array* DynamicUint4Array_Dup(const DynamicUint4Array* array);
int16_t DynamicUint4Array_Copy(DynamicUint4Array* dest, const DynamicUint4Array* source);
bool DynamicUint4Array_AreEqual(const DynamicUint4Array* a, const DynamicUint4Array* b);

DynamicInt4Array* DynamicInt4ArrayNew();
DynamicInt4Array* DynamicInt4ArrayFree(DynamicInt4Array* array);
int16_t DynamicInt4Array_Append(DynamicInt4Array* array, int32_t value);

// A genetic code: 64 zorvstdaa residues, the codons in T, C, A, G order.
struct SGenCodeNode {
  uint32_t code_id;
  uint8_t* table;  // owned
};

struct DynamicSGenCodeNodeArray {
  uint32_t count;
  uint32_t capacity;
  SGenCodeNode* nodes;  // sorted by code_id
};

DynamicSGenCodeNodeArray* DynamicSGenCodeNodeArrayNew();
DynamicSGenCodeNodeArray* DynamicSGenCodeNodeArrayFree(DynamicSGenCodeNodeArray* array);
// Keeps a copy of the table. The first table of a number stays.
int16_t DynamicSGenCodeNodeArray_Append(DynamicSGenCodeNodeArray* array, uint32_t code_id,
                                        const uint8_t* table);
const uint8_t* DynamicSGenCodeNodeArray_Find(const DynamicSGenCodeNodeArray* array,
                                             uint32_t code_id);

// The process-wide registry. Filled before search threads start, only read while they run.
void GenCodeSingletonInit();
void GenCodeSingletonFini();
int16_t GenCodeSingletonAdd(uint32_t code_id, const uint8_t* table);
const uint8_t* GenCodeSingletonFind(uint32_t code_id);  // null for a code that was not added

}  // namespace quorl
