/*
 * Keeps a log in a temporary file. The pointer that OpenLog returns has FreeLog as its deleter, so
 * the file is closed and removed with its owner; writing in between also marks the log as used.
 */
#include "discrepancy/fix_log.h"

#include "runtime/files/files.h"

namespace quorl {

std::unique_ptr<FixLog, void (*)(FixLog*)> OpenLog(std::string_view display_name) {
  std::unique_ptr<FixLog, void (*)(FixLog*)> log(new FixLog, FreeLog);
  log->display_name = display_name;
  log->path = Qel_TmpNam();
  if (!log->path.empty()) log->file = Qel_FileOpen(log->path.c_str(), "w");
  return log;
}

void FreeLog(FixLog* log) {
  if (!log) return;
  // Without a path the file is the caller's, and it stays open and in place.
  if (!log->path.empty()) {
    if (log->file) Qel_FileClose(log->file);
    Qel_FileRemove(log->path.c_str());
  }
  delete log;
}

void write_log(FixLog* log, std::string_view text) {
  if (!log || !log->file) return;
  Qel_FileWrite(text.data(), 1, text.size(), log->file);
  log->written = true;
}

}  // namespace quorl
