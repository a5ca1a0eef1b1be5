#include "seqdb/write/name_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <thread>
#include <utility>

#include "runtime/errors/error_post.h"
#include "seqdb/volume_format.h"

namespace quorl {

std::unique_ptr<const NameLock> NameLock::get(const std::string& name, bool is_protein) {
  const std::string path = volume_file_name(name, is_protein, "lock");
  std::unique_ptr<NameLock> lock(new NameLock(path));
  for (bool told = false;;) {
    if (!lock->open()) {
      post_error("seqdb", SEV_ERROR, 0, 0, "Could not write %s: %s", path.c_str(),
                 std::strerror(errno));
      return nullptr;
    }
    const bool is_mine = lock->try_lock();
    // Whoever had it has removed the file, and others may have made a new one.
    if (is_mine && lock->is_current()) return lock;
    lock->close();
    if (is_mine) continue;
    if (!std::exchange(told, true)) {
      post_error("seqdb", SEV_WARNING, 0, 0, "Another run is making %s: waiting for its end",
                 name.c_str());
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

NameLock::~NameLock() {
  if (file_ >= 0 && is_current()) ::unlink(path_.c_str());
  close();
}

bool NameLock::open() {
  file_ = ::open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  // Another user's run may have been killed, and this one may be: everybody can open the file.
  if (file_ < 0 && errno == EACCES) {
    file_ = ::open(path_.c_str(), O_RDONLY | O_CLOEXEC);
    errno = EACCES;
  }
  if (file_ >= 0) ::fchmod(file_, 0666);
  return file_ >= 0;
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

bool NameLock::is_current() const {
  struct stat mine, current;
  return ::fstat(file_, &mine) == 0 && ::stat(path_.c_str(), &current) == 0 &&
         mine.st_dev == current.st_dev && mine.st_ino == current.st_ino;
}

void NameLock::close() {
  for (int* file : {&file_, &socket_}) {
    if (*file >= 0) ::close(*file);
    *file = -1;
  }
}

}  // namespace quorl
