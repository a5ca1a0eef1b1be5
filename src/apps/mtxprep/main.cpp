// mtxprep: gathers the matrices of a library in one binary file, or in the files of a profile
// database with the sequences that go with them.
#include <cerrno>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "legacy_engine/profile_library/help_texts.h"
#include "legacy_engine/profile_library/matrix_library.h"
#include "legacy_engine/profile_library/profile_database.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/piece_writer.h"
#include "runtime/process_main.h"
#include "runtime/settings/arguments.h"
#include "seqdb/write/unfinished_files.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char { kLibrary = 'P', kHelp = 'H', kForDatabase = 'r', kThreshold = 'f', kWordSize = 'W' };

constexpr Arg kOptions[] = {
    {"Database for matrix profiles", "stdin", nullptr, nullptr, false, 'P', kArgFileIn},
    {"Print help; overrides all other arguments", "F", nullptr, nullptr, false, 'H', kArgBoolean},
    {"Create RPS mem map file(s)", "T", nullptr, nullptr, false, 'r', kArgBoolean},
    {"Threshold for extending hits for RPS database", "11", nullptr, nullptr, false, 'f', kArgReal},
    {"Word size for RPS database", "3", nullptr, nullptr, false, 'W', kArgInteger},
};
ArgTable<kOptions> options;

// LibraryReader takes the same format for the width of its rows, so a change here alone would make
// its offsets and its size check wrong.
constexpr ProfileFormat kFormat = ProfileFormat::kOlder;

// The profiles of the library, one after the other.
class Library {
 public:
  // Reads the name lists and parameters but no matrix. The names are kept by reference and must
  // outlive the library.
  explicit Library(const MatrixLibraryNames& names)
      : names_(names),
        matrices_(
            read_name_list(names.mn, "mtxpreprices: Unable to open file with matrix file names ")),
        sequences_(read_name_list(names.sn,
                                  "mtxpreprices: Unable to open file with sequence file names ")) {
    // Opened and closed at once, just to stop with a clear message when the file can't be opened.
    // The reading itself goes by name.
    Qel_FileClose(open_or_stop(names.aux, "r", "profiles: Unable to open auxiliary file "));
    parameters_ = read_profile_parameters(names.aux);
    // There may be more parameters than matrices but not fewer, because rows() uses the number of
    // a matrix to find its parameters.
    if (parameters_.profiles.size() < countProfiles("mtxpreprices", sequences_, matrices_)) {
      stop_with("profiles: Auxiliary file " + names.aux + " lacks parameters of some matrices\n");
    }
  }

  int32_t size() const { return static_cast<int32_t>(matrices_.size()); }
  double scale_factor() const { return parameters_.scale_factor; }
  const std::vector<std::string>& sequences() const { return sequences_; }

  // Reads the matrix from its file at each call and keeps nothing, so callers that go through the
  // library hold one profile at a time. The number must be from 0 to size() - 1.
  SQuorlScoreMatrix rows(int32_t k) const {
    const std::string path = names_.directory + matrices_[k];
    Qel_FileClose(open_or_stop(path, "r", "profiles: Unable to open matrix file "));
    LibraryProfile profile;
    if (!read_library_profile(path, &profile) || !belongs_to(profile, parameters_, k)) {
      stop_with("profiles: Matrix file " + path + " is damaged or not the one of this library\n");
    }
    // The move has to be spelled out, since a member of a local object would otherwise be copied
    // on return.
    return std::move(profile.rows);
  }

 private:
  const MatrixLibraryNames& names_;
  const std::vector<std::string> matrices_, sequences_;
  ProfileParameters parameters_;
};

// What isn't complete goes with the program, however that ends.
std::unique_ptr<UnfinishedFiles> new_files;

// Needs new_files to be set. The file is opened at the path that new_files gives, so the open
// itself would not show that the final path is a directory; hence the test before it.
std::FILE* create_or_stop(const std::string& path, const char* message) {
  if (std::filesystem::is_directory(path)) stop_with(message + path + "\n");
  return open_or_stop(new_files->path_of(path), "wb", message);
}

void write_database(const Library& library, const std::string& base, std::FILE* rows_file) {
  if (library.size() == 0) stop_with("mtxpreprices: The library has no profiles\n");
  // The threshold is given in plain scores but compared with scaled ones. The default 11 at a
  // scale of 100 becomes 1100, and a fraction that is left after scaling is cut off.
  const double threshold = std::trunc(options[kThreshold].floatvalue * library.scale_factor());
  ProfileRowWriter rows(rows_file, kFormat, library.size());
  ProfileWordTable words(kFormat, threshold, options[kWordSize].intvalue);
  for (int32_t k = 0; k < library.size(); ++k) {
    const SQuorlScoreMatrix profile = library.rows(k);
    const auto length = static_cast<int32_t>(profile.row_count());
    // rows.add runs first, as its result is an argument of words.add. Both writers therefore get
    // the profiles in the order of the library.
    words.add(profile, length, rows.add(profile, length, letters_of(kFormat)));
  }
  if (!rows.finish()) stop_with("rps-quorl: Unable to write big matrix file " + base + ".rps\n");
  std::FILE* file = create_or_stop(base + ".loo", "rps-quorl: Unable to open lookup file ");
  // Nothing goes to the lookup file until all profiles have been added, so the word table is held
  // in memory through the loop.
  const bool written = words.write(file, library.size());
  if (!Qel_FileClose(file) || !written) {
    stop_with("rps-quorl: Unable to write lookup file " + base + ".loo\n");
  }
}

