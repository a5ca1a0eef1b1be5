// Type trees as text dumps in the type-loading directory, for trees that are not built in.
#pragma once

#include "runtime/types.h"

namespace quorl {

struct AsnValueNode;

// What a dump holds, as three arrays that live until the program ends.
struct AsnTreeDump {
  AsnValueNode* value_nodes = nullptr;
  AsnType* type_nodes = nullptr;
  AsnModule* modules = nullptr;
};

// The dump `name`; without modules, after a message, when it is missing or unsound.
AsnTreeDump asn_read_tree_dump(const char* name);

}  // namespace quorl
