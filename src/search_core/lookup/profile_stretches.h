// A search against a profile database goes from one stretch of it to the next, whose scores, words
// and diagonals fit into the cache.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace quorl {

// Whole profiles that are searched together.
struct ProfileStretch {
  // Hits before the stretch count for the diagonals that go on into it. They begin with a profile
  // from which on no diagonal depends on earlier ones.
  int32_t run_up;
  int32_t begin, end;                    // positions in the concatenated profiles
  int32_t first_profile, profile_count;  // from the run-up on

  int32_t length() const { return end - run_up; }
};

// All profiles, in so many stretches that the threads get equal shares. `window` is that of the
// two-hit method.
std::vector<ProfileStretch> cut_profiles(std::span<const int32_t> starts, int32_t window,
                                         int32_t threads);

int32_t longest_of(std::span<const ProfileStretch> stretches);

}  // namespace quorl
