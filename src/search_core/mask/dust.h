// DUST: stretches of a nucleotide sequence in which few base triplets repeat again and again.
#pragma once

#include <cstdint>

namespace quorl {

// Regions in the order found. The list always ends with one cleared node that is no region.
struct DustRegion {
  DustRegion* next;
  int32_t from, to;  // both inclusive
};

// Fills the caller's cleared first node and appends nodes, which the caller frees. The sequence is
// in quorlna codes; `start` is added to every position. Parameters out of range are replaced by
// their defaults. Returns the number of regions.
int32_t DustSegs(const uint8_t* sequence, int32_t length, int32_t start, DustRegion* regions,
                 int32_t level, int32_t window, int32_t linker);

}  // namespace quorl
