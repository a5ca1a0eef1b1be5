/*
 * Reads lists of numbers in either of two forms and writes the binary one. The first four bytes
 * decide: the mark, then a count and that many big-endian words, or else text that is parsed line
 * by line. Both public functions go through the same reader, but only the one that returns a list
 * also searches the database directories.
 */
#include "seqdb/kx_list_file.h"

#include <algorithm>
#include <atomic>
#include <charconv>

#include "runtime/byte_order.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/text/text.h"
#include "seqdb/db_search_path.h"
#include "seqdb/mapped_file.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

constexpr uint32_t kBinaryMark = 0xFFFFFFFF;
constexpr size_t kBinaryHeader = 8;  // the mark and the count

void post_unable_to_open(const std::string& path) {
  post_error("readdb", SEV_ERROR, 0, 0, "Unable to open file %s", path.c_str());
}

// The number that each line begins with; other lines have none.
std::vector<int32_t> numbers_of_lines(std::string_view text, const std::string& path) {
  std::vector<int32_t> numbers;
  bool has_further = false;
  while (!text.empty()) {
    std::string_view line = take_line(text);
    while (!line.empty() && is_space(line.front())) line.remove_prefix(1);
    // `from_chars` takes a minus sign but no plus sign.
    if (line.starts_with('+')) line.remove_prefix(1);
    int32_t number;
    const char* const end = line.data() + line.size();
    const auto [rest, error] = std::from_chars(line.data(), end, number);
    // Skips empty lines, comments and numbers too large for 32 bits, such as 3000000000.
    if (error != std::errc()) continue;
    numbers.push_back(number);
    const char* const next =
        std::find_if(rest, end, [](char c) { return !is_space(c) && c != ',' && c != ';'; });
    // "12, 34" sets this, since a digit follows the separators; "12 abc" and "12abc" don't.
    has_further |= next != rest && next != end && is_digit(*next);
  }
  static std::atomic_flag is_told;  // a database is opened, and its list read, several times a run
  // The flag serves all files, so after one warning the rest of the run stays silent. It is tested
  // last, so that a list without complaints doesn't use it up.
  if ((has_further || numbers.empty()) && !is_told.test_and_set()) {
    post_error("readdb", SEV_WARNING, 0, 0,
               numbers.empty() ? "%s holds no numbers"
                               : "Only the first number of each line of %s is read",
               path.c_str());
  }
  return numbers;
}

// The file as given, else one of its name in the database directories.
std::string find_list(const std::string& path) {
  // An empty file counts as not found, and the search goes on.
  if (Qel_FileLength(path.c_str()) > 0) return path;
  for (const std::string& directory : database_directories()) {
    const std::string there = directory + "/" + Qel_FileNameFind(path.c_str());
    if (Qel_FileLength(there.c_str()) > 0) return there;
  }
  return "";
}

// The path is the one that messages name.
std::shared_ptr<Int4List> read_list(const MFILE& file, const std::string& path) {
  if (!file) {
    post_unable_to_open(path);
    return nullptr;
  }
  auto list = std::make_shared<Int4List>();
  const NumberTable words(file.bytes.data());
  // The size is tested before the first word is read; a file as short as "7" is text.
  if (file.bytes.size() < 4 || words[0] != kBinaryMark) {
    list->values = numbers_of_lines(without_utf8_mark(as_text(file.bytes)), path);
    return list;
  }
  // A file that ends within the header gets count 0 and then fails the size test below.
  const uint32_t count = file.bytes.size() < kBinaryHeader ? 0 : words[1];
  // In 64 bits, because a damaged count of 0x40000000 times 4 would wrap to 0 in 32 bits and pass.
  if (file.bytes.size() < kBinaryHeader + 4 * uint64_t{count}) {
    post_error("readdb", SEV_ERROR, 0, 0, "File %s is truncated", path.c_str());
    return nullptr;
  }
  list->values.resize(count);
  for (uint32_t i = 0; i < count; ++i) list->values[i] = static_cast<int32_t>(words[2 + i]);
  return list;
}

}  // namespace

std::shared_ptr<Int4List> Int4ListReadFromFile(const std::string& path) {
  return read_list(QelOpenMFILE(find_list(path)), path);
}

int32_t readdb_MakeKxFileBinary(const char* path, const char* binary_path) {
  const std::shared_ptr<Int4List> list = read_list(QelOpenMFILE(path), path);
  if (!list) return -1;
  std::vector<int32_t>& numbers = list->values;
  // Duplicates stay, and the returned count includes them.
  std::erase_if(numbers, [](int32_t number) { return number <= 0; });
  std::sort(numbers.begin(), numbers.end());

  std::FILE* out = Qel_FileOpen(binary_path, "wb");
  if (!out) {
    post_unable_to_open(binary_path);
    return -1;
  }
  std::vector<uint32_t> words = {kBinaryMark, static_cast<uint32_t>(numbers.size())};
  words.insert(words.end(), numbers.begin(), numbers.end());
  for (uint32_t& word : words) store_big_endian(&word, word);
  const bool written =
      Qel_FileWrite(words.data(), sizeof words[0], words.size(), out) == words.size();
  // Closing comes first in the condition, so the file is closed even after a failed write, and a
  // failure to close also gives -1.
  return Qel_FileClose(out) && written ? static_cast<int32_t>(numbers.size()) : -1;
}

}  // namespace quorl
