/*
 * Picks the place that a new file will take, following links, and creates an empty file beside it
 * under a random name. The caller writes to path(), and take_place() renames that file over the
 * old one in a single step. Until then path_ and place_ differ, which tells the destructor to
 * remove it.
 */
#include "runtime/files/replacing_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <random>

#include "runtime/files/files.h"

namespace quorl {

std::optional<std::string> replaceable_place(const std::string& name) {
  struct stat old;
  if (standard_stream(name.c_str())) return std::nullopt;
  if (::stat(name.c_str(), &old) == 0) {
    if (!S_ISREG(old.st_mode) || ::access(name.c_str(), W_OK) != 0) return std::nullopt;
  } else if (errno != ENOENT) {
    return std::nullopt;
  }
  std::filesystem::path place = name;
  std::error_code error;
  while (std::filesystem::is_symlink(place, error)) {
    // A relative target counts from the link's directory: a/b linked to c gives a/c, while an
    // absolute target replaces the whole path.
    place = place.parent_path() / std::filesystem::read_symlink(place, error);
  }
  return place;
}

ReplacingFile::ReplacingFile(const std::string& name) {
  const std::optional<std::string> place = replaceable_place(name);
  place_ = path_ = place.value_or(name);
  if (!place) return;
  const std::string beside = place_ + '.' + std::to_string(std::random_device()()) + kUnfinished;
  const int file = ::open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  if (file < 0) return;
  struct stat old;
  // Without this, the rename would give the place the new file's permissions.
  if (::stat(place_.c_str(), &old) == 0) ::fchmod(file, old.st_mode);
  ::close(file);
  path_ = beside;
}

ReplacingFile::~ReplacingFile() {
  if (path_ != place_) ::unlink(path_.c_str());
}

bool ReplacingFile::take_place() {
  if (path_ != place_ && std::rename(path_.c_str(), place_.c_str()) != 0) return false;
  path_ = place_;
  return true;
}

}  // namespace quorl
