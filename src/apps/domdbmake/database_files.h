// The files of a profile database besides its sequences: the score rows, the words and the
// parameters of all profiles.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>

#include "apps/domdbmake/scoremat_profile.h"
#include "legacy_engine/profile_library/profile_database.h"
#include "search_api/profile_parameters.h"

namespace quorl {

class ProfileDatabaseFiles {
 public:
  ProfileDatabaseFiles() = default;
  ~ProfileDatabaseFiles();
  ProfileDatabaseFiles(const ProfileDatabaseFiles&) = delete;
  ProfileDatabaseFiles& operator=(const ProfileDatabaseFiles&) = delete;

  // `base` is that of the new sequences, with which the files take their names. `threshold` is what
  // a word must score to be indexed, without the scale of the scores. False after a message when a
  // file can't be created.
  bool RPS_DbInfoInit(const std::string& base, int32_t profile_count, const std::string& matrix,
                      double threshold);
  // False after a message when the profile was made with other parameters than the first one, or
  // with another matrix than that of the database.
  bool accepts(const ScorematProfile& profile) const;
  void add(const ScorematProfile& profile);
  // False after a message when not all could be written.
  bool RPS_DbClose();

 private:
  std::string base_;
  double threshold_ = 0;
  std::FILE* rows_file_ = nullptr;
  std::FILE* words_file_ = nullptr;
  std::FILE* parameters_file_ = nullptr;
  ProfileParameters parameters_;  // gap costs and scale are those of the first profile
  std::optional<ProfileRowWriter> rows_;
  std::optional<ProfileWordTable> words_;  // since the first profile
};

}  // namespace quorl
