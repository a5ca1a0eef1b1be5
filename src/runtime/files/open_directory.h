// A directory that stays the one that was opened, whatever others put in its place meanwhile.
#pragma once

#include <sys/stat.h>

#include <filesystem>
#include <string>
#include <utility>

namespace quorl {

class OpenDirectory {
 public:
  OpenDirectory() = default;
  explicit OpenDirectory(const std::filesystem::path& name);
  // A directory in another one, which is no link.
  OpenDirectory(const OpenDirectory& above, const std::filesystem::path& name);
  OpenDirectory(OpenDirectory&& other) noexcept { *this = std::move(other); }
  OpenDirectory& operator=(OpenDirectory&& other) noexcept;
  ~OpenDirectory();

  explicit operator bool() const { return file_ >= 0; }
  // Leads there in this process only. When the directory can't be opened nothing is there.
  const std::filesystem::path& path() const { return path_; }
  const std::filesystem::path& name() const { return name_; }  // for messages
  struct stat status() const;
  // Is it still what lies at the path?
  bool lies_at(const std::filesystem::path& path) const;

 private:
  void open(const std::filesystem::path& path, int flags);

  int file_ = -1;
  std::filesystem::path path_, name_;
};

// A path through an open directory as people know it; any other as it is.
std::string readable_path(const std::string& path);

}  // namespace quorl
