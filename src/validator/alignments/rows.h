// The common view on alignments of several kinds: rows with their identifiers, and segments that
// say where each row begins.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct AlignSegment {
  int32_t length = 0;            // of a standard segment, that of its first row
  std::vector<int32_t> starts;   // of each row, -1 for a gap
  std::vector<uint8_t> strands;  // of each row, STRAND_...
};

struct AlignRows {
  std::vector<const SeqId*> ids;
  std::vector<AlignSegment> segments;
  int32_t dim = 0;  // the number of rows that the record gives
};

// One for each part with rows of its own: every diagonal and standard segment, or the whole.
// Damaged records give what is there.
std::vector<AlignRows> rows_of(const SeqAlign* alignment);

}  // namespace quorl
