// Alignments on one master, cut down to what they have in common, or only listed under it.
#pragma once

#include <cstdint>
#include <vector>

#include "align/display_index/records.h"

namespace quorl {

// Indexes a parent by the stretches of the master over which its children lie most densely; each
// child is cut to those that it has, and what it has between them goes. With `all_rows` only
// stretches that all rows share stay: there may be none. False without a common sequence.
bool AlnMgrMakeMultByIntersectOnMaster(SeqAlign* parent, bool all_rows);

// Lists alignments as rows 2, 3 ... under a master that all of them have.
bool AlnMgrNeatlyIndex(SeqAlign* align);
// Copies of those without some rows. Null for none.
SeqAlign* AlnMgrTossNeatRows(const SeqAlign* align, const std::vector<int32_t>& rows);

}  // namespace quorl
