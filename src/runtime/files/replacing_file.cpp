#include "runtime/files/replacing_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <random>

#include "runtime/files/files.h"

namespace quorl {

ReplacingFile::ReplacingFile(const std::string& place) : place_(place), path_(place) {
  struct stat old = {};
  const bool has_old = ::stat(place.c_str(), &old) == 0;
  const bool may_replace = S_ISREG(old.st_mode) && ::access(place.c_str(), W_OK) == 0;
  if (standard_stream(place.c_str()) || (has_old && !may_replace)) return;
  if (has_old && std::filesystem::is_symlink(place)) place_ = std::filesystem::canonical(place);
  const std::string beside = place_ + '.' + std::to_string(std::random_device()()) + ".unfinished";
  const int file = ::open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  if (file < 0) return;
  if (has_old) ::fchmod(file, old.st_mode);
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
