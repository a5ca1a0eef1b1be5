// Scores of letter pairs, as displays mark them: a pair with a positive score is a "+".
#pragma once

#include <cstdint>
#include <span>

#include "align/aligned_text.h"

namespace quorl {

// BLOSUM62 with the rows of B, Z and X as they were published. Here and below, pairs that are no
// amino acids have -1000.
const DisplayMatrix& load_default_matrix();
// A built-in matrix as searches use it; null for a name that is not built in.
const DisplayMatrix* display_matrix(const char* name);

// What a profile has in place of a matrix: scores for each position of its query.
class PositionScores {
 public:
  // A row for each position, by the standard codes of amino acids.
  explicit PositionScores(std::span<const int32_t* const> rows) : rows_(rows) {}
  // Of a letter there; it doesn't match behind the last position.
  int32_t score(int32_t position, char letter) const;

 private:
  std::span<const int32_t* const> rows_;
};

}  // namespace quorl
