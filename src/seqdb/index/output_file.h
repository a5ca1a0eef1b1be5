// A file that is written from its start to its end in large pieces. The system keeps it in memory
// as it was written: from pieces of the size of a huge page, which start where such pages do, a
// search takes a twentieth less.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "runtime/byte_order.h"

namespace quorl {

class OutputFile {
 public:
  OutputFile() = default;
  ~OutputFile();  // what hasn't been closed may be incomplete
  OutputFile(const OutputFile&) = delete;
  OutputFile& operator=(const OutputFile&) = delete;

  // Makes a new file; whoever still reads an old one of that name keeps it. False after a message.
  bool create(const std::string& path);
  bool rewrite(const std::string& path);  // an existing file, such as a temporary one
  bool is_open() const { return file_ >= 0; }
  int64_t position() const { return flushed_ + int64_t(used_); }
  // Failures are reported once and make every later close and check fail.
  bool good() const { return is_open() && !failed_; }

  void write(const void* bytes, size_t size);
  void write(std::string_view text) { write(text.data(), text.size()); }
  void write_number(uint32_t value) {  // most significant byte first
    store_big_endian(room(), value);
    advance(sizeof value);
  }

  // For those who make bytes in place: a free stretch of at most kRoom bytes, and how much of it
  // was used.
  static constexpr size_t kRoom = 64 * 1024;
  uint8_t* room() {
    if (used_ >= kPiece) write_piece();
    return buffer_.get() + used_;
  }
  void advance(size_t size) { used_ += size; }

  // False when anything did not reach the file.
  bool close();

 private:
  static constexpr size_t kPiece = 2 << 20;

  bool open(const std::string& path, int flags);
  void write_piece();
  void write_through(const uint8_t* bytes, size_t size);

  std::string path_;
  int file_ = -1;
  bool failed_ = false;
  std::unique_ptr<uint8_t[]> buffer_;  // for a piece and kRoom bytes of the next one
  size_t used_ = 0;
  int64_t flushed_ = 0;
};

}  // namespace quorl
