/*
 * Names, lists, writes and reads the text files of a matrix library. write_library_profile and
 * parse_library_profile are counterparts: the query's length, the query, three blocks of four
 * parameters, then a line of scores for each letter, so a change to one needs the same change in
 * the other. Parsing goes through TextReader, which consumes a text from its front. Failures to
 * open a file or to match the lists end the program through stop_with, while a damaged profile is
 * only reported as false.
 */
#include "legacy_engine/profile_library/matrix_library.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <string_view>
#include <system_error>
#include <type_traits>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/files/part_reader.h"
#include "runtime/text/text_number.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/profile_rescale.h"
#include "search_core/stats/valid_scores.h"
#include "seqdb/mapped_file.h"

namespace quorl {
namespace {

constexpr auto is_blank = [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; };

// Takes words, numbers and lines from the front of a text.
class TextReader {
 public:
  // Only views the text, which must outlive the reader and the words taken from it.
  explicit TextReader(std::string_view text) : rest_(text) {}

  // Gives an empty word once nothing but blanks is left, which is how read_name_list knows its
  // end.
  std::string_view word() {
    const auto begin = std::ranges::find_if_not(rest_, is_blank);
    const std::string_view word(begin, std::find_if(begin, rest_.end(), is_blank));
    rest_ = {word.end(), rest_.end()};
    return word;
  }
  // False for a word that is none; then nothing more can be taken.
  template <class T>
  bool number(T* value) {
    const char* const end = rest_.data() + rest_.size();
    // from_chars doesn't skip blanks itself. Line ends are blanks too, so a number may come from a
    // later line unless the reader was limited by line().
    const char* const begin = std::find_if_not(rest_.data(), end, is_blank);
    std::from_chars_result parsed;
    if constexpr (std::is_floating_point_v<T>) {
      parsed = real_from_chars(begin, end, *value);
    } else {
      parsed = std::from_chars(begin, end, *value);
    }
    rest_ = {parsed.ptr, end};
    // A number must reach to a blank or the end of the text: "12x" is refused although its first
    // two characters can be read.
    return parsed.ec == std::errc() && (parsed.ptr == end || is_blank(*parsed.ptr));
  }
  // Gives a reader for the rest of the current line and moves this one behind it. A last line
  // without a line end is taken whole.
  TextReader line() {
    const size_t end = rest_.find('\n');
    const std::string_view line = rest_.substr(0, end);
    rest_.remove_prefix(end == rest_.npos ? rest_.size() : end + 1);
    return TextReader(line);
  }

