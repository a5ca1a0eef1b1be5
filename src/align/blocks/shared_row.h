// How two alignments go together along a sequence that both of them have.
//
// Each one comes as stretches of columns with the numbers of their residues, as first_number() in
// align/segment_table.h gives them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// The first row whose sequence the other alignment has, too, and its row there, both from 0.
struct SharedRows {
  size_t first, second;
};
std::optional<SharedRows> shared_rows(const std::vector<const SeqId*>& first,
                                      const std::vector<const SeqId*>& second);

struct SharedStretch {
  int32_t columns;
  bool has_residues;
  int32_t first = 0;  // the number of its first residue; gaps need none
};

// Columns of one alignment or of both. Those of neither are residues between their blocks.
struct JoinedStretch : SharedStretch {
  bool in_first, in_second;
};

// Residues that both have share a column, and so do insertions at the same place. What the sequence
// has between a block of one alignment and the next one of the other gets columns, too.
std::vector<JoinedStretch> join_along(std::vector<SharedStretch> first,
                                      std::vector<SharedStretch> second);

}  // namespace quorl
