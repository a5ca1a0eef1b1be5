// DUST: stretches of a nucleotide sequence in which few base triplets repeat again and again.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace quorl {

struct DustRegion {
  int32_t from, to;  // both inclusive
};

// The regions of a sequence in quorlna codes, in order. Parameters out of range are replaced by
// their defaults.
std::vector<DustRegion> DustSegs(std::span<const uint8_t> sequence, int32_t level, int32_t window,
                                 int32_t linker);

}  // namespace quorl
