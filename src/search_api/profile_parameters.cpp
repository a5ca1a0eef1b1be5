/*
 * Turns the parameters of profiles into lines of text and back. The reader goes by position alone,
 * so its order and the writer's must change together.
 */
#include "search_api/profile_parameters.h"

#include <fstream>

namespace quorl {

ProfileParameters read_profile_parameters(const std::string& path) {
  std::ifstream file(path);
  return read_profile_parameters(file);
}

ProfileParameters read_profile_parameters(std::istream& file) {
  ProfileParameters parameters;
  file >> parameters.matrix >> parameters.gap_open >> parameters.gap_extend >> parameters.K >>
      parameters.H >> parameters.longest >> parameters.db_length >> parameters.scale_factor;
  // Ends at the first pair that is incomplete or no number. A stream that failed earlier stays
  // failed, so a file that can't be opened gives the default values and no profiles.
  for (ProfileParameters::Profile profile; file >> profile.length >> profile.K;) {
    parameters.profiles.push_back(profile);
  }
  return parameters;
}

bool write_profile_parameters(std::FILE* file, const ProfileParameters& parameters) {
  std::fprintf(file, "%s\n%d\n%d\n", parameters.matrix.c_str(), parameters.gap_open,
               parameters.gap_extend);
  // Without a profile there is no query to compute them for.
  if (!parameters.profiles.empty()) std::fprintf(file, "%le\n%le\n", parameters.K, parameters.H);
  std::fprintf(file, "%d\n%lld\n%lf\n", parameters.longest,
               static_cast<long long>(parameters.db_length), parameters.scale_factor);
  for (const ProfileParameters::Profile& profile : parameters.profiles) {
    std::fprintf(file, "%d\n%le\n", profile.length, profile.K);
  }
  // The error flag stays set, so one test covers all the writes above.
  return std::ferror(file) == 0;
}

}  // namespace quorl
