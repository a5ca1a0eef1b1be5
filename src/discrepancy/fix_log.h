// What the fixes of the discrepancy report say that they did: a temporary file, which goes with the
// log, or any file of the caller's.
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

namespace quorl {

struct FixLog {
  std::FILE* file = nullptr;  // may be null
  bool written = false;       // something was written
  std::string display_name;
  std::string path;  // of the temporary file; empty for a file of the caller's
};

std::unique_ptr<FixLog, void (*)(FixLog*)> OpenLog(std::string_view display_name);
void FreeLog(FixLog* log);  // closes and removes a temporary file

void write_log(FixLog* log, std::string_view text);  // a null log takes nothing

// Writes its title before the first line, and an empty line behind the last one.
class LogSection {
 public:
  LogSection(FixLog* log, std::string title) : log_(log), title_(std::move(title)) {}
  LogSection(const LogSection&) = delete;
  LogSection& operator=(const LogSection&) = delete;
  ~LogSection() {
    if (began_) write_log(log_, "\n");
  }
  void add(std::string_view line) {
    if (!began_) write_log(log_, title_);
    began_ = true;
    write_log(log_, line);
  }

 private:
  FixLog* log_;
  std::string title_;
  bool began_ = false;
};

}  // namespace quorl
