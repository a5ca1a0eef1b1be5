/*
 * Makes the score tables by which displays weigh letter pairs. from_standard unpacks a built-in
 * matrix into a table indexed by the letters themselves; display_matrix keeps one such table for
 * each matrix, and load_default_matrix replaces the rows and columns of B, Z and X. PositionScores
 * looks scores up by query position instead.
 */
#include "search_api/report/display_matrix.h"

#include <map>
#include <memory>
#include <string_view>

#include "runtime/threads/locks.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/standard_matrices.h"

namespace quorl {

namespace {

// Of the combined letters, against "ARNDCQEGHILKMFPSTWYVBZX".
constexpr std::string_view kLetters = "ARNDCQEGHILKMFPSTWYVBZX";
constexpr int8_t kCombined[3][23] = {
    {-2, -1, 3, 4, -3, 0, 1, -1, 0, -3, -4, 0, -3, -3, -2, 0, -1, -4, -3, -3, 4, 1, -1},
    {-1, 0, 0, 1, -3, 3, 4, -2, 0, -3, -3, 1, -1, -3, -1, 0, -1, -3, -2, -2, 1, 4, -1},
    {0, -1, -1, -1, -2, -1, -1, -1, -1, -1, -1, -1, -1, -1, -2, 0, 0, -2, -1, -1, -1, -1, -1}};

DisplayMatrix from_standard(const PackedScoreMatrix& standard, std::string_view letters) {
  DisplayMatrix matrix;
  for (auto& row : matrix) row.fill(-1000);
  for (char a : letters) {
    for (char b : letters) matrix[a][b] = ZORVSM_GetScore(&standard, a, b);
  }
  return matrix;
}

QelMutex matrices_mutex;

}  // namespace

const DisplayMatrix& load_default_matrix() {
  static const DisplayMatrix matrix = [] {
    DisplayMatrix made = from_standard(ZORVSM_Blosum62, "ARNDCQEGHILKMFPSTWYVBZX*");
    for (int row = 0; row < 3; ++row) {
      const char letter = kLetters[20 + row];
      for (size_t i = 0; i < kLetters.size(); ++i) {
        // Written both ways to keep the matrix symmetric: row 0 is B and column 3 is D, so B with
        // D and D with B both get 4. Pairs with "*" keep the standard scores.
        made[letter][kLetters[i]] = made[kLetters[i]][letter] = kCombined[row][i];
      }
    }
    return made;
  }();
  return matrix;
}

int32_t PositionScores::score(int32_t position, char letter) const {
  if (position < 0 || size_t(position) >= rows_.size()) return -1;
  return rows_[size_t(position)][AMINOACID_TO_ZORVSTDAA[uint8_t(letter)]];
}

const DisplayMatrix* display_matrix(const char* name) {
  const PackedScoreMatrix* standard = ZORVSM_GetStandardMatrix(name);
  if (!standard) return nullptr;
  // Never destroyed, and no entry is ever replaced, so the returned pointers stay good after the
  // lock is released. The lock covers the making too, so two threads can't make the same matrix
  // twice.
  static auto& matrices = *new std::map<const PackedScoreMatrix*, std::unique_ptr<DisplayMatrix>>;
  MutexGuard hold(matrices_mutex);
  auto& matrix = matrices[standard];
  if (!matrix) {  // made in its place; make_unique would have to copy it there
    matrix.reset(new DisplayMatrix(from_standard(*standard, PackedScoreMatrix::symbols)));
  }
  return matrix.get();
}

}  // namespace quorl
