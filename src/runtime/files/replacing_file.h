// A file that takes its place when it is complete: whoever looks there finds the old one or the new
// one, even after the program has been killed.
#pragma once

#include <optional>
#include <string>

namespace quorl {

// Behind the name of files that aren't complete yet, beside those whose place they will take.
inline constexpr char kUnfinished[] = ".unfinished";

class ReplacingFile {
 public:
  explicit ReplacingFile(const std::string& name);
  ~ReplacingFile();  // removes it, unless it has taken its place
  ReplacingFile(const ReplacingFile&) = delete;
  ReplacingFile& operator=(const ReplacingFile&) = delete;

  // Where to write it: beside its place, or right there when it can't be replaced or nothing can be
  // created beside it.
  const std::string& path() const { return path_; }
  bool take_place();

 private:
  std::string place_, path_;
};

// Where a new file can take the place of the one with that name: links are followed, also to what
// isn't there yet. None for a device, a pipe, a name such as "stdout", or what this user may not
// write.
std::optional<std::string> replaceable_place(const std::string& name);

}  // namespace quorl
