#include "seqdb/write/name_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <thread>
#include <utility>

#include "runtime/errors/error_post.h"
#include "seqdb/file_places.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

// Is a run at work whose lock this user may not open? A new one is locked in a moment.
bool is_locked(const std::string& path) {
  struct stat status;
  if (::lstat(path.c_str(), &status) != 0) return false;
  if (std::time(nullptr) <= status.st_ctim.tv_sec + 1) return true;
  char number[64];
  std::snprintf(number, sizeof number, " %02x:%02x:%llu ", major(status.st_dev),
                minor(status.st_dev), static_cast<unsigned long long>(status.st_ino));
  std::ifstream locks("/proc/locks");
  for (std::string line; std::getline(locks, line);) {
    if (line.find(number) != line.npos) return true;
  }
  return false;
}

}  // namespace

// Whoever can open the file can lock it, for ever if he likes. So only those can open it who could
// replace the database anyway.
NameLock::NameLock(const std::string& name, bool is_protein)
    : path_(volume_file_name(name, is_protein, "lock")) {
  struct stat above;
  if (::stat((std::filesystem::path(path_).parent_path() / ".").c_str(), &above) != 0) return;
  is_private_ = above.st_mode & S_ISVTX;
  if (is_private_) {
    path_ += '.' + std::to_string(::geteuid());
  } else {
    const mode_t writers = above.st_mode & (S_IWGRP | S_IWOTH);
    mode_ |= writers | writers << 1;  // they may read it, too
  }
}

std::unique_ptr<NameLock> NameLock::get(const std::string& name, bool is_protein) {
  std::unique_ptr<NameLock> lock(new NameLock(name, is_protein));
  const auto fail = [&lock](int error) {
    post_error("seqdb", SEV_ERROR, 0, 0, "Could not write %s: %s", lock->path_.c_str(),
               std::strerror(error));
    return nullptr;
  };
  for (bool told = false;;) {
    const int error = lock->open();
    if (error == 0) {
      const bool is_mine = lock->try_lock();
      // Whoever had it has removed the file, and others may have made a new one.
      if (is_mine && lock->is_current()) return lock;
      lock->close();
      if (is_mine) continue;
    } else if (error != EEXIST) {
      return fail(error);
    } else if (lock->is_private_ || !is_locked(lock->path_)) {
      if (::unlink(lock->path_.c_str()) == 0 || errno == ENOENT) continue;
      return fail(errno);
    }
    if (!std::exchange(told, true)) {
      post_error("seqdb", SEV_WARNING, 0, 0, "Another run is making %s: waiting for its end",
                 name.c_str());
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

NameLock::~NameLock() {
  if (file_ >= 0 && !stays_ && is_current()) ::unlink(path_.c_str());
  close();
}

// 0 or what went wrong: EEXIST when something is there that this run can't lock.
int NameLock::open() {
  constexpr int kFlags = O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  do {
    file_ = ::open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | kFlags, mode_);
    if (file_ >= 0) return 0;
    if (errno != EEXIST) return errno;
    was_there_ = true;
    file_ = ::open(path_.c_str(), O_RDWR | kFlags);
    // That of another user can often be read only, which is enough.
    if (file_ < 0 && errno == EACCES) file_ = ::open(path_.c_str(), O_RDONLY | kFlags);
  } while (file_ < 0 && errno == ENOENT);  // its run has just ended
  if (file_ < 0) return errno == EACCES || errno == ELOOP || errno == ENXIO ? EEXIST : errno;
  struct stat status;
  const bool is_lock = ::fstat(file_, &status) == 0 && S_ISREG(status.st_mode) &&
                       (!is_private_ || status.st_uid == ::geteuid());
  if (is_lock) return 0;
  close();
  return EEXIST;
}

bool NameLock::try_lock() {
  if (::flock(file_, LOCK_EX | LOCK_NB) == 0) return true;
  if (errno == EWOULDBLOCK) return false;
  // Some file systems have no locks. A socket without a file has a name that only one process of
  // the machine can have, and that goes with it.
  struct stat status;
  sockaddr_un name = {.sun_family = AF_UNIX, .sun_path = {}};
  if (::fstat(file_, &status) != 0) return true;
  std::snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "quorl %llx %llx",
                static_cast<unsigned long long>(status.st_dev),
                static_cast<unsigned long long>(status.st_ino));
  socket_ = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  return ::bind(socket_, reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0 ||
         errno != EADDRINUSE;
}

bool NameLock::is_current() const { return path_exists(path_) && !is_taken(); }

bool NameLock::is_taken() const {
  struct stat mine, current;
  return ::fstat(file_, &mine) == 0 && ::lstat(path_.c_str(), &current) == 0 &&
         (mine.st_dev != current.st_dev || mine.st_ino != current.st_ino);
}

void NameLock::close() {
  for (int* file : {&file_, &socket_}) {
    if (*file >= 0) ::close(*file);
    *file = -1;
  }
}

}  // namespace quorl
