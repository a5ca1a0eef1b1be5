#include "runtime/process_main.h"

#include <cstdio>
#include <new>

#include "runtime/command_line.h"
#include "runtime/config_values.h"
#include "runtime/connect/runtime_adaptors.h"
#include "runtime/error_log.h"
#include "runtime/error_post.h"
#include "runtime/memory.h"
#include "runtime/thread_context.h"
#include "runtime/threads.h"

using namespace quorl;

namespace {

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
  int status = run(argc, argv);
  QelThreadJoinAll();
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
