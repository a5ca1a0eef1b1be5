// Keeps the runs apart that make something of one name.
#pragma once

#include <memory>
#include <string>
#include <utility>

namespace quorl {

// The file "db.plock" or "db.nlock", which one run at a time has. When that ends, however it
// happens, the system unlocks the file.
class NameLock {
 public:
  // Waits for its turn, and says so. Null after a message when the file can't be written.
  static std::unique_ptr<const NameLock> get(const std::string& name, bool is_protein);
  ~NameLock();
  NameLock(const NameLock&) = delete;
  NameLock& operator=(const NameLock&) = delete;

 private:
  explicit NameLock(std::string path) : path_(std::move(path)) {}
  bool open();
  bool try_lock();
  bool is_current() const;
  void close();

  const std::string path_;
  int file_ = -1;
  int socket_ = -1;  // where files can't be locked
};

}  // namespace quorl
