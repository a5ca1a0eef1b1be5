// SEQUENCE OF and SET OF as linked lists: of records and of choices, through their field `next`,
// and of single values in ValNodes.
#pragma once

#include <vector>

#include "runtime/asn/element_io.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/types.h"

namespace quorl {

// How the nodes of a list of single values hold them.
enum AsnValueKind : int {
  kAsnListNothing = 0,
  kAsnListString = 1,   // pointer_value, owned
  kAsnListReal = 2,     // real_value
  kAsnListInteger = 3,  // int_value
  kAsnListBoolean = 4,  // bool_value
  kAsnListOctets = 5,   // pointer_value, an owned ByteStore
  kAsnListBigInt = 6,   // bigint_value
};

template <class T>
using AsnFree = T* (*)(T*);

// Reads a list whose identifier has been read. `read_element` gets the type of each element once it
// has been identified, and gives false to end the reading as failed.
template <class ReadElement>
bool AsnReadList(AsnIo* stream, AsnModule* modules, AsnType* set_type, ReadElement&& read_element) {
  if (AsnReadVal(stream, set_type, nullptr) <= 0) return false;
  while (AsnType* element = AsnReadId(stream, modules, set_type)) {
    if (element == set_type) return AsnReadVal(stream, set_type, nullptr) > 0;
    if (!read_element(element)) return false;
  }
  return false;
}

// Reads a list of INTEGER or REAL in the same way.
bool AsnReadNumbers(AsnIo* stream, AsnType* set_type, std::vector<double>* numbers);

template <class T>
bool AsnGenericUserSeqOfFree(T* list, AsnFree<T> element_free) {
  while (list) {
    T* next = list->next;
    element_free(list);
    list = next;
  }
  return true;
}

// Null with `error` false for an empty list, null with `error` true after a failure.
template <class T>
T* AsnGenericUserSeqOfAsnRead(AsnIo* stream, AsnModule* modules, AsnType* set_type, bool* error,
                              AsnReader<T> element_reader, AsnFree<T> element_free) {
  T* list = nullptr;
  T** tail = &list;
  const bool complete = AsnReadList(stream, modules, set_type, [&](AsnType* element) {
    *tail = element_reader(stream, element);
    if (!*tail) return false;
    tail = &(*tail)->next;
    return true;
  });
  if (error) *error = !complete;
  if (complete) return list;
  AsnGenericUserSeqOfFree(list, element_free);
  return nullptr;
}

// A null list writes nothing if the list is OPTIONAL, else an empty one.
template <class T>
bool AsnGenericUserSeqOfAsnWrite(const T* list, AsnWriter<T> element_writer, AsnIo* stream,
                                 AsnType* set_type, AsnType* element_type) {
  if (!list && (set_type->flags & kAsnOptional)) return true;
  if (!AsnOpenStruct(stream, set_type, list)) return false;
  for (const T* element = list; element; element = element->next) {
    if (!element_writer(element, stream, element_type)) return false;
  }
  return AsnCloseStruct(stream, set_type, list);
}

// The same for choices such as SeqId and SeqLoc.
inline ValNode* AsnGenericChoiceSeqOfAsnRead(AsnIo* stream, AsnModule* modules, AsnType* set_type,
                                             bool* error, AsnReader<ValNode> element_reader,
                                             AsnFree<ValNode> element_free) {
  return AsnGenericUserSeqOfAsnRead(stream, modules, set_type, error, element_reader, element_free);
}
inline bool AsnGenericChoiceSeqOfAsnWrite(const ValNode* list, AsnWriter<ValNode> element_writer,
                                          AsnIo* stream, AsnType* set_type, AsnType* element_type) {
  return AsnGenericUserSeqOfAsnWrite(list, element_writer, stream, set_type, element_type);
}
inline bool AsnGenericChoiceSeqOfFree(ValNode* list, AsnFree<ValNode> element_free) {
  return AsnGenericUserSeqOfFree(list, element_free);
}

// The same for single values; `kind` is an AsnValueKind.
ValNode* AsnGenericBaseSeqOfAsnRead(AsnIo* stream, AsnModule* modules, AsnType* set_type, int kind,
                                    bool* error);
bool AsnGenericBaseSeqOfAsnWrite(const ValNode* list, int kind, AsnIo* stream, AsnType* set_type,
                                 AsnType* element_type);
bool AsnGenericBaseSeqOfFree(ValNode* list, int kind);

}  // namespace quorl
