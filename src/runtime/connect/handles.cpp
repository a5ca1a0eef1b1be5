/*
 * Implements the log and registry handles: counted records that hold callbacks, the user data
 * passed to them, and a lock of their own. Calls into the callbacks run under the read lock, while
 * resets and changes of the count take the write lock. Deleting drops a reference; the last one
 * resets the handle, which runs its cleanup, and then destroys the lock and the record.
 */
#include "runtime/connect/handles.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "runtime/errors/error_log.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Holds the lock of a handle, if it has one.
class HandleGuard {
 public:
  // Locks for the length of a scope, so that early returns unlock too.
  HandleGuard(MT_LOCK lock, LockAction action) : lock_(lock) { MT_LOCK_DoInternal(lock_, action); }
  ~HandleGuard() { MT_LOCK_DoInternal(lock_, kUnlock); }
  HandleGuard(const HandleGuard&) = delete;
  HandleGuard& operator=(const HandleGuard&) = delete;

 private:
  MT_LOCK lock_;
};

// Returns the same handle, null included; each reference added needs a delete of its own.
template <class Handle>
Handle* add_reference(Handle* handle) {
  if (handle) {
    HandleGuard hold(handle->lock, kLockWrite);
    ++handle->references;
  }
  return handle;
}

// True when this was the last reference.
template <class Handle>
bool drop_reference(Handle* handle) {
  HandleGuard hold(handle->lock, kLockWrite);
  // The last reference isn't counted down here: the count stays at 1 until destroy clears it.
  if (handle->references > 1) {
    --handle->references;
    return false;
  }
  return true;
}

// No guard may still hold the handle's lock here, because the lock goes before the record does.
template <class Handle>
void destroy(Handle* handle) {
  handle->references = 0;
  ++handle->magic;
  MT_LOCK_Delete(handle->lock);
  delete handle;
}

template <size_t count>
const char* name_of(const char* const (&names)[count], int number) {
  // Numbers out of range take the nearest name: for levels, -1 gives "TRACE" and 99 gives "FATAL".
  return names[std::clamp<int>(number, 0, count - 1)];
}

}  // namespace

struct LogHandle {
  uint32_t references = 1;
  void* user_data = nullptr;
  LogHandler handler = nullptr;
  HandleCleanup cleanup = nullptr;
  MT_LOCK lock = nullptr;  // owned
  uint32_t magic = kLOG_magic_number;
};

struct RegistryHandle {
  uint32_t references = 1;
  void* user_data = nullptr;
  RegistryGet get = nullptr;
  RegistrySet set = nullptr;
  HandleCleanup cleanup = nullptr;
  MT_LOCK lock = nullptr;  // owned
  uint32_t magic = kREG_magic_number;
};

const char* LOG_LevelStr(int level) {
  static constexpr const char* kNames[] = {"TRACE", "NOTE",     "WARNING",
                                           "ERROR", "CRITICAL", "FATAL"};
  return name_of(kNames, level);
}

const char* IO_StatusStr(int status) {
  static constexpr const char* kNames[] = {
      "Success", "Timeout", "Closed", "Interrupt", "Invalid argument", "Not supported", "Unknown"};
  return name_of(kNames, status);
}

LOG LOG_Create(void* user_data, LogHandler handler, HandleCleanup cleanup, MT_LOCK lock) {
  // Null when memory runs out; the user data and the lock then stay with the caller.
  return new (std::nothrow) LogHandle{1, user_data, handler, cleanup, lock, kLOG_magic_number};
}

LOG LOG_Reset(LOG log, void* user_data, LogHandler handler, HandleCleanup cleanup) {
  if (!log) return nullptr;
  HandleGuard hold(log->lock, kLockWrite);
  // Runs under the write lock, so no handler is using the old data when it goes. The cleanup must
  // not call back into this log, whose lock is already held.
  if (log->cleanup) log->cleanup(log->user_data);
  log->user_data = user_data;
  log->handler = handler;
  log->cleanup = cleanup;
  return log;
}

LOG LOG_AddRef(LOG log) { return add_reference(log); }

LOG LOG_Delete(LOG log) {
  // Returns the handle while others still refer to it, and null once it is gone.
  if (!log || !drop_reference(log)) return log;
  // Runs the cleanup while the lock still exists; the guard inside has let go of it by the time
  // destroy deletes it.
  LOG_Reset(log, nullptr, nullptr, nullptr);
  destroy(log);
  return nullptr;
}

void LOG_Write(LOG log, int32_t code, int32_t subcode, int level, const char* module,
               const char* file, int32_t line, const char* message, const void* raw_data,
               size_t raw_size) {
  // Marked as not dynamic, so the message stays the caller's and isn't freed.
  LogMessage record{false, message, level, module, file, line, raw_data, raw_size, code, subcode};
  LOG_WriteInternal(log, &record);
}

void LOG_WriteInternal(LOG log, LogMessage* message) {
  // The braces end the guard before the process may be ended below, so the lock isn't held at that
  // point.
  if (log) {
    HandleGuard hold(log->lock, kLockRead);
    if (log->handler) log->handler(log->user_data, message);
  }
  // Happens without a log as well: a dynamic message is given up by the caller in either case, and
  // a fatal one ends the process even when nobody logs it.
  if (message->dynamic) std::free(const_cast<char*>(message->message));
  if (message->level == kLogFatal) Qel_AbnormalExitPure(1);
}

REG REG_Create(void* user_data, RegistryGet get, RegistrySet set, HandleCleanup cleanup,
               MT_LOCK lock) {
  return new (std::nothrow)
      RegistryHandle{1, user_data, get, set, cleanup, lock, kREG_magic_number};
}

void REG_Reset(REG registry, void* user_data, RegistryGet get, RegistrySet set,
               HandleCleanup cleanup, bool do_cleanup) {
  if (!registry) return;
  HandleGuard hold(registry->lock, kLockWrite);
  // Without do_cleanup the old user data is left alone, for a caller that still uses it or passes
  // it in again.
  if (do_cleanup && registry->cleanup) registry->cleanup(registry->user_data);
  registry->user_data = user_data;
  registry->get = get;
  registry->set = set;
  registry->cleanup = cleanup;
}

REG REG_AddRef(REG registry) { return add_reference(registry); }

REG REG_Delete(REG registry) {
  if (!registry || !drop_reference(registry)) return registry;
  REG_Reset(registry, nullptr, nullptr, nullptr, nullptr, true);
  destroy(registry);
  return nullptr;
}

char* REG_Get(REG registry, const char* section, const char* name, char* value, size_t size,
              const char* default_value) {
  if (!value || size == 0) return nullptr;
  // Stored first, so the default stands when there is no registry or getter, or when the getter
  // leaves the value untouched.
  Qel_StringNCpy_0(value, default_value, size);
  if (registry) {
    HandleGuard hold(registry->lock, kLockRead);
    if (registry->get) registry->get(registry->user_data, section, name, value, size);
  }
  return value;
}

bool REG_Set(REG registry, const char* section, const char* name, const char* value, int storage) {
  if (!registry) return false;
  // The read lock is enough to keep the callbacks in place, since setting a value changes no field
  // of the handle itself.
  HandleGuard hold(registry->lock, kLockRead);
  return registry->set && registry->set(registry->user_data, section, name, value, storage);
}

}  // namespace quorl
