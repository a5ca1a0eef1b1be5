// An opened profile database, and the score rows of its profiles.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/stats/score_table.h"

namespace quorl {

class PartReader;

// All of it belongs to the opener.
struct QuorlProfileDbInfo {
  std::span<const int32_t> lookup_file;   // mapped, in words
  std::span<const int32_t> profile_file;  // mapped, in words
  const PartReader* lookup_parts;         // the same files; null when they are only in memory
  const PartReader* profile_parts;
  const char* matrix;  // that the profiles were built with
  int32_t gap_open;
  int32_t gap_extend;
  double scale_factor;               // of the profiles' scores
  std::span<const double> karlin_k;  // one for each profile
};

// Letters of the database by the magic number of its files; 0 for any other number.
int32_t alphabet_size_of(std::span<const int32_t> file);

// The header of the profile file, checked against the file's size.
struct ProfileFileView {
  int32_t alphabet_size;            // columns of the rows: 26 or 28
  std::span<const int32_t> starts;  // of each profile in the concatenation, and its total length
  std::span<const int32_t> cells;   // of the rows of all positions
  const PartReader* parts;
  size_t first_cell;  // in the file

  int32_t profile_count() const { return static_cast<int32_t>(starts.size()) - 1; }
  int32_t total_length() const { return starts.back(); }

  size_t cells_of(int32_t positions) const {
    return static_cast<size_t>(positions) * static_cast<size_t>(alphabet_size);
  }
  // Copies the rows of some positions.
  ScoreRows read_rows(int32_t first, int32_t count, int32_t* to) const;
};
bool read_profile_file(const QuorlProfileDbInfo& info, ProfileFileView* view);

}  // namespace quorl
