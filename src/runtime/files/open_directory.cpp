/*
 * Holds a directory by its descriptor and reaches its contents through the descriptor's entry in
 * /proc, so that renaming or replacing the directory doesn't lead elsewhere. Directories inside
 * are opened through that path, and readable_path turns it back into a name for people.
 */
#include "runtime/files/open_directory.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

namespace quorl {

namespace {

constexpr char kOpenFiles[] = "/proc/self/fd/";

}  // namespace

OpenDirectory::OpenDirectory(const std::filesystem::path& name) : name_(name) {
  open(name / ".", 0);
}

OpenDirectory::OpenDirectory(const OpenDirectory& above, const std::filesystem::path& name)
    : name_(above.name_ / name) {
  open(above.path_ / name, O_NOFOLLOW);
}

// Swapping leaves the old descriptor to `other`, whose destructor closes it.
OpenDirectory& OpenDirectory::operator=(OpenDirectory&& other) noexcept {
  std::swap(file_, other.file_);
  std::swap(path_, other.path_);
  std::swap(name_, other.name_);
  return *this;
}

OpenDirectory::~OpenDirectory() {
  if (file_ >= 0) ::close(file_);
}

void OpenDirectory::open(const std::filesystem::path& path, int flags) {
  // O_PATH needs no read permission on the directory itself.
  file_ = ::open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC | flags);
  path_ = kOpenFiles + std::to_string(file_);
  // A system may have no /proc.
  if (file_ >= 0 && ::access(path_.c_str(), F_OK) != 0) path_ = path;
}

struct stat OpenDirectory::status() const {
  struct stat status = {};
  ::fstat(file_, &status);
  return status;
}

bool OpenDirectory::lies_at(const std::filesystem::path& path) const {
  struct stat there;
  const struct stat own = status();
  // lstat doesn't follow a link, so a link to this directory at `path` doesn't count.
  return ::lstat(path.c_str(), &there) == 0 && there.st_dev == own.st_dev &&
         there.st_ino == own.st_ino;
}

std::string readable_path(const std::string& path) {
  if (!path.starts_with(kOpenFiles)) return path;
  // In "/proc/self/fd/5/a/b" the search starts at the 5 and stops before "/a/b", which is put
  // behind the link's target.
  const size_t end = std::min(path.find('/', sizeof kOpenFiles - 1), path.size());
  std::error_code error;
  const auto directory = std::filesystem::read_symlink(path.substr(0, end), error);
  return error ? path : directory.string() + path.substr(end);
}

}  // namespace quorl
