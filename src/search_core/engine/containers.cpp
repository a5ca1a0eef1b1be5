/*
 * Manages heap records in C style: constructors return a new record, destructors return null for
 * the caller to store, and appending grows storage on demand. Two shared templates, one for
 * creating and one for freeing, serve both integer arrays, and a third appends to them. Genetic
 * codes lie in an array sorted by number, so that adding and finding both use binary search. One
 * process-wide array of them is created by the first init or add and released by the fini call.
 * Nothing here locks it.
 */
#include "search_core/engine/containers.h"

#include <algorithm>
#include <cstring>

#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"

namespace quorl {
namespace {

constexpr uint32_t kInitialArrayCapacity = 8;
constexpr uint32_t kInitialCodeCapacity = 30;
// Appending a code reads this many bytes from the caller's table, so a table must have no fewer.
constexpr size_t kGeneticCodeSize = 64;

DynamicSGenCodeNodeArray* genetic_codes = nullptr;

// Makes room for one more element, doubling the capacity when it is used up.
template <class Element>
void make_room(Element*& elements, uint32_t count, uint32_t& capacity) {
  if (count < capacity) return;
  // A full array of 8 grows to 16. The lower bound of 1 lets an array of capacity 0 grow too,
  // which doubling alone would leave at 0.
  const uint32_t wanted = std::max(2 * capacity, 1u);
  elements = core_resize(elements, wanted);
  capacity = wanted;
}

// Sets no count: appending relies on core_new to deliver it as zero. The element type comes from
// the record's own pointer, so one template serves signed and unsigned values.
template <class Array>
Array* new_array_record(uint32_t capacity) {
  auto* array = core_new<Array>();
  array->values = core_array<std::remove_pointer_t<decltype(array->values)>>(capacity);
  array->capacity = capacity;
  return array;
}

template <class Array>
Array* free_array_record(Array* array) {
  if (array) __sfree(&array->values);
  __sfree(&array);
  return nullptr;
}

// Room is made first, because growing may move the values and changes the pointer that the next
// line writes through.
template <class Array, class Value>
int16_t append_value(Array* array, Value value) {
  make_room(array->values, array->count, array->capacity);
  array->values[array->count++] = value;
  return 0;
}

}  // namespace

void* QuorlMemDup(const void* source, size_t size) {
  return core_copy(static_cast<const uint8_t*>(source), size);
}

// `last` may be any node of the chain, since the walk goes on to its end. Passing the latest node
// instead of the first keeps that walk short.
ListNode* ListNodeNew(ListNode* last) {
  auto* node = core_new<ListNode>();
  if (last) {
    while (last->next) last = last->next;
    last->next = node;
  }
  return node;
}

// Returns the new node, not the head. An empty list gets it as its first node through `head`.
ListNode* ListNodeAdd(ListNode** head) {
  ListNode* node = ListNodeNew(head ? *head : nullptr);
  if (head && !*head) *head = node;
  return node;
}

ListNode* ListNodeAddPointer(ListNode** head, uint8_t choice, void* value) {
  ListNode* node = ListNodeAdd(head);
  node->choice = choice;
  node->data = value;
  return node;
}

// Unlike ListNodeAddPointer, this stores a copy of the text, which ListNodeFreeData releases. Null
// text adds no node.
ListNode* ListNodeCopyStr(ListNode** head, uint8_t choice, const char* text) {
  return text ? ListNodeAddPointer(head, choice, core_text(text)) : nullptr;
}

ListNode* ListNodeFree(ListNode* head) {
  while (head) {
    // Has to be read before the node that holds it is released.
    ListNode* next = head->next;
    __sfree(&head);
    head = next;
  }
  return nullptr;
}

// Each node's data must be a heap block of its own; two nodes that share one would release it
// twice.
ListNode* ListNodeFreeData(ListNode* head) {
  for (ListNode* node = head; node; node = node->next) __sfree(&node->data);
  return ListNodeFree(head);
}

DynamicUint4Array* DynamicUint4ArrayNew() { return DynamicUint4ArrayNewEx(kInitialArrayCapacity); }

DynamicUint4Array* DynamicUint4ArrayNewEx(uint32_t capacity) {
  return new_array_record<DynamicUint4Array>(capacity);
}

DynamicUint4Array* DynamicUint4ArrayFree(DynamicUint4Array* array) {
  return free_array_record(array);
}

int16_t DynamicUint4Array_Append(DynamicUint4Array* array, uint32_t value) {
  return append_value(array, value);
}

DynamicUint4Array* DynamicUint4Array_Dup(const DynamicUint4Array* array) {
  if (!array) return nullptr;
  DynamicUint4Array* copy = DynamicUint4ArrayNewEx(array->capacity);
  DynamicUint4Array_Copy(copy, array);
  return copy;
}

// Replaces the contents of `dest`. Room follows the source's capacity, not its count: 3 values in
// an array of 16 enlarge a `dest` of 8 to 16. A larger `dest` keeps its size.
int16_t DynamicUint4Array_Copy(DynamicUint4Array* dest, const DynamicUint4Array* source) {
  if (dest->capacity < source->capacity) {
    dest->values = core_resize(dest->values, source->capacity);
    dest->capacity = source->capacity;
  }
  std::copy_n(source->values, source->count, dest->values);
  dest->count = source->count;
  return 0;
}

// Capacities play no part; counts and values decide.
bool DynamicUint4Array_AreEqual(const DynamicUint4Array* a, const DynamicUint4Array* b) {
  return std::equal(a->values, a->values + a->count, b->values, b->values + b->count);
}

DynamicInt4Array* DynamicInt4ArrayNew() {
  return new_array_record<DynamicInt4Array>(kInitialArrayCapacity);
}

DynamicInt4Array* DynamicInt4ArrayFree(DynamicInt4Array* array) { return free_array_record(array); }

int16_t DynamicInt4Array_Append(DynamicInt4Array* array, int32_t value) {
  return append_value(array, value);
}

DynamicSGenCodeNodeArray* DynamicSGenCodeNodeArrayNew() {
  auto* array = core_new<DynamicSGenCodeNodeArray>();
  array->nodes = core_array<SGenCodeNode>(kInitialCodeCapacity);
  array->capacity = kInitialCodeCapacity;
  return array;
}

DynamicSGenCodeNodeArray* DynamicSGenCodeNodeArrayFree(DynamicSGenCodeNodeArray* array) {
  if (!array) return nullptr;
  for (uint32_t i = 0; i < array->count; ++i) __sfree(&array->nodes[i].table);
  __sfree(&array->nodes);
  __sfree(&array);
  return nullptr;
}

int16_t DynamicSGenCodeNodeArray_Append(DynamicSGenCodeNodeArray* array, uint32_t code_id,
                                        const uint8_t* table) {
  if (!table) return kStatusInvalidArgument;
  SGenCodeNode* end = array->nodes + array->count;
  SGenCodeNode* place =
      std::lower_bound(array->nodes, end, code_id,
                       [](const SGenCodeNode& node, uint32_t id) { return node.code_id < id; });
  // Returns before anything is copied, so 0 does not tell whether this table was stored.
  if (place != end && place->code_id == code_id) return 0;

  // Growing may move the nodes, so the place is kept as an index. Adding 2 to codes 1 and 4 gives
  // index 1: code 4 moves to slot 2, and code 2 takes slot 1.
  const ptrdiff_t index = place - array->nodes;
  uint8_t* copy = core_copy(table, kGeneticCodeSize);
  make_room(array->nodes, array->count, array->capacity);
  place = array->nodes + index;
  std::move_backward(place, array->nodes + array->count, array->nodes + array->count + 1);
  *place = {code_id, copy};
  ++array->count;
  return 0;
}

// The table stays the array's property and lasts until the array is freed. Later additions move
// only the nodes, not the tables they point to.
const uint8_t* DynamicSGenCodeNodeArray_Find(const DynamicSGenCodeNodeArray* array,
                                             uint32_t code_id) {
  const SGenCodeNode* end = array->nodes + array->count;
  const SGenCodeNode* place =
      std::lower_bound(static_cast<const SGenCodeNode*>(array->nodes), end, code_id,
                       [](const SGenCodeNode& node, uint32_t id) { return node.code_id < id; });
  return place != end && place->code_id == code_id ? place->table : nullptr;
}

// May be called again: codes already registered stay.
void GenCodeSingletonInit() {
  if (!genetic_codes) genetic_codes = DynamicSGenCodeNodeArrayNew();
}

// Ends the life of tables handed out by GenCodeSingletonFind. The pointer becomes null, so a later
// init or add starts an empty registry.
void GenCodeSingletonFini() { genetic_codes = DynamicSGenCodeNodeArrayFree(genetic_codes); }

int16_t GenCodeSingletonAdd(uint32_t code_id, const uint8_t* table) {
  GenCodeSingletonInit();
  return DynamicSGenCodeNodeArray_Append(genetic_codes, code_id, table);
}

const uint8_t* GenCodeSingletonFind(uint32_t code_id) {
  return genetic_codes ? DynamicSGenCodeNodeArray_Find(genetic_codes, code_id) : nullptr;
}

}  // namespace quorl
