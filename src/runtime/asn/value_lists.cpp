/*
 * Reads, writes and frees lists of single values, either as ValNodes or as a vector of numbers.
 * Both readers leave the brackets and identifiers to AsnReadList and supply only the step for one
 * element. A list must be freed with the `kind` it was read with, since that decides what its
 * nodes own.
 */
#include "runtime/asn/value_lists.h"

#include "runtime/asn/binary_reader.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/type_tree.h"
#include "runtime/byte_store.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"

namespace quorl {

bool AsnReadNumbers(AsnIo* stream, AsnType* set_type, std::vector<double>* numbers) {
  const bool all_at_once = (stream->mode & kAsnBinary) && !stream->explore_options;
  return AsnReadList(stream, nullptr, set_type, [&](AsnType* element) {
    DataValue value{};
    if (AsnReadVal(stream, element, &value) <= 0) return false;
    const bool is_real = AsnFindBaseIsa(element) == kAsnReal;
    numbers->push_back(is_real ? value.real_value : value.int_value);
    // AsnReadList still asks for the next identifier afterwards, so the end of the list is read in
    // the usual way.
    if (all_at_once) AsnBinReadNumbers(stream, numbers);
    return true;
  });
}

ValNode* AsnGenericBaseSeqOfAsnRead(AsnIo* stream, AsnModule* modules, AsnType* set_type, int kind,
                                    bool* error) {
  ValNode* list = nullptr;
  ValNode** tail = &list;
  const bool complete = AsnReadList(stream, modules, set_type, [&](AsnType* element) {
    *tail = new_record<ValNode>();
    // The node is linked before its value is read, so a failed read leaves it in the list to be
    // freed with the others.
    ValNode* node = *tail;
    tail = &node->next;
    return AsnReadVal(stream, element, kind == kAsnListNothing ? nullptr : &node->data) > 0;
  });
  if (error) *error = !complete;
  if (complete) return list;
  AsnGenericBaseSeqOfFree(list, kind);
  return nullptr;
}

bool AsnGenericBaseSeqOfAsnWrite(const ValNode* list, int kind, AsnIo* stream, AsnType* set_type,
                                 AsnType* element_type) {
  if (!list && (set_type->flags & kAsnOptional)) return true;
  if (!AsnOpenStruct(stream, set_type, list)) return false;
  for (const ValNode* node = list; node; node = node->next) {
    if (kind != kAsnListNothing && !AsnWrite(stream, element_type, &node->data)) return false;
  }
  return AsnCloseStruct(stream, set_type, list);
}

bool AsnGenericBaseSeqOfFree(ValNode* list, int kind) {
  if (kind == kAsnListString) {
    ValNodeFreeData(list);
    return true;
  }
  if (kind == kAsnListOctets) {
    // The stores go first, while the nodes that point to them still exist.
    for (ValNode& node : each(list)) Qel_BSFree(static_cast<ByteStore*>(node.data.pointer_value));
  }
  ValNodeFree(list);
  return true;
}

}  // namespace quorl
