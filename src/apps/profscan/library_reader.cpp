/*
 * Gives a scan the statistics and score rows of each profile, after checking that the files of the
 * library fit together. The constructor reads the name lists and compares their number with the
 * parameters. Then open() works out where each profile starts in the common file, checks that
 * file, and lets several threads read the small files for the statistics. Statistics and rows can
 * be had only after open(), which leaves behind state that later calls just read. Names and
 * parameters are kept by reference and must outlive the reader.
 */
#include "apps/profscan/library_reader.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <string_view>

#include "legacy_engine/profile_library/profile_database.h"
#include "runtime/text/text.h"
#include "runtime/threads/workers.h"
#include "search_core/engine/residue_codes.h"

namespace quorl {

namespace {

constexpr int32_t kColumns = letters_of(ProfileFormat::kOlder);
constexpr size_t kBesides = 1024;  // bytes before the rows of a matrix file, without the letters
constexpr size_t kProfilesInPiece = 100;  // of the work that threads share

// Reads small files, of which a library has thousands, mostly with one call for each.
class SmallFiles {
 public:
  enum Part { kStart, kWhole };
  // The first bytes, or all, of which there may be more. The text stays until the next call. False
  // when there is no such file.
  bool read(const std::string& path, Part part, size_t size, std::string_view* text) {
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    size_t end = 0;
    // For kStart one call is enough; for kWhole the loop goes on until a call gives less than it
    // was asked for. With a size of 1000, a file of 2500 bytes takes calls of 1000, 1000 and 500.
    do {
      // The buffer only grows, so bytes of an earlier file may lie behind the end. The view given
      // back is cut to what was read now.
      if (text_.size() < end + size) text_.resize(end + size);
      const ssize_t count = ::read(file, text_.data() + end, size);
      // A failed read gives -1, which counts as no bytes, so the end never moves back.
      end += static_cast<size_t>(std::max<ssize_t>(count, 0));
      if (count < static_cast<ssize_t>(size)) break;
    } while (part == kWhole);
    ::close(file);
    *text = std::string_view(text_).substr(0, end);
    return true;
  }

