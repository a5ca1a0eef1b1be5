/*
 * Reads parts of one file at given offsets through a descriptor held for the reader's lifetime.
 */
#include "runtime/files/part_reader.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace quorl {

PartReader::PartReader(const std::string& path)
    : file_(::open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
  struct stat status;
  if (file_ >= 0 && ::fstat(file_, &status) == 0) size_ = status.st_size;
}

PartReader::~PartReader() {
  if (file_ >= 0) ::close(file_);
}

bool PartReader::read(int64_t offset, size_t size, void* to) const {
  // Counts the bytes asked for, even when the read then fails.
  read_.fetch_add(static_cast<int64_t>(size), std::memory_order_relaxed);
  for (auto* next = static_cast<char*>(to); size > 0;) {
    // pread leaves the shared file position alone and may deliver less than asked, hence the loop.
    // Reaching the end of the file early is a failure.
    const ssize_t count = ::pread(file_, next, size, offset);
    if (count <= 0) return false;
    next += count;
    offset += count;
    size -= static_cast<size_t>(count);
  }
  return true;
}

}  // namespace quorl
