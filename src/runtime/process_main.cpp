#include "runtime/process_main.h"

#include <cxxabi.h>
#include <fcntl.h>
#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <new>
#include <typeinfo>

#include "runtime/connect/runtime_adaptors.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/huge_pages.h"
#include "runtime/memory.h"
#include "runtime/run_status.h"
#include "runtime/settings/command_line.h"
#include "runtime/settings/config_values.h"
#include "runtime/threads/thread_context.h"
#include "runtime/threads/threads.h"

using namespace quorl;

namespace {

// A file gets the lowest free number, and so would become the standard stream that is closed: then
// messages or a report would stand in a database. These places are taken by what can be used no
// more than a closed stream.
void hold_standard_streams() {
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) >= 0) continue;
    [[maybe_unused]] const int held =
        open("/dev/null", stream == STDIN_FILENO ? O_WRONLY : O_RDONLY);
  }
}

// Programs need large buffers again and again, for each batch of queries and in each thread, and to
// get their pages from the system can cost more than the work in them. So freed memory is kept, and
// the heap starts in huge pages where the system has them.
void prepare_heap() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
  rlim_t pad = 128 << 20;
  // What the heap and those of threads hold ready counts where the address space is limited. The
  // smallest block would fail then while there is memory left, and nobody could tell the reason.
  if (rlimit limit; getrlimit(RLIMIT_AS, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY) {
    constexpr rlim_t kForEachHeap = 1 << 30, kMostHeaps = 64;
    const rlim_t heaps = std::clamp<rlim_t>(limit.rlim_cur / kForEachHeap, 1, kMostHeaps);
    mallopt(M_ARENA_MAX, static_cast<int>(heaps));
    pad = std::min(pad, limit.rlim_cur / 1024);
  }
  mallopt(M_TOP_PAD, static_cast<int>(pad));
  // Never freed: then the heap would be tidied up when the program ends.
  [[maybe_unused]] static const char* volatile held = prefer_huge_pages_for_thread().release();
}

// The stack grows when it is used, and where that fails the program dies without a word. So it gets
// what searches need before the heap takes the rest.
[[gnu::noinline]] void prepare_stack() {
  volatile char room[512 << 10];
  room[0] = 0;
  asm volatile("" : : "r"(room));  // else compilers leave out what isn't used
}

// Memory can also run out in a function that must not throw, or in a thread that was not started
// through threads.h.
std::terminate_handler usual_end = nullptr;
void end_program() {
  const std::type_info* failure = abi::__cxa_current_exception_type();
  if (failure && *failure == typeid(std::bad_alloc)) exit_out_of_memory();
  usual_end();
}

int16_t run(int argc, char** argv) {
  try {
    Qel_SetupArguments(argc, argv);
    CONNECT_Init(nullptr);
    return Qel_Main();
  } catch (const std::bad_alloc&) {
    exit_out_of_memory();
  }
}

}  // namespace

int main(int argc, char** argv) {
  hold_standard_streams();
  prepare_stack();
  prepare_heap();
  usual_end = std::set_terminate(end_program);
  int status = run(argc, argv);
  QelThreadJoinAll();
  if (status == 0 && is_run_incomplete()) status = 1;
  // A report that did not reach its file is no success.
  if (std::fflush(stdout) != 0 || std::ferror(stdout)) {
    post_error("CoreLib", SEV_ERROR, 2, 5, "File write error");
    if (status == 0) status = 1;
  }
  Qel_FreeConfigStruct();
  Qel_ErrSetLogfile(nullptr, 0);
  void* program_name = Qel_RemoveAppProperty("ProgramName");
  Qel_ReleaseAppContext();
  Qel_MemFree(program_name);
  QelThreadDestroyAll();
  return status;
}
