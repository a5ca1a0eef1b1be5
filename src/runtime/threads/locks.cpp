#include "runtime/threads/locks.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <new>
#include <vector>

#include "runtime/text/text.h"
#include "runtime/threads/thread_build.h"

namespace quorl {

namespace {

// An address of its own for each thread that lives.
const void* this_thread() {
  static thread_local char mark;
  return &mark;
}

// Leaves the processor to others for some cycles.
void pause_briefly() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

}  // namespace

struct MutexRecord {
  std::mutex mutex;
  // Read without the mutex to tell a second lock: only the owner can find itself here.
  std::atomic<const void*> owner = nullptr;
  int32_t levels = 0;

  // Most owners are done in less time than it takes to put a thread to sleep and to wake it.
  // Looking all the time would hold them up.
  void lock() {
    constexpr int kLooks = 1000, kPauses = 10;
    for (int i = 0; i < kLooks; ++i) {
      if (!owner.load(std::memory_order_relaxed) && mutex.try_lock()) return;
      for (int k = 0; k < kPauses; ++k) pause_briefly();
    }
    mutex.lock();
  }
};

QelMutex corelibMutex = nullptr;

// Written once, under a mutex: its users read the variable without one when they unlock.
QelMutex QelMutexInit(QelMutex* mutex) {
  if (!mutex) return nullptr;
  std::atomic_ref<QelMutex> shared(*mutex);
  if (QelMutex present = shared.load(std::memory_order_acquire)) return present;
  static std::mutex creation;
  std::lock_guard hold(creation);
  if (QelMutex present = shared.load(std::memory_order_relaxed)) return present;
  // A single thread never looks into a mutex, but its callers test whether they have one.
  auto* made = threads_available ? new (std::nothrow) MutexRecord
                                 : reinterpret_cast<QelMutex>(static_cast<intptr_t>(-1));
  shared.store(made, std::memory_order_release);
  return made;
}

int QelMutexLock(QelMutex mutex) {
  if (!threads_available || !mutex) return 0;
  if (mutex->owner.load(std::memory_order_relaxed) != this_thread()) {
    mutex->lock();
    mutex->owner.store(this_thread(), std::memory_order_relaxed);
  }
  ++mutex->levels;
  return 0;
}

int QelMutexTryLock(QelMutex mutex) {
  if (!threads_available || !mutex) return 0;
  if (mutex->owner.load(std::memory_order_relaxed) != this_thread()) {
    if (!mutex->mutex.try_lock()) return -1;
    mutex->owner.store(this_thread(), std::memory_order_relaxed);
  }
  ++mutex->levels;
  return 0;
}

int QelMutexLockEx(QelMutex* mutex) {
  if (!threads_available) return 0;
  QelMutex ready = QelMutexInit(mutex);
  return ready ? QelMutexLock(ready) : -1;
}

int QelMutexTryLockEx(QelMutex* mutex) {
  if (!threads_available) return 0;
  QelMutex ready = QelMutexInit(mutex);
  return ready ? QelMutexTryLock(ready) : -1;
}

int QelMutexUnlock(QelMutex mutex) {
  if (!threads_available || !mutex) return 0;
  if (mutex->owner.load(std::memory_order_relaxed) != this_thread()) return -1;
  if (--mutex->levels == 0) {
    mutex->owner.store(nullptr, std::memory_order_relaxed);
    mutex->mutex.unlock();
  }
  return 0;
}

int QelMutexDestroy(QelMutex mutex) {
  if (!threads_available || !mutex) return 0;
  if (mutex->owner.load()) return -1;
  delete mutex;
  return 0;
}

struct SemaphoreRecord {
  std::mutex mutex;
  std::condition_variable posted;
  uint32_t count;
};

QelSema QelSemaInit(uint32_t count) {
  if (!threads_available) return nullptr;
  auto* semaphore = new (std::nothrow) SemaphoreRecord;
  if (semaphore) semaphore->count = count;
  return semaphore;
}

int QelSemaWait(QelSema semaphore) {
  if (!threads_available) return 0;
  if (!semaphore) return -1;
  std::unique_lock hold(semaphore->mutex);
  semaphore->posted.wait(hold, [&] { return semaphore->count > 0; });
  --semaphore->count;
  return 0;
}

int QelSemaTryWait(QelSema semaphore) {
  if (!threads_available) return 0;
  if (!semaphore) return -1;
  std::lock_guard hold(semaphore->mutex);
  if (semaphore->count == 0) return -1;
  --semaphore->count;
  return 0;
}

int QelSemaPost(QelSema semaphore) {
  if (!threads_available) return 0;
  if (!semaphore) return -1;
  // Signalled under the mutex: the thread that it wakes may destroy the semaphore.
  std::lock_guard hold(semaphore->mutex);
  ++semaphore->count;
  semaphore->posted.notify_one();
  return 0;
}

int QelSemaDestroy(QelSema semaphore) {
  delete semaphore;
  return 0;
}

struct ReadWriteRecord {
  struct Holder {
    const void* thread;
    int32_t levels;
    bool waits_to_write;  // holds the lock for reading and is asleep in QelRWwrlockEx
  };

