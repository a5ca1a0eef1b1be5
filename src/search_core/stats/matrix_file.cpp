/*
 * Parses a score matrix line by line in one pass. read_line tells the end of the file, an empty
 * string, from a broken line, nullopt; split cuts a line into tokens, the first line with tokens
 * becomes the column letters and read_row turns each later one into a row. The first malformed
 * line ends the reading, and nothing of the matrix is returned.
 */
#include "search_core/stats/matrix_file.h"

#include <strings.h>

#include <cstdlib>
#include <string_view>

#include "search_core/engine/numeric.h"

namespace quorl {
namespace {

constexpr int kLineBuffer = 515;  // longer lines are refused

// An empty line at the end of the file; none for a line that is too long or lacks its newline.
std::optional<std::string> read_line(FILE* file) {
  // Holds 513 characters, the newline and the terminator; from a longer line fgets returns a piece
  // without newline, which is refused below.
  char buffer[kLineBuffer];
  if (!std::fgets(buffer, sizeof buffer, file)) return "";
  std::string line = buffer;
  if (line.empty() || line.back() != '\n') return std::nullopt;
  return line;
}

// What stands between blanks before a '#'.
std::vector<std::string> split(const std::string& line) {
  constexpr char kBlanks[] = " \t\r\n";
  const std::string_view text = std::string_view(line).substr(0, line.find('#'));
  std::vector<std::string> tokens;
  for (size_t at = 0; (at = text.find_first_not_of(kBlanks, at)) != text.npos;) {
    const size_t end = std::min(text.find_first_of(kBlanks, at), text.size());
    tokens.emplace_back(text.substr(at, end - at));
    at = end;
  }
  return tokens;
}

// Needs at least one token, the row's letter; a row with nothing behind it fails.
bool read_row(const std::vector<std::string>& tokens, const ScoreMatrixFile::Limits& limits,
              ScoreMatrixFile::Row* row) {
  row->letter = tokens.front().front();
  for (size_t i = 1; i < tokens.size(); ++i) {
    const char* text = tokens[i].c_str();
    if (strcasecmp(text, "na") == 0) {
      row->scores.emplace_back();
      continue;
    }
    char* end;
    const double score = std::strtod(text, &end);
    if (end == text || *end != '\0') return false;
    // Negated so that a NaN, which strtod accepts and which fails both comparisons, is refused as
    // well.
    if (!(score >= limits.lowest && score <= limits.highest)) return false;
    row->scores.emplace_back(QUORL_Nint(score));
  }
  return !row->scores.empty();
}

}  // namespace

std::optional<ScoreMatrixFile> read_score_matrix_file(FILE* file,
                                                      const ScoreMatrixFile::Limits& limits) {
  ScoreMatrixFile matrix;
  for (;;) {
    const std::optional<std::string> line = read_line(file);
    if (!line) return std::nullopt;
    if (line->empty()) break;
    if (matrix.columns.empty() && line->front() == '#') {
      // Two characters go, the '#' and the newline; a line of just these two gives an empty
      // comment.
      matrix.comments.push_back(line->substr(1, line->size() - 2));
      continue;
    }
    const std::vector<std::string> tokens = split(*line);
    if (tokens.empty()) continue;
    if (matrix.columns.empty()) {
      for (const std::string& token : tokens) matrix.columns += token.front();
      if (tokens.size() < 2 || tokens.size() > limits.columns) return std::nullopt;
      continue;
    }
    ScoreMatrixFile::Row row;
    // One token more than the columns is right, as the row's letter comes first.
    if (matrix.rows.size() == limits.rows || tokens.size() > matrix.columns.size() + 1 ||
        !read_row(tokens, limits, &row)) {
      return std::nullopt;
    }
    matrix.rows.push_back(std::move(row));
  }
  if (matrix.rows.size() < 2) return std::nullopt;
  return matrix;
}

}  // namespace quorl
