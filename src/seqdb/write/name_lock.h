// Keeps the runs apart that make something of one name.
#pragma once

#include <sys/types.h>

#include <memory>
#include <string>

namespace quorl {

// The file "db.plock" or "db.nlock", which one run at a time has. When that ends, however it
// happens, the system unlocks the file. In a directory such as /tmp, where nobody can replace
// another's files, each user has one: "db.plock.1000".
class NameLock {
 public:
  // Waits for its turn, and says so. Null after a message when the file can't be written.
  static std::unique_ptr<NameLock> get(const std::string& name, bool is_protein);
  ~NameLock();
  NameLock(const NameLock&) = delete;
  NameLock& operator=(const NameLock&) = delete;

  bool was_there() const { return was_there_; }  // a run may have been killed
  // Leaves it there for the next run, when there is more that only another user can remove.
  void leave() { stays_ = true; }
  bool is_taken() const;  // by another run, after somebody has removed the file

 private:
  NameLock(const std::string& name, bool is_protein);
  int open();
  bool try_lock();
  bool is_current() const;
  void close();

  std::string path_;
  bool is_private_ = false;  // to its user
  bool was_there_ = false, stays_ = false;
  mode_t mode_ = 0600;
  int file_ = -1;
  int socket_ = -1;  // where files can't be locked
};

}  // namespace quorl
