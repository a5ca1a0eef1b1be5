// Brings children over the same stretch of their master into the same columns.
#pragma once

#include <vector>

#include "align/display_index/records.h"

namespace quorl {

// Where one of them goes around the master, the others get gaps in all rows. They have an index
// that knows the master, and keep it.
void share_columns(const std::vector<SeqAlign*>& children);
// Gives a child that goes another way its own segments back.
void leave_shared_columns(SeqAlign* child);

}  // namespace quorl
