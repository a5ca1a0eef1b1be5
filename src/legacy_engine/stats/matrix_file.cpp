/*
 * Fills a score block's matrix from a file, a built-in table or the reward and penalty. Files and
 * built-in tables take the same path: both become a ScoreMatrixFile, which fill_from translates
 * from letters to residue codes. The block's name and kind must be set before the search for a
 * file, as they decide which paths are tried. The highest and lowest scores are worked out last,
 * and only for a matrix that was filled.
 */
#include "legacy_engine/stats/matrix_file.h"

#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <system_error>
#include <vector>

#include "legacy_engine/stats/score_block.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_file.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/standard_matrices.h"

namespace quorl {
namespace {

// The lowest score here also stands in for an entry that a file leaves without a value.
constexpr ScoreMatrixFile::Limits kLimits = {
    .columns = 48, .rows = 40, .lowest = -10000, .highest = 1000};

// The places where a matrix may lie, in the order in which they are searched.
std::vector<std::string> candidates(const std::string& name, const std::string& subdirectory) {
  // The bare name comes first, so a file in the working directory wins over all the others.
  std::vector<std::string> paths = {name};
  char configured[1024];
  // Nothing is put between this directory and the name, so the path found has to end in a
  // separator.
  if (Qel_FindPath("zorv", "zorv", "data", configured, sizeof configured)) {
    paths.push_back(configured + name);
    paths.push_back(configured + subdirectory + name);
  }
  paths.push_back("data/" + name);
  // Here the subdirectory goes first: with QUORLMAT set to /m, a protein matrix BLOSUM62 is sought
  // as /m/aa/BLOSUM62, then as /m/BLOSUM62.
  if (const char* directory = std::getenv("QUORLMAT")) {
    paths.push_back(directory + ("/" + subdirectory) + name);
    paths.push_back(directory + ("/" + name));
  }
  return paths;
}

using OpenFile = Owned<FILE, Qel_FileClose>;

// Directories, empty files and files that won't open are passed over, and the search goes on with
// the next path. The error code keeps the file test from throwing. The result closes its file when
// it goes out of scope.
OpenFile find_file(const QUORL_ScoreBlk& block) {
  for (const std::string& path : candidates(block.matrix_name, block.is_protein ? "aa/" : "nt/")) {
    std::error_code none;
    const bool has_content =
        std::filesystem::is_regular_file(path, none) && Qel_FileLength(path.c_str()) > 0;
    OpenFile file(has_content ? std::fopen(path.c_str(), "r") : nullptr);
    if (file) return file;
  }
  return nullptr;
}

// A built-in matrix as its file would read.
ScoreMatrixFile file_of(const PackedScoreMatrix& matrix) {
  ScoreMatrixFile file;
  file.columns = matrix.symbols;
  for (size_t row = 0; row < matrix.symbols.size(); ++row) {
    // The scores lie row after row: with 24 symbols, row 2 starts at index 48.
    const int8_t* scores = matrix.scores.data() + row * matrix.symbols.size();
    file.rows.push_back({matrix.symbols[row], {scores, scores + matrix.symbols.size()}});
  }
  return file;
}

// The code of a letter in a file; none for a letter that the alphabet lacks.
std::optional<uint8_t> code_of(const QUORL_ScoreBlk& block, char letter) {
  if (!block.is_protein) {
    return IUPACNA_TO_QUORLNA[std::toupper(static_cast<unsigned char>(letter))];
  }
  const uint8_t code = protein_code(letter);
  // Code 0 belongs to the first letter of the alphabet. For any other letter it means that there
  // is no code.
  if (code == 0 && letter != kZORVstdaa.front()) return std::nullopt;
  return code;
}

// Selenocysteine scores like an unknown residue against the letters of the file.
void copy_x_to_selenocysteine(SQuorlScoreMatrix* matrix, size_t columns) {
  // A file may have more columns than there are amino acid codes, so both bounds are needed to
  // stay inside the matrix.
  for (size_t code = 0; code < columns && code < kAminoAcidCodes; ++code) {
    (*matrix)[kResidueU][code] = (*matrix)[kResidueX][code];
    (*matrix)[code][kResidueU] = (*matrix)[code][kResidueX];
  }
}

SQuorlScoreMatrix nucleotide_matrix(const QUORL_ScoreBlk& block) {
  return QuorlScoreBlkMatCreateEx(block.mismatch_penalty, block.match_reward,
                                  AverageScore::kTowardsZero);
}

// Protein scores go into rows that the block must already have, while a nucleotide matrix is made
// anew. A letter without a code ends the work with 2, and the matrix then holds only the rows read
// so far.
int16_t fill_from(QUORL_ScoreBlk* block, const ScoreMatrixFile& file) {
  if (block->is_protein) {
    // Pairs that the file doesn't mention must not keep scores of an earlier matrix.
    for (int row = 0; row < kAminoAcidCodes; ++row) {
      std::fill_n(block->matrix[row], kAminoAcidCodes, kScoreMin);
    }
  } else {
    block->matrix = nucleotide_matrix(*block);  // the file changes some scores
  }
  for (const ScoreMatrixFile::Row& row : file.rows) {
    const auto row_code = code_of(*block, row.letter);
    if (!row_code) return 2;
    // The letters of the columns are looked up by the same index, so a row may not have more
    // scores than the file has columns.
    for (size_t i = 0; i < row.scores.size(); ++i) {
      const auto column_code = code_of(*block, file.columns[i]);
      if (!column_code) return 2;
      // The code of the gap is also that of the sentinels around sequences, where extensions stop.
      const uint8_t gap = block->is_protein ? 0 : kQuorlnaCodes - 1;
      // Scores that a file gives for the gap are dropped; in a protein matrix those pairs keep
      // kScoreMin.
      if (*row_code == gap || *column_code == gap) continue;
      block->matrix[*row_code][*column_code] = row.scores[i].value_or(kLimits.lowest);
    }
  }
  // This has to follow the loop, because it copies the scores of X that the loop has just stored.
  if (block->is_protein) copy_x_to_selenocysteine(&block->matrix, file.columns.size());
  block->comments = file.comments;
  return 0;
}

}  // namespace

// `name` is read only when the block takes matrices from files.
int16_t QuorlScoreBlkMatFill(QUORL_ScoreBlk* block, const char* name) {
  int16_t status = 0;
  if (block->matrix_from_file) {
    std::string capitals = name;
    for (char& letter : capitals) letter = std::toupper(static_cast<unsigned char>(letter));
    // find_file takes the name from the block, so it must be stored first.
    block->matrix_name = capitals;
    // A file wins over a built-in matrix of the same name. If it is malformed, its status is
    // returned and the built-in one is not tried.
    if (const OpenFile file = find_file(*block)) {
      status = QuorlScoreBlkMatRead(block, file.get());
    } else if (const PackedScoreMatrix* matrix =
                   block->is_protein ? ZORVSM_GetStandardMatrix(capitals.c_str()) : nullptr) {
      status = fill_from(block, file_of(*matrix));
    } else {
      post_error("LegacyEngine", SEV_WARNING, 0, 0, "Unable to open %s", capitals.c_str());
      status = 4;
    }
  } else {
    QuorlScoreBlkMatCreate(block);
  }
  if (status == 0) QuorlScoreBlkMaxScoreSet(block);
  return status;
}

// Leaves the file open for the caller to close.
int16_t QuorlScoreBlkMatRead(QUORL_ScoreBlk* block, FILE* file) {
  const auto matrix = read_score_matrix_file(file, kLimits);
  return matrix ? fill_from(block, *matrix) : 2;
}

// With a reward of 1 and a penalty of -3 the name becomes "quorln matrix:1 -3". The highest and
// lowest scores are left to the caller.
int16_t QuorlScoreBlkMatCreate(QUORL_ScoreBlk* block) {
  block->matrix = nucleotide_matrix(*block);
  block->matrix_name = "quorln matrix:" + std::to_string(block->match_reward) + " " +
                       std::to_string(block->mismatch_penalty);
  return 0;
}

}  // namespace quorl
