// The text form of score matrices: comment lines, a line of column letters, and for each row its
// letter and scores. Both search engines read it.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <vector>

namespace quorl {

struct ScoreMatrixFile {
  struct Limits {
    size_t columns, rows;
    int32_t lowest, highest;  // scores
  };
  struct Row {
    char letter;
    std::vector<std::optional<int32_t>> scores;  // none for "na"; may be fewer than the columns
  };

  std::vector<std::string> comments;  // without the leading '#'
  std::string columns;                // letters as they stand in the file
  std::vector<Row> rows;              // at least two
};

// None for a malformed file, such as one whose last line is cut off.
std::optional<ScoreMatrixFile> read_score_matrix_file(FILE* file,
                                                      const ScoreMatrixFile::Limits& limits);

}  // namespace quorl
