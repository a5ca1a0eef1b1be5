// Tells where to move the lanes of a vector that go on, for processors that can't compress vectors.
#pragma once

#include <array>
#include <cstdint>

namespace quorl {

// For each set of eight lanes their numbers, a byte each, the lowest first.
inline constexpr std::array<uint64_t, 256> kLanesOfSet = [] {
  std::array<uint64_t, 256> lanes{};
  for (uint32_t set = 0; set < lanes.size(); ++set) {
    int32_t count = 0;
    for (uint64_t lane = 0; lane < 8; ++lane) {
      if (set >> lane & 1) lanes[set] |= lane << 8 * count++;
    }
  }
  return lanes;
}();

}  // namespace quorl
