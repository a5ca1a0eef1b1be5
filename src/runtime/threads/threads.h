// Threads. In a program that is linked for a single thread (threads_off.cpp) none can be started:
// creation gives null, and the caller does the work itself.
#pragma once

#include <cstdint>

namespace quorl {

using QelThread = void*;  // null: no thread
using ThreadFunction = void* (*)(void* argument);
using ThreadExitFunction = void (*)(void* data);

inline constexpr uint32_t kThreadBound = 1;     // scheduled by the kernel on its own
inline constexpr uint32_t kThreadDetached = 2;  // cannot be joined
inline constexpr uint32_t kThreadDaemon = 4;    // detached; QelThreadJoinAll does not wait for it

// The thread starts with its creator's program name, log file and error options.
QelThread QelThreadCreate(ThreadFunction function, void* argument);
QelThread QelThreadCreateEx(ThreadFunction function, void* argument, uint32_t flags,
                            int32_t priority, ThreadExitFunction on_exit, void* exit_data);
int QelThreadJoin(QelThread thread, void** result);  // 0, or -1
int QelThreadJoinAll();                              // waits for detached threads too
void QelThreadExit(void* result);                    // returns only in a single-thread program

QelThread QelThreadSelf();
bool QelThreadCompare(QelThread a, QelThread b);
bool QelThreadsAvailable();
int32_t QelCPUNumber();  // processors online

// Functions that run when the calling thread ends, the last one first.
bool QelThreadAddOnExit(ThreadExitFunction function, void* data);
void QelThreadRemoveOnExit(ThreadExitFunction function, void* data);
void QelThreadMemFree(void* block);  // Qel_MemFree as such a function

// Joins all threads and cleans up the slots of the calling one; the last step of a program.
void QelThreadDestroyAll();

}  // namespace quorl
