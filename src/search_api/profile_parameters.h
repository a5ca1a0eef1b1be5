// The text file that says how the profiles of a database or a matrix library score.
#pragma once

#include <cstdint>
#include <cstdio>
#include <iosfwd>
#include <string>
#include <vector>

namespace quorl {

struct ProfileParameters {
  struct Profile {
    int32_t length;
    double K;  // gapped
  };

  std::string matrix;  // that the profiles were made with
  int32_t gap_open = 0, gap_extend = 0;
  double K = 0, H = 0;      // ungapped, for the first profile's query; 0 when nobody needs them
  int32_t longest = 0;      // profile
  int64_t db_length = 0;    // of the database behind the statistics; 0 when unknown
  double scale_factor = 1;  // of the scores
  std::vector<Profile> profiles;
};

// With as many profiles as the file has; none when it lacks one of the values before them.
ProfileParameters read_profile_parameters(const std::string& path);
ProfileParameters read_profile_parameters(std::istream& file);
// False when not all could be written.
bool write_profile_parameters(std::FILE* file, const ProfileParameters& parameters);

}  // namespace quorl