// The path of a sequence file, whose name may be relative to the library or not.
std::string sequence_path(const std::string& directory, const std::string& name) {
  // The library's directory is tried first: with the directory "lib/", the name "a.fa" means
  // "lib/a.fa" if that file exists and "a.fa" otherwise. A name found in both places means the one
  // in the library.
  const std::string path = directory + name;
  return Qel_FileLengthEx(path.c_str()) >= 0 ? path : name;
}

// Makes one FASTA file of the profiles' sequences.
bool RPSConcatSequences(const Library& library, const std::string& directory,
                        const std::string& target) {
  // All sources are compared with the target before anything is opened for writing, since the
  // finished target would take the place of a source of the same name.
  for (const std::string& name : library.sequences()) {
    if (is_same_file(sequence_path(directory, name).c_str(), target.c_str())) {
      stop_with("concatenate sequences: " + target + " is itself a source file\n");
    }
  }
  const auto open = [](const std::string& path, const char* mode, const std::string& kind) {
    std::FILE* file = Qel_FileOpen(path.c_str(), mode);
    // The text is copied right after the open, before other calls can change errno. It means
    // something only if the open failed.
    const std::string reason = std::strerror(errno);
    if (!file) {
      stop_with("concatenate sequences: Unable to open " + kind + " fasta file " + path + ": " +
                reason + "\n");
    }
    return file;
  };
  std::FILE* out = open(new_files->path_of(target), "w", "target");
  for (const std::string& name : library.sequences()) {
    std::FILE* in = open(sequence_path(directory, name), "r", "source");
    char block[1 << 16];
    // Starts as a line end so that an empty source adds no blank line to the target.
    char last = '\n';
    while (const size_t size = std::fread(block, 1, sizeof block, in)) {
      std::fwrite(block, 1, size, out);
      last = block[size - 1];
    }
    if (last != '\n') std::fputc('\n', out);  // or the next title would be residues
    Qel_FileClose(in);
  }
  return Qel_FileClose(out);
}

// All rows and nothing else.
void write_matrices(const Library& library, std::FILE* file) {
  constexpr size_t kColumns = letters_of(kFormat);
  PieceWriter pieces(file);
  for (int32_t k = 0; k < library.size(); ++k) {
    const SQuorlScoreMatrix rows = library.rows(k);
    // The rows follow each other without header or gap. After profiles of 120 and 80 letters, the
    // third one starts at row 200, which is how LibraryReader::open works out the places.
    for (size_t i = 0; i < rows.row_count(); ++i) pieces.write(std::span(rows[i], kColumns));
  }
  // Must come before the caller closes the file, so that no piece is still waiting to be written.
  pieces.finish();
}

}  // namespace

int16_t Qel_Main() {
  if (!Qel_GetArgs("mtxpreprices", options.size(), options.data())) return 1;
  if (options[kHelp].intvalue) {
    PROFSCANPrintHelp(false, 80, "mtxprep", stdout);
    return 1;
  }
  ErrSetMessageLevel(SEV_WARNING);
  const std::string base = options[kLibrary].strvalue;
  const bool for_database = options[kForDatabase].intvalue;
  const int32_t word_size = options[kWordSize].intvalue;
  // The word size matters only for a database. There 3 passes silently, 2, 4 and 5 give a warning,
  // and 6 stops the program; without a database any value is accepted.
  if (for_database && word_size != 3) {
    if (word_size < 2 || word_size > 5) stop_with("mtxpreprices: Words have 2 to 5 letters\n");
    post_error("mtxprep", SEV_WARNING, 0, 0,
               "Only databases with words of 3 letters can be searched");
  }

  // Declared before the library, which refers to it, and so destroyed after it.
  const MatrixLibraryNames names = profscanMakeFileNames(base);
  // First: a killed run may have left the library where its new files are.
  new_files = UnfinishedFiles::of(base, true);
  if (!new_files) return 1;
  const Library library(names);
  std::FILE* big_file = create_or_stop(for_database ? base + ".rps" : names.mat,
                                       "rps-quorl: Unable to open big matrix file ");
  if (for_database) {
    write_database(library, base, big_file);
    // The sequences go to the bare library name, without an ending, beside the .rps and .loo
    // files.
    if (!RPSConcatSequences(library, names.directory, base)) {
      post_error("mtxprep", SEV_ERROR, 0, 0, "Failure to concatenate sequences");
      return 1;
    }
  } else {
    write_matrices(library, big_file);
  }
  // The big file must be closed before replace(), since the last buffered rows may reach it only
  // here and a failure must keep the new files from taking over.
  if (!Qel_FileClose(big_file)) return 1;
  return new_files->replace() ? 0 : 1;
}

}  // namespace quorl
