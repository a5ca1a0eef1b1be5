// Mutexes, semaphores and read/write locks. In a program that is linked for a single thread
// (threads_off.cpp) each operation succeeds and does nothing, and semaphores and read/write locks
// are null. Operations give 0 for success and -1 for failure; all of them accept null.
#pragma once

#include <cstdint>

namespace quorl {

// A mutex that its owner may lock again and must unlock as often. A static variable of this type
// needs no set-up: the Ex functions create the mutex when it is first locked.
using QelMutex = struct MutexRecord*;

QelMutex QelMutexInit(QelMutex* mutex);
int QelMutexLock(QelMutex mutex);
int QelMutexTryLock(QelMutex mutex);
int QelMutexLockEx(QelMutex* mutex);
int QelMutexTryLockEx(QelMutex* mutex);
int QelMutexUnlock(QelMutex mutex);  // -1 when another thread owns it
int QelMutexDestroy(QelMutex mutex);

// Holds a mutex for the length of a block.
class MutexGuard {
 public:
  explicit MutexGuard(QelMutex& mutex) {
    QelMutexLockEx(&mutex);
    mutex_ = mutex;
  }
  ~MutexGuard() { QelMutexUnlock(mutex_); }
  MutexGuard(const MutexGuard&) = delete;
  MutexGuard& operator=(const MutexGuard&) = delete;

 private:
  QelMutex mutex_;
};

// Guards the runtime's process-wide state.
extern QelMutex corelibMutex;

// A counting semaphore.
using QelSema = struct SemaphoreRecord*;

QelSema QelSemaInit(uint32_t count);
int QelSemaWait(QelSema semaphore);
int QelSemaTryWait(QelSema semaphore);  // -1 when the count is 0
int QelSemaPost(QelSema semaphore);
int QelSemaDestroy(QelSema semaphore);

// Many readers or one writer. A thread may take a lock that it holds again, for reading or for
// writing, and releases it as often. A reader that asks to write waits for the other readers, but
// not for those that are waiting to write themselves.
using QelRW = struct ReadWriteRecord*;

QelRW QelRWinit();
int QelRWrdlockEx(QelRW lock, const char* file = nullptr, int32_t line = 0);
int QelRWwrlockEx(QelRW lock, const char* file = nullptr, int32_t line = 0);
int QelRWunlockEx(QelRW lock, const char* file = nullptr, int32_t line = 0);
int QelRWtryrdlockEx(QelRW lock, const char* file = nullptr, int32_t line = 0);
int QelRWtrywrlockEx(QelRW lock, const char* file = nullptr, int32_t line = 0);
int QelRWdestroy(QelRW lock);
char* QelRWprintout(QelRW lock);  // its state as text, for the caller to free

}  // namespace quorl
