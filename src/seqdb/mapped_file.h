// Whole files for reading, in place: mapped into memory, or read into it where the file system
// can't map them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace quorl {

// A cheap value: copies share the content, which lives as long as any of them.
struct MFILE {
  std::span<const uint8_t> bytes;
  std::shared_ptr<const void> content;  // null when there is no file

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

// No message when the file can't be read.
MFILE QelOpenMFILE(const std::string& path);

}  // namespace quorl
