/*
 * Starts, counts, joins and ends threads on top of pthreads. QelThreadCreateEx packs the creator's
 * program name, log file name and error options into a Start, which run_thread unpacks in the new
 * thread before it calls the function. Whether that function returns or calls QelThreadExit,
 * end_thread runs the exit handlers and releases what the thread kept. The count in
 * running_threads goes up before a thread is created and down at the close of end_thread, and
 * QelThreadJoinAll waits for it to reach 0.
 */
#include "runtime/threads/threads.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "runtime/errors/error_log.h"
#include "runtime/huge_pages.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_build.h"
#include "runtime/threads/thread_context.h"
#include "runtime/threads/thread_slots.h"

namespace quorl {

namespace {

using ExitHandler = std::pair<ThreadExitFunction, void*>;
thread_local std::vector<ExitHandler> exit_handlers;

// Threads that were started here, are no daemons and have not ended yet.
std::atomic<int32_t> running_threads = 0;
// False in the main thread and in threads started elsewhere, so their QelThreadExit leaves the
// shared count as it is.
thread_local bool counts_as_running = false;

// What a thread takes over from its creator.
struct Start {
  ThreadFunction function;
  void* argument;
  ThreadExitFunction on_exit;
  void* exit_data;
  bool counts_as_running;
  Owned<char> program_name;
  std::string log_file;
  ErrorOptions options;
};

void run_exit_handlers() {
  while (!exit_handlers.empty()) {
    const auto [function, data] = exit_handlers.back();
    // Taken off before the call, because the handler may add others; those then run next.
    exit_handlers.pop_back();
    function(data);
  }
}

void end_thread() {
  run_exit_handlers();
  // The handlers have run by now, as they may still read properties and slots. The name must come
  // out before the context goes, since releasing a context frees no property values.
  Owned<char> program_name(static_cast<char*>(Qel_RemoveAppProperty("ProgramName")));
  Qel_ReleaseAppContext();
  clear_thread_slots();
  if (std::exchange(counts_as_running, false)) {
    if (--running_threads == 0) running_threads.notify_all();
  }
}

void* run_thread(void* data) {
  std::unique_ptr<Start> start(static_cast<Start*>(data));
  counts_as_running = start->counts_as_running;
  void* result = nullptr;
  try {
    const auto held = prefer_huge_pages_for_thread();
    if (start->on_exit) QelThreadAddOnExit(start->on_exit, start->exit_data);
    Qel_SetAppProperty("ProgramName", start->program_name.release());
    // The file is opened with the first line that this thread writes.
    Qel_ErrSetLogfile(start->log_file.empty() ? nullptr : start->log_file.c_str(),
                      kLogAppend | kLogLater);
    ErrRestoreOptions(&start->options);
    const ThreadFunction function = start->function;
    void* const argument = start->argument;
    // Freed now rather than after the call, which may take long and does not come back here when
    // it ends through QelThreadExit.
    start.reset();
    result = function(argument);
  } catch (const std::bad_alloc&) {
    exit_out_of_memory();
  }
  end_thread();
  return result;
}

}  // namespace

QelThread QelThreadCreate(ThreadFunction function, void* argument) {
  return QelThreadCreateEx(function, argument, 0, 6, nullptr, nullptr);
}

// The system schedules every thread on its own, so kThreadBound asks for nothing more.
QelThread QelThreadCreateEx(ThreadFunction function, void* argument, uint32_t flags, int32_t,
                            ThreadExitFunction on_exit, void* exit_data) {
  if (!threads_available) return nullptr;
  const char* log_file = Qel_ErrGetLogfile();
  auto start = std::make_unique<Start>();
  start->function = function;
  start->argument = argument;
  start->on_exit = on_exit;
  start->exit_data = exit_data;
  start->counts_as_running = !(flags & kThreadDaemon);
  start->program_name.reset(
      Qel_StringSave(static_cast<const char*>(Qel_GetAppProperty("ProgramName"))));
  if (log_file) start->log_file = log_file;
  ErrSaveOptions(&start->options);

  pthread_attr_t attributes;
  if (pthread_attr_init(&attributes) != 0) return nullptr;
  if (flags & (kThreadDetached | kThreadDaemon)) {
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  }
  // Counted before the thread exists: a short one could otherwise lower the count first, and a
  // QelThreadJoinAll right after creation could miss it.
  running_threads += start->counts_as_running;
  pthread_t thread;
  const bool started = pthread_create(&thread, &attributes, run_thread, start.get()) == 0;
  pthread_attr_destroy(&attributes);
  if (!started) {
    running_threads -= start->counts_as_running;
    // A waiter may have gone to sleep on the raised count, and no thread is going to end and wake
    // it.
    if (running_threads == 0) running_threads.notify_all();
    return nullptr;
  }
  // The new thread owns the record from here on; after a failure it is freed here.
  start.release();
  return reinterpret_cast<QelThread>(thread);
}

int QelThreadJoin(QelThread thread, void** result) {
  if (!threads_available || !thread) return -1;
  return pthread_join(reinterpret_cast<pthread_t>(thread), result) == 0 ? 0 : -1;
}

int QelThreadJoinAll() {
  // Waiters are notified only at 0: with two threads running, wait(2) can sleep through the first
  // end and wake at the second. The count is then read again, as others may have started. A
  // counted thread must not call this, since it would wait for itself.
  for (int32_t count; (count = running_threads) != 0;) running_threads.wait(count);
  return 0;
}

void QelThreadExit(void* result) {
  if (!threads_available) return run_exit_handlers();
  end_thread();
  pthread_exit(result);
}

QelThread QelThreadSelf() {
  return threads_available ? reinterpret_cast<QelThread>(pthread_self()) : nullptr;
}

bool QelThreadCompare(QelThread a, QelThread b) { return a == b; }

bool QelThreadsAvailable() { return threads_available; }

int32_t QelCPUNumber() { return static_cast<int32_t>(sysconf(_SC_NPROCESSORS_ONLN)); }

bool QelThreadAddOnExit(ThreadExitFunction function, void* data) {
  exit_handlers.emplace_back(function, data);
  return true;
}

void QelThreadRemoveOnExit(ThreadExitFunction function, void* data) {
  // Removes each entry with this pair, however often it was added.
  std::erase(exit_handlers, ExitHandler(function, data));
}

void QelThreadMemFree(void* block) { Qel_MemFree(block); }

void QelThreadDestroyAll() {
  QelThreadJoinAll();
  clear_thread_slots();
}

}  // namespace quorl
