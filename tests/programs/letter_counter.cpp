// Counts letters in a FASTA file with several threads: a small program that stands on the runtime
// as the suite's programs do.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/mapped_file.h"
#include "runtime/process_main.h"
#include "runtime/settings/arguments.h"
#include "runtime/settings/config_values.h"
#include "runtime/threads/locks.h"
#include "runtime/threads/threads.h"

using namespace quorl;

namespace {

// Counts how often the chosen letters occur in the sequence lines of a FASTA file. The main thread
// maps the file, cuts it into views of lines and then works beside the threads it starts, all of
// them on one `Count`. The views point into the mapping, so it must stay open until the last
// thread has been joined.
constexpr Arg kOptions[] = {
    {"FASTA file", nullptr, nullptr, nullptr, false, 'i', kArgFileIn},
    {"Letters to count", nullptr, nullptr, nullptr, true, 'l', kArgString},
    {"Number of threads", "1", "1", "64", true, 'a', kArgInteger},
    {"Log file", nullptr, nullptr, nullptr, true, 'L', kArgFileOut},
};
ArgTable<kOptions> options;

struct Count {
  std::vector<std::string_view> lines;
  std::string letters;
  std::atomic<size_t> next_line = 0;
  QelMutex mutex = nullptr;  // guards the total
  int64_t total = 0;
};

void* count_lines(void* data) {
  auto& count = *static_cast<Count*>(data);
  int64_t own = 0;
  // The atomic increment gives each line to exactly one thread. Each thread also draws one number
  // past the end before it stops: 3 lines and 2 threads leave the counter at 5.
  for (size_t line; (line = count.next_line++) < count.lines.size();) {
    own += std::ranges::count_if(
        count.lines[line], [&](char c) { return count.letters.find(c) != std::string::npos; });
    if (count.lines[line].find('*') != std::string_view::npos) {
      post_error("counter", SEV_WARNING, 2, 1, "line %zu holds a stop", line + 1);
    }
  }
  // Each thread adds its sum once, at its end, so the lock is taken once for a thread and not for
  // each line.
  MutexGuard hold(count.mutex);
  count.total += own;
  return nullptr;
}

}  // namespace

int16_t quorl::Qel_Main() {
  if (!Qel_GetArgs("letter_counter 1.0", options.size(), options.data())) return 1;
  if (const char* log = options['L'].strvalue) {
    if (!Qel_ErrSetLogfile(log, kLogBanner)) return 1;
    Qel_ErrSetOpts(0, 1);
  }
  MemMap* file = Qel_MemMapInit(options['i'].strvalue);
  if (!file) {
    post_error("counter", SEV_FATAL, 3, 0, "Cannot read %s", options['i'].strvalue);
    return 1;
  }

  Count count;
  char letters[64];
  Qel_GetAppParam("letter_counter", "Count", "Letters", "ACGT", letters, sizeof letters);
  count.letters = options['l'].strvalue ? options['l'].strvalue : letters;
  std::string_view rest(file->map_start, static_cast<size_t>(file->file_size));
  while (!rest.empty()) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    if (!line.starts_with('>')) count.lines.push_back(line);
    // A last line without a newline has nothing to skip after it. For a rest of "AC" the line size
    // plus 1 is 3, and the minimum holds it to 2, since `remove_prefix` must not go past the end.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
  }

  std::vector<QelThread> threads;
  // The count starts at 1 because the main thread counts, too: "-a 4" starts three. If a thread
  // can't be started, the others take its lines.
  for (int i = 1; i < options['a'].intvalue; ++i) {
    if (QelThread thread = QelThreadCreate(count_lines, &count)) threads.push_back(thread);
  }
  count_lines(&count);
  // After the joins nothing else uses the mutex or the total, so one can be destroyed and the
  // other read without a lock.
  for (QelThread thread : threads) QelThreadJoin(thread, nullptr);
  QelMutexDestroy(count.mutex);

  std::printf("%lld\n", static_cast<long long>(count.total));
  Qel_MemMapFini(file);
  Qel_FreeArgs(options.size(), options.data());
  return 0;
}
