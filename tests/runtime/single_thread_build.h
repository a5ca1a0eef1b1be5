// While it lives, the runtime works as in a program that is linked for a single thread.
#pragma once

#include "runtime/threads/locks.h"
#include "runtime/threads/thread_build.h"

namespace quorl {

struct SingleThreadBuild {
  SingleThreadBuild() {
    QelMutexInit(&corelibMutex);  // a real one, for the tests that follow
    threads_available = false;
  }
  ~SingleThreadBuild() { threads_available = true; }
};

}  // namespace quorl
