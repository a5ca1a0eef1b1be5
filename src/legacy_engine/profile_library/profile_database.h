// Writes profile databases: the score rows of all profiles (.rps) and where words score well
// against them (.loo). Numbers have 32 bits in the byte order of the machine.
#pragma once

#include <cstdint>
#include <cstdio>
#include <span>
#include <vector>

#include "runtime/files/piece_writer.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// The first number of both files. It says how many letters a row of scores has.
enum class ProfileFormat : int32_t {
  kOlder = 7702,  // 26, of profiles from a matrix library
  kNewer = 7703,  // 28
};
constexpr int32_t letters_of(ProfileFormat format) {
  return format == ProfileFormat::kOlder ? 26 : 28;
}

// The .rps file: a header with the first row of each profile, then the rows, with one that nothing
// aligns with behind each profile.
class ProfileRowWriter {
 public:
  // The file is the caller's, open for binary writing.
  ProfileRowWriter(std::FILE* file, ProfileFormat format, int32_t profile_count);

  // Adds a profile whose rows have `columns` scores; letters beyond them can't be scored. Returns
  // its first row.
  int32_t add(const ScoreRows& rows, int32_t length, int32_t columns);
  // Writes the header. False when not all could be written.
  bool finish();

 private:
  void write_row(const int32_t* scores);
  // One for each profile, and behind them the number of all rows.
  std::span<int32_t> first_rows() { return std::span(header_).subspan(2); }

  std::FILE* file_;
  PieceWriter pieces_;
  int32_t letters_;
  std::vector<int32_t> header_;  // the format, the number of profiles and their first rows
  size_t added_ = 0;             // profiles
  int64_t row_count_ = 0;
};

// The .loo file.
class ProfileWordTable {
 public:
  // `threshold` is what a word must score, at the scale of the rows; 0 stands for the usual one.
  // Words have 2 to 5 letters, but searches can only read tables of words of 3.
  ProfileWordTable(ProfileFormat format, double threshold, int32_t word_length = 3);

  // Adds the words of a profile whose first row in the .rps file is `first_row`.
  void add(const ScoreRows& rows, int32_t length, int32_t first_row);
  // False when not all could be written, or when there is too much for numbers of 32 bits.
  bool write(std::FILE* file, int32_t profile_count) const;

 private:
  ProfileFormat format_;
  int32_t threshold_;
  int32_t word_length_;
  std::vector<std::vector<int32_t>> hits_;  // by word: the rows of its last letter
};

}  // namespace quorl
