// A lock behind a callback: code that takes one works with any kind of lock, or with none.
#pragma once

#include <cstdint>

namespace quorl {

inline constexpr uint32_t kMT_LOCK_magic_number = 0x7A96283F;

enum LockAction : int {
  kLockWrite,
  kLockRead,
  kUnlock,
  kTryLockWrite,
  kTryLockRead,
};

// Gives anything but 0 for success.
using LockHandler = int (*)(void* user_data, int action);
using HandleCleanup = void (*)(void* user_data);

// Counts its references; the last deletion runs the cleanup.
using MT_LOCK = struct LockHandle*;

MT_LOCK MT_LOCK_Create(void* user_data, LockHandler handler, HandleCleanup cleanup);
MT_LOCK MT_LOCK_AddRef(MT_LOCK lock);
MT_LOCK MT_LOCK_Delete(MT_LOCK lock);              // null when that was the last reference
int MT_LOCK_DoInternal(MT_LOCK lock, int action);  // -1, a success, without lock or handler

}  // namespace quorl
