#include "apps/qcluster/progress.h"

#include "runtime/clock.h"
#include "runtime/files/files.h"

namespace quorl {

void print_progress(std::FILE* file, const std::string& text) {
  if (!file) return;
  char time[32];
  Qel_DayTimeStr(time, true, true);
  Qel_FilePuts((std::string(time) + ' ' + text + '\n').c_str(), file);
  std::fflush(file);
}

}  // namespace quorl
