// The few types that every folder shares: the universal list node and the value that it carries.
#pragma once

#include <cstdint>

namespace quorl {

// One value, of the kind that its holder knows. A cleared value reads 0, null or false in every
// member. List nodes and ASN.1 streams carry their values in it.
union DataValue {
  void* pointer_value;
  int32_t int_value;
  int64_t bigint_value;
  double real_value;
  bool bool_value;
  void (*function_value)();
};

// The universal singly linked list node. Lists of identifiers, locations, descriptors, texts and
// numbers are chains of it, and so is every choice record of the data model: there `choice` tells
// the alternative, counted from 1.
struct ValNode {
  uint8_t choice;    // the holder's tag for this node
  uint8_t extended;  // 1 when the node is the head of a larger record, as descriptors are
  DataValue data;
  ValNode* next;  // null at the end of the list
};

struct ByteStore;  // runtime/byte_store.h
struct AsnIo;      // runtime/asn/stream.h
struct AsnType;    // runtime/asn/type_tree.h
struct AsnModule;

}  // namespace quorl
