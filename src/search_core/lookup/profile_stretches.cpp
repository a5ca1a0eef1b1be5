/*
 * Cuts the concatenated profiles into stretches at profile borders and gives each one the earlier
 * profiles that its run-up needs.
 */
#include "search_core/lookup/profile_stretches.h"

#include <algorithm>

namespace quorl {

// Positions in a stretch. Shorter ones cost more time for each than the cache saves.
constexpr int32_t kStretch = 32768;

std::vector<ProfileStretch> cut_profiles(std::span<const int32_t> starts, int32_t window,
                                         int32_t threads) {
  const int32_t share = starts.back() / threads;
  // Divides a thread's share evenly: 200000 positions for 2 threads give shares of 100000, cut
  // into 100000 / 32768 + 1 = 4 parts of 25001. The added one makes up for the rounding and keeps
  // the length above zero.
  const int32_t length = share / (share / kStretch + 1) + 1;
  std::vector<ProfileStretch> stretches;
  size_t run_up = 0;
  for (size_t first = 0; first + 1 < starts.size();) {
    size_t last = first + 1;
    while (last + 1 < starts.size() && starts[last] - starts[first] < length) ++last;
    while (run_up < first && starts[run_up + 1] <= starts[first] - window) ++run_up;
    stretches.push_back({starts[run_up], starts[first], starts[last], static_cast<int32_t>(run_up),
                         static_cast<int32_t>(last - run_up)});
    first = last;
  }
  return stretches;
}

int32_t longest_of(std::span<const ProfileStretch> stretches) {
  int32_t longest = 0;
  for (const ProfileStretch& stretch : stretches) longest = std::max(longest, stretch.length());
  return longest;
}

}  // namespace quorl
