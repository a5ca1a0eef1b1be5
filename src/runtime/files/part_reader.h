// A file of which parts are read, by any number of threads. What is needed once comes faster so
// than from a mapped file, whose pages cost more to map than to copy.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>

namespace quorl {

class PartReader {
 public:
  explicit PartReader(const std::string& path);
  ~PartReader();
  PartReader(const PartReader&) = delete;
  PartReader& operator=(const PartReader&) = delete;

  int64_t size() const { return size_; }  // bytes; -1 when the file can't be read
  int number() const { return file_; }    // of the open file
  // False when the file does not have that part.
  bool read(int64_t offset, size_t size, void* to) const;
  // Whether so much was read that the mapped file would have been faster.
  bool is_overused() const {
    constexpr int64_t kCopiesForMapping = 10;
    return read_.load(std::memory_order_relaxed) > kCopiesForMapping * size_;
  }

 private:
  int file_;
  int64_t size_ = -1;
  mutable std::atomic<int64_t> read_ = 0;  // bytes
};

}  // namespace quorl
