/*
 * Collects bytes in a buffer and hands them to the system in pieces of kPiece bytes, which begin
 * at multiples of that size in the file. Both ways of opening end in open, which resets the
 * counters; write fills the buffer and close sends what is left. A failure sets failed_, after
 * which nothing more is written, and close still tells of it, so callers needn't check each write.
 */
#include "seqdb/index/output_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "runtime/errors/error_post.h"
#include "runtime/files/open_directory.h"

namespace quorl {

namespace {

void post_failure(const std::string& path, int error) {
  post_error("seqdb", SEV_ERROR, 0, 0, "Could not write %s: %s", readable_path(path).c_str(),
             std::strerror(error));
}

}  // namespace

OutputFile::~OutputFile() {
  if (is_open()) ::close(file_);
}

bool OutputFile::create(const std::string& path) {
  if (::unlink(path.c_str()) != 0 && errno != ENOENT) {  // open would only say that it exists
    failed_ = true;
    post_failure(path, errno);
    return false;
  }
  return open(path, O_CREAT | O_EXCL);
}

bool OutputFile::rewrite(const std::string& path) { return open(path, O_TRUNC); }

bool OutputFile::open(const std::string& path, int flags) {
  path_ = path;
  file_ = ::open(path.c_str(), O_WRONLY | O_CLOEXEC | flags, 0666);
  failed_ = !is_open();
  used_ = 0;
  flushed_ = 0;
  if (failed_) {
    post_failure(path, errno);
  } else if (!buffer_) {
    // Kept when the object opens another file later.
    buffer_ = std::make_unique_for_overwrite<uint8_t[]>(kPiece + kRoom);
  }
  return !failed_;
}

void OutputFile::write(const void* bytes, size_t size) {
  for (auto* next = static_cast<const uint8_t*>(bytes); size > 0;) {
    if (used_ >= kPiece) write_piece();
    const size_t some = std::min(size, kPiece - used_);
    std::memcpy(buffer_.get() + used_, next, some);
    used_ += some;
    next += some;
    size -= some;
  }
}

// Up to kRoom bytes may lie behind the piece; they move to the front. Being fewer than kPiece,
// they can't overlap their new place.
void OutputFile::write_piece() {
  write_through(buffer_.get(), kPiece);
  used_ -= kPiece;
  std::memcpy(buffer_.get(), buffer_.get() + kPiece, used_);
}

void OutputFile::write_through(const uint8_t* bytes, size_t size) {
  // Counted whatever the outcome, so position() advances even after a failure.
  flushed_ += int64_t(size);
  while (size > 0 && !failed_) {
    const ssize_t written = ::write(file_, bytes, size);
    if (written >= 0) {
      // The system may take less than was offered; the loop goes on with the rest.
      bytes += written;
      size -= size_t(written);
    } else if (errno != EINTR) {
      post_failure(path_, errno);
      failed_ = true;
    }
  }
}

bool OutputFile::close() {
  if (!is_open()) return !failed_;
  if (used_ >= kPiece) write_piece();
  write_through(buffer_.get(), used_);
  used_ = 0;
  if (::close(file_) != 0 && !failed_) {
    post_failure(path_, errno);
    failed_ = true;
  }
  file_ = -1;
  return !failed_;
}

}  // namespace quorl