  std::mutex mutex;
  std::condition_variable released;
  std::vector<Holder> holders;
  const void* writer = nullptr;
  int32_t read_levels = 0;  // what the writer held before it was allowed to write

  auto holder(const void* thread) { return std::ranges::find(holders, thread, &Holder::thread); }
  bool free_for_reading(const void* thread) const { return !writer || writer == thread; }
  bool free_for_writing(const void* thread) {
    if (writer) return writer == thread;
    const bool reads = holder(thread) != holders.end();
    return std::ranges::all_of(holders, [&](const Holder& other) {
      return other.thread == thread || (reads && other.waits_to_write);
    });
  }
  void add_level(const void* thread) {
    auto own = holder(thread);
    if (own == holders.end()) own = holders.insert(own, {thread, 0, false});
    ++own->levels;
  }
  void start_writing(const void* thread) {
    if (writer) return;
    auto own = holder(thread);
    writer = thread;
    read_levels = own == holders.end() ? 0 : own->levels;
  }
};

QelRW QelRWinit() { return threads_available ? new (std::nothrow) ReadWriteRecord : nullptr; }

int QelRWrdlockEx(QelRW lock, const char*, int32_t) {
  if (!threads_available) return 0;
  if (!lock) return -1;
  const void* self = this_thread();
  std::unique_lock hold(lock->mutex);
  lock->released.wait(hold, [&] { return lock->free_for_reading(self); });
  lock->add_level(self);
  return 0;
}

int QelRWwrlockEx(QelRW lock, const char*, int32_t) {
  if (!threads_available) return 0;
  if (!lock) return -1;
  const void* self = this_thread();
  std::unique_lock hold(lock->mutex);
  if (!lock->free_for_writing(self)) {
    // Two readers that both want to write would wait for each other for ever, so each lets the
    // other one go first.
    auto waits = [&](bool value) {
      if (auto own = lock->holder(self); own != lock->holders.end()) own->waits_to_write = value;
    };
    waits(true);
    lock->released.notify_all();
    lock->released.wait(hold, [&] { return lock->free_for_writing(self); });
    waits(false);
  }
  lock->start_writing(self);
  lock->add_level(self);
  return 0;
}

int QelRWtryrdlockEx(QelRW lock, const char*, int32_t) {
  if (!threads_available) return 0;
  if (!lock) return -1;
  std::lock_guard hold(lock->mutex);
  if (!lock->free_for_reading(this_thread())) return -1;
  lock->add_level(this_thread());
  return 0;
}

// Unlike the waiting form, this one refuses a thread that holds the lock for reading.
int QelRWtrywrlockEx(QelRW lock, const char*, int32_t) {
  if (!threads_available) return 0;
  if (!lock) return -1;
  std::lock_guard hold(lock->mutex);
  if (lock->writer != this_thread() && !lock->holders.empty()) return -1;
  lock->start_writing(this_thread());
  lock->add_level(this_thread());
  return 0;
}

int QelRWunlockEx(QelRW lock, const char*, int32_t) {
  if (!threads_available) return 0;
  if (!lock) return -1;
  std::lock_guard hold(lock->mutex);
  if (lock->holders.empty() || !lock->free_for_reading(this_thread())) return -1;
  auto own = lock->holder(this_thread());
  // A hold for reading may be released by another thread than the one that took it.
  if (own == lock->holders.end()) --own;
  --own->levels;
  if (lock->writer && own->levels == lock->read_levels) lock->writer = nullptr;
  if (own->levels == 0) lock->holders.erase(own);
  lock->released.notify_all();
  return 0;
}

int QelRWdestroy(QelRW lock) {
  delete lock;
  return 0;
}

char* QelRWprintout(QelRW lock) {
  if (!threads_available) {
    return Qel_StringSave("QelRWprintout():  NOT IMPLEMENTED for Solaris native threads!\n");
  }
  if (!lock) return nullptr;
  std::lock_guard hold(lock->mutex);
  int32_t levels = 0;
  for (const auto& holder : lock->holders) levels += holder.levels;
  const void* owner = lock->holders.empty() ? nullptr : lock->holders.back().thread;
  char text[96];
  std::snprintf(text, sizeof text, "#%p:  readers =%4d,  owner = %p\n", static_cast<void*>(lock),
                lock->writer ? -levels : levels, owner);
  return Qel_StringSave(text);
}

}  // namespace quorl