 private:
  std::string text_;
};

// The number of letters that the lines behind the title begin with. What follows another character
// does not count, as in the programs that made the profile.
int32_t count_letters(std::string_view text) {
  int32_t count = 0;
  // Each round jumps to the next line end, the first one thereby passing the title. When none is
  // left, the text becomes empty and the loop ends. A title followed by the lines "MKV" and "LA G"
  // gives 3 + 2 = 5, as the blank ends the count of its line.
  while ((text = text.substr(std::min(text.find('\n'), text.size()))).size() > 1) {
    text.remove_prefix(1);
    const auto end = std::ranges::find_if_not(text, [](char c) { return is_letter(c); });
    count += static_cast<int32_t>(end - text.begin());
  }
  return count;
}

// Checks a profile's own files against each other and gives its statistics. Returns what is wrong.
std::string read_statistics(const std::string& sequence_path, const std::string& matrix_path,
                            const ProfileParameters& library, size_t number, SmallFiles* files,
                            Quorl_KarlinBlk* statistics) {
  const int32_t length = library.profiles[number].length;
  // A negative length would become a huge size when converted.
  const auto letters = static_cast<size_t>(std::max(length, 0));
  std::string_view text;
  // Twice the letters plus 1024 bytes leaves room for the title and line ends, so one call mostly
  // does.
  if (!files->read(sequence_path, SmallFiles::kWhole, 2 * letters + kBesides, &text)) {
    return "profiles: Unable to open sequence file " + sequence_path + "\n";
  }
  // Counted before the next read, which overwrites the buffer that the text points to.
  const int32_t found = count_letters(text);
  if (!files->read(matrix_path, SmallFiles::kStart, letters + kBesides, &text)) {
    return "profiles: Unable to open matrix file " + matrix_path + "\n";
  }
  LibraryProfile profile;
  if (!parse_library_profile(text, false, &profile)) {
    return "profiles: Matrix file " + matrix_path + " is damaged\n";
  }
  const auto stated = static_cast<int32_t>(profile.query.size());
  // The sequence file, the matrix file and the library's parameters must all state the same
  // length.
  if (stated != found || stated != length) {
    return "profile: for file " + sequence_path + " length in sequence file is " +
           std::to_string(found) + ", length in matrix file is " + std::to_string(stated) +
           ", probably due to a blank in sequence file\n";
  }
  if (!belongs_to(profile, library, number)) {
    return "profiles: Matrix file " + matrix_path +
           " was made for another library: run mtxbuild and mtxprep again\n";
  }
  *statistics = profile.own;
  statistics->K *= 1.2;
  // Must follow the change of K, as both are used together. It rises by the logarithm of 1.2,
  // about 0.18.
  statistics->logK = std::log(statistics->K);
  return "";
}

}  // namespace

LibraryReader::LibraryReader(const MatrixLibraryNames& names, const ProfileParameters& parameters)
    : names_(names),
      parameters_(parameters),
      matrices_(read_name_list(names.mn, "profiles: Unable to open file with all matrices ")),
      sequences_(read_name_list(names.sn, "profiles: Unable to open file with all sequences ")),
      rows_file_(names.mat) {
  // The numbers must be equal here, while mtxprep also accepts parameters for more profiles than
  // there are.
  if (countProfiles("profscan", sequences_, matrices_) != count()) {
    stop_with("profiles: Auxiliary file " + names.aux + " is not that of the library\n");
  }
}

void LibraryReader::open(int32_t threads) {
  if (rows_file_.size() < 0) {
    stop_with("profiles: Unable to open file with all matrices " + names_.mat + "\n");
  }
  // Lengths of 120, 80 and 50 give the first rows 0, 120 and 200, and 250 rows in all.
  int64_t rows = 0;
  for (size_t i = 0; i < count(); ++i) {
    first_rows_.push_back(rows);
    rows += length(i);
  }
  if (rows * kColumns * int64_t{sizeof(int32_t)} != rows_file_.size()) {
    stop_with("profiles: The file with all matrices " + names_.mat +
              " does not have the matrices of the library\n");
  }
  int32_t first_row[kColumns];
  // mtxbuild puts this score into every row, and it depends on the scale, so another value shows a
  // file made at another scale. A library without rows has nothing to compare.
  if (rows > 0 && rows_file_.read(0, sizeof first_row, first_row) &&
      first_row[kResidueX] != unknown_residue_score(parameters_.scale_factor)) {
    stop_with("profiles: The file with all matrices " + names_.mat +
              " is not that of the last mtxbuild: run mtxprep again\n");
  }

  // Sized before the threads start, so that each can fill its own elements while none of them
  // move.
  statistics_.resize(count());
  // For 250 profiles there are 3 pieces. For 200 there are 3 as well, and the last has nothing to
  // do.
  std::vector<std::string> problems(count() / kProfilesInPiece + 1);  // the first one of each piece
  share_work(threads, problems.size(), [&](size_t piece) {
    SmallFiles files;
    const size_t end = std::min((piece + 1) * kProfilesInPiece, count());
    for (size_t i = piece * kProfilesInPiece; i < end && problems[piece].empty(); ++i) {
      problems[piece] = read_statistics(sequence_path(i), names_.directory + matrices_[i],
                                        parameters_, i, &files, &statistics_[i]);
    }
  });
  // Looked through after the threads are done and in order, so the message is about the first bad
  // profile, whichever thread was faster.
  for (const std::string& problem : problems) {
    if (!problem.empty()) stop_with(problem);
  }
}

size_t LibraryReader::cells_of(size_t profile) const {
  return static_cast<size_t>(length(profile)) * kColumns;
}

ScoreRows LibraryReader::read_rows(size_t profile, int32_t* cells) const {
  // The first row is counted in 64 bits, so the byte offset may go beyond 2 GB.
  const int64_t offset = first_rows_[profile] * kColumns * int64_t{sizeof *cells};
  if (!rows_file_.read(offset, cells_of(profile) * sizeof *cells, cells)) {
    stop_with("profiles: Unable to read " + names_.mat + "\n");
  }
  return ScoreRows(cells, kColumns);
}

void LibraryReader::stop_for_damaged_rows() const {
  stop_with("profiles: The file with all matrices " + names_.mat + " is damaged\n");
}

}  // namespace quorl
