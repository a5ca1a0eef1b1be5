/*
 * Keeps a caller's lock callback behind a counted handle. Creation gives the first reference, and
 * the deletion that brings the count to zero runs the cleanup and frees the handle. Actions go to
 * the handler together with the user data.
 */
#include "runtime/connect/mt_lock.h"

#include <atomic>
#include <new>

namespace quorl {

struct LockHandle {
  std::atomic<uint32_t> references = 1;
  void* user_data;
  LockHandler handler;
  HandleCleanup cleanup;
  uint32_t magic = kMT_LOCK_magic_number;
};

MT_LOCK MT_LOCK_Create(void* user_data, LockHandler handler, HandleCleanup cleanup) {
  auto* lock = new (std::nothrow) LockHandle;
  // Without memory the result is null, which the functions below accept as no lock.
  if (lock) {
    lock->user_data = user_data;
    lock->handler = handler;
    lock->cleanup = cleanup;
  }
  return lock;
}

MT_LOCK MT_LOCK_AddRef(MT_LOCK lock) {
  if (lock) ++lock->references;
  return lock;
}

MT_LOCK MT_LOCK_Delete(MT_LOCK lock) {
  if (!lock) return nullptr;
  if (--lock->references > 0) return lock;
  if (lock->handler) {
    // Waits until the last holder has left.
    lock->handler(lock->user_data, kLockWrite);
    lock->handler(lock->user_data, kUnlock);
  }
  if (lock->cleanup) lock->cleanup(lock->user_data);
  ++lock->magic;
  delete lock;
  return nullptr;
}

int MT_LOCK_DoInternal(MT_LOCK lock, int action) {
  return lock && lock->handler ? lock->handler(lock->user_data, action) : -1;
}

}  // namespace quorl
