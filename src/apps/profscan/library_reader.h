// The profiles of a matrix library, whose statistics lie in a small file each and whose rows in a
// common one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "legacy_engine/profile_library/matrix_library.h"
#include "runtime/files/part_reader.h"
#include "search_api/profile_parameters.h"
#include "search_core/stats/karlin.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// Files that are missing or don't fit together end the program with a message.
class LibraryReader {
 public:
  LibraryReader(const MatrixLibraryNames& names, const ProfileParameters& parameters);

  size_t count() const { return parameters_.profiles.size(); }
  int32_t length(size_t profile) const { return parameters_.profiles[profile].length; }
  std::string sequence_path(size_t profile) const { return names_.directory + sequences_[profile]; }

  // Opens the files of the profiles, which the functions below need.
  void open(int32_t threads);
  // At the library's scale.
  const Quorl_KarlinBlk& statistics(size_t profile) const { return statistics_[profile]; }
  // Takes cells_of(profile) cells, whose scores are not checked. Any thread may read.
  ScoreRows read_rows(size_t profile, int32_t* cells) const;
  size_t cells_of(size_t profile) const;
  [[noreturn]] void stop_for_damaged_rows() const;

 private:
  const MatrixLibraryNames& names_;
  const ProfileParameters& parameters_;
  std::vector<std::string> matrices_, sequences_;
  std::vector<Quorl_KarlinBlk> statistics_;
  std::vector<int64_t> first_rows_;  // in the common file
  PartReader rows_file_;
};

}  // namespace quorl
