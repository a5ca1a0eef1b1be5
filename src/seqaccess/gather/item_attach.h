// Putting a record into an item of another one.
#pragma once

#include <cstdint>

namespace quorl {

struct GatherItemContext;

// The target takes the record over, into a list or an empty place of its own, or before itself in
// the list that it stands in. False, and no change, when the two don't go together or the place is
// taken.
bool attach_item(const GatherItemContext& target, uint16_t type, void* record);

}  // namespace quorl
