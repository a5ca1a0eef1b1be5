// Matrix libraries: position-specific matrices as text files, one for each profile, beside lists of
// their names and a file of parameters. They are made from the checkpoints of iterated searches.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "search_api/profile_parameters.h"
#include "search_core/stats/karlin.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// The files of a library, all named after it.
struct MatrixLibraryNames {
  std::string aux;        // parameters
  std::string mat;        // all matrices in one binary file
  std::string sn;         // list of the sequences
  std::string mn;         // list of the matrices
  std::string pn;         // list of the checkpoints
  std::string directory;  // with "/" at its end, or empty; the lists' names are relative to it
};
MatrixLibraryNames profscanMakeFileNames(const std::string& base);

// Their number. Ends the program when a library's lists don't have the same.
size_t countProfiles(const std::string& program, const std::vector<std::string>& sequences,
                     const std::vector<std::string>& matrices);
// Of the profile of a checkpoint: its name with ".mtx" in place of ".chk" or the like.
std::string matrix_file_name(const std::string& checkpoint);

// The programs of a library end with a message when a file is missing or damaged.
[[noreturn]] void stop_with(const std::string& text);
// The message is `problem` and the path.
std::FILE* open_or_stop(const std::string& path, const char* mode, const std::string& problem);
// The names of a list, which stand between blanks.
std::vector<std::string> read_name_list(const std::string& path, const std::string& problem);

// Libraries with a scale factor near 1 hold plain scores.
bool has_scaled_scores(double scale_factor);
// What an unknown residue scores at every position of a library.
int32_t unknown_residue_score(double scale_factor);

// A profile as its matrix file holds it. Scores and the Lambdas are those at the library's scale.
struct LibraryProfile {
  std::string query;         // letters
  Quorl_KarlinBlk standard;  // gapped, of the standard matrix
  Quorl_KarlinBlk own;       // gapped, of the profile
  Quorl_KarlinBlk ideal;     // ungapped, for standard compositions
  SQuorlScoreMatrix rows;    // 28 scores for each letter of the query
};
bool write_library_profile(std::FILE* file, const LibraryProfile& profile);
// False for a file that is cut or damaged.
bool read_library_profile(const std::string& path, LibraryProfile* profile);
// From the text of a file, of which only the part before the rows is needed without them.
bool parse_library_profile(std::string_view text, bool with_rows, LibraryProfile* profile);
// Is this the profile of that number? Another library may have written the same file since.
bool belongs_to(const LibraryProfile& profile, const ProfileParameters& library, size_t number);

}  // namespace quorl
