// Whole files for reading, in place: mapped into memory, or read into it where the file system
// can't map them.
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace quorl {

class PartReader;  // runtime/files/part_reader.h

// A cheap value: copies share the content, which lives as long as any of them.
struct MFILE {
  std::span<const uint8_t> bytes;
  std::shared_ptr<const void> content;      // null when there is no file
  std::shared_ptr<const PartReader> parts;  // the same file, to be copied from; may be null
  std::pair<dev_t, ino_t> identity = {};    // the same for all paths that led to the file

  explicit operator bool() const { return content != nullptr; }
  // A stretch of the file; empty when it doesn't lie inside.
  std::span<const uint8_t> part(size_t begin, size_t end) const {
    return begin <= end && end <= bytes.size() ? bytes.subspan(begin, end - begin)
                                               : std::span<const uint8_t>();
  }
};

inline std::string_view as_text(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Some systems begin a text with a mark of its encoding.
inline std::string_view without_utf8_mark(std::string_view text) {
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  return text.substr(text.starts_with(kMark) ? kMark.size() : 0);
}

// Takes the first line off a text and gives it without its line feed.
inline std::string_view take_line(std::string_view& text) {
  const size_t end = std::min(text.find('\n'), text.size());
  const std::string_view line = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return line;
}

// Of a database the file that belongs at the path, wherever it lies (file_places.h). No message
// when it can't be read. What is read from its beginning to its end comes faster in parts.
MFILE QelOpenMFILE(const std::string& path, bool in_parts = false);

// All that is left of a stream; null when reading fails.
std::shared_ptr<const std::string> read_stream(std::FILE* stream);

}  // namespace quorl
