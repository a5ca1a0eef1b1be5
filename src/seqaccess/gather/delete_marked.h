// Removing the items whose index block carries the delete mark.
#pragma once

#include <cstdint>

namespace quorl {

// In the given entity, or for 0 in the tree under `data`. Annotations and sets that have become
// empty go, too.
bool DeleteMarkedObjects(uint16_t entity, uint16_t type, void* data);

}  // namespace quorl