 private:
  std::string_view rest_;
};

bool read_parameters(TextReader* text, Quorl_KarlinBlk* block) {
  return text->number(&block->Lambda) && text->number(&block->K) && text->number(&block->logK) &&
         text->number(&block->H);
}

}  // namespace

// The initializers must follow the order of the struct's members. The base "data/lib" gives
// "data/lib.aux" and the directory "data/"; "lib" alone gives an empty directory.
MatrixLibraryNames profscanMakeFileNames(const std::string& base) {
  const size_t slash = base.rfind('/');
  return {base + ".aux", base + ".mat", base + ".sn",
          base + ".mn",  base + ".pn",  base.substr(0, slash == base.npos ? 0 : slash + 1)};
}

std::vector<std::string> read_name_list(const std::string& path, const std::string& problem) {
  const OwnedFile list(open_or_stop(path, "r", problem));
  const auto content = read_stream(list.get());
  std::vector<std::string> names;
  // A list that opens but can't be read gives no names, like an empty one.
  if (!content) return names;
  // A UTF-8 mark at the start would otherwise become part of the first name.
  TextReader text(without_utf8_mark(*content));
  for (auto name = text.word(); !name.empty(); name = text.word()) names.emplace_back(name);
  return names;
}

size_t countProfiles(const std::string& program, const std::vector<std::string>& sequences,
                     const std::vector<std::string>& matrices) {
  if (sequences.size() != matrices.size()) {
    stop_with(program + ": Sequences file has " + std::to_string(sequences.size()) +
              " entries; Matrices file has " + std::to_string(matrices.size()) +
              " entries; these should be equal\n");
  }
  return sequences.size();
}

std::string matrix_file_name(const std::string& checkpoint) {
  const size_t name = checkpoint.rfind('/') + 1;  // 0 without a directory
  const size_t ending = checkpoint.rfind(".ch");
  // A ".ch" in the directory doesn't count: "runs.chk/abc" becomes "runs.chk/abc.mtx", and
  // "runs/abc.chk" becomes "runs/abc.mtx".
  const bool has_ending = ending != checkpoint.npos && ending >= name;
  return checkpoint.substr(0, has_ending ? ending : checkpoint.npos) + ".mtx";
}

void stop_with(const std::string& text) {
  // The text goes through "%s" because it may contain paths, whose percent signs would otherwise
  // be taken for formats.
  post_error("ProfileLibrary", SEV_FATAL, 1, 0, "%s", text.c_str());
  std::exit(1);  // also when the program survives fatal messages
}

std::FILE* open_or_stop(const std::string& path, const char* mode, const std::string& problem) {
  std::FILE* file = Qel_FileOpen(path.c_str(), mode);
  if (!file) stop_with(problem + path + "\n");
  return file;
}

bool has_scaled_scores(double scale_factor) { return scale_factor < 0.99 || scale_factor > 1.01; }

int32_t unknown_residue_score(double scale_factor) {
  // The cast drops the fraction: a factor of 100 gives -100, one of 2.5 gives -2.
  return has_scaled_scores(scale_factor) ? static_cast<int32_t>(-scale_factor) : -1;
}

// The profile needs as many rows as its query has letters, since the reader takes both from the
// one length written. True means that the stream took all the text; buffered output can still fail
// when the caller closes the file.
bool write_library_profile(std::FILE* file, const LibraryProfile& profile) {
  std::string text;
  char number[64];
  const auto append = [&](const char* format, auto value) {
    text.append(number, std::snprintf(number, sizeof number, format, value));
  };
  append("%zu\n", profile.query.size());
  text += profile.query + "\n";
  // The reader expects the blocks and the four numbers in each in just this order.
  for (const Quorl_KarlinBlk& block : {profile.standard, profile.own, profile.ideal}) {
    for (double value : {block.Lambda, block.K, block.logK, block.H}) append("%le\n", value);
  }
  constexpr size_t kLongest = 13;  // a number of 32 bits and two blanks
  for (size_t i = 0; i < profile.rows.row_count(); ++i) {
    char row[kAminoAcidCodes * kLongest + 1];
    char* end = row;
    for (int letter = 0; letter < kAminoAcidCodes; ++letter) {
      // to_chars writes no closing zero, so the blanks follow the digits directly. The row's size
      // covers the longest number, 11 characters with its sign, in every column.
      end = std::to_chars(end, std::end(row), profile.rows[i][letter]).ptr;
      *end++ = ' ';
      *end++ = ' ';
    }
    *end++ = '\n';
    text.append(row, end);
  }
  return std::fwrite(text.data(), 1, text.size(), file) == text.size();
}

bool read_library_profile(const std::string& path, LibraryProfile* profile) {
  const PartReader file(path);  // which is faster than to map a small one
  // A negative size is treated as 0, and the empty text that results is refused by the parser for
  // want of a length.
  std::string content(static_cast<size_t>(std::max<int64_t>(file.size(), 0)), '\0');
  return file.read(0, content.size(), content.data()) &&
         parse_library_profile(content, true, profile);
}

bool parse_library_profile(std::string_view content, bool with_rows, LibraryProfile* profile) {
  constexpr int kLeastColumns = 26;
  TextReader text(content);
  size_t length = 0;
  if (!text.number(&length)) return false;
  profile->query = text.word();
  // The length must agree with the query that was really read before it decides the size of the
  // matrix, so a damaged number can't ask for a huge one.
  if (length == 0 || profile->query.size() != length) return false;
  for (Quorl_KarlinBlk* block : {&profile->standard, &profile->own, &profile->ideal}) {
    if (!read_parameters(&text, block)) return false;
  }
  // profile->rows keeps what it held before.
  if (!with_rows) return true;

  // Reading H stops before its line end. Without this step the first row would be that empty
  // remainder and the file would be refused.
  text.line();  // the end of the last number's
  profile->rows = SQuorlScoreMatrix(length, kAminoAcidCodes);
  for (size_t i = 0; i < length; ++i) {
    TextReader line = text.line();
    int32_t* const scores = profile->rows[i];
    // A row may have only 26 scores; the columns it lacks then keep the lowest score.
    std::fill_n(scores, kAminoAcidCodes, kScoreMin);
    int count = 0;
    while (count < kAminoAcidCodes && line.number(&scores[count])) ++count;
    // A missing row reads as an empty line with a count of 0, so a file cut short fails here.
    if (count < kLeastColumns || !are_valid_scores({scores, kAminoAcidCodes})) return false;
  }
  return true;
}

// `number` must be a valid index into the library's profiles. The length and K must be equal
// exactly, Lambda only nearly.
bool belongs_to(const LibraryProfile& profile, const ProfileParameters& library, size_t number) {
  const auto& [length, K] = library.profiles[number];
  const double lambda = RPSfindUngappedLambda(library.matrix.c_str());
  // Lambda shrinks as scores are scaled up, so multiplying by the factor gives that of plain
  // scores: 0.0026 at a factor of 100 becomes 0.26. Against an expected 0.25 that is 4 percent off
  // and passes; 0.27 would be 8 percent off and fail. An expected 0 skips this test.
  const double scaled_lambda = profile.ideal.Lambda * library.scale_factor;
  return profile.query.size() == static_cast<size_t>(length) && profile.own.K == K &&
         (lambda == 0 || std::abs(scaled_lambda / lambda - 1) < 0.05);
}

}  // namespace quorl
