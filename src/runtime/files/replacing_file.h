// A file that takes its place when it is complete: whoever looks there finds the old one or the new
// one, even after the program has been killed.
#pragma once

#include <string>

namespace quorl {

class ReplacingFile {
 public:
  explicit ReplacingFile(const std::string& place);
  ~ReplacingFile();  // removes it, unless it has taken its place
  ReplacingFile(const ReplacingFile&) = delete;
  ReplacingFile& operator=(const ReplacingFile&) = delete;

  // Where to write it: beside its place, or right there when that is a device, a pipe or a name
  // such as "stdout", or when this user can't create files beside it.
  const std::string& path() const { return path_; }
  bool take_place();

 private:
  std::string place_, path_;
};

}  // namespace quorl
