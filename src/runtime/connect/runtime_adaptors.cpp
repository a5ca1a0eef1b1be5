/*
 * Builds the three handles that the connection library works through, and turns its calls into
 * calls of the runtime. CONNECT_Init seeds the random generator, then makes a lock, a log and a
 * registry and hands them to the library. Later the library calls back into the static functions
 * here, which get their lock or file name as user data.
 */
#include "runtime/connect/runtime_adaptors.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "runtime/connect/connect_util.h"
#include "runtime/errors/error_post.h"
#include "runtime/memory.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

// The runtime's lock functions give 0 for success and a LockHandler gives 0 for failure, so each
// result is compared with 0 to turn it round. An unknown action counts as failed.
int do_lock(void* user_data, int action) {
  const auto lock = static_cast<QelRW>(user_data);
  if (!lock) return -1;  // a program with a single thread
  switch (action) {
    case kLockWrite:
      return QelRWwrlockEx(lock) == 0;
    case kLockRead:
      return QelRWrdlockEx(lock) == 0;
    case kUnlock:
      return QelRWunlockEx(lock) == 0;
    case kTryLockWrite:
      return QelRWtrywrlockEx(lock) == 0;
    case kTryLockRead:
      return QelRWtryrdlockEx(lock) == 0;
    default:
      return 0;
  }
}

void destroy_lock(void* user_data) { QelRWdestroy(static_cast<QelRW>(user_data)); }

void post_message(void*, const LogMessage* message) {
  static constexpr int kSeverities[] = {SEV_INFO,  SEV_INFO,   SEV_WARNING,
                                        SEV_ERROR, SEV_REJECT, SEV_FATAL};
  // The level indexes kSeverities, so it must stay within the table: a level of 9 is treated as
  // kLogFatal and becomes SEV_FATAL.
  const int level = std::clamp<int>(message->level, kLogTrace, kLogFatal);
  if (Qel_ErrSetContext(message->module, message->file, message->line)) return;
  char* text = LOG_ComposeMessage(message, kLogExactly);
  Qel_ErrPostStr(kSeverities[level], message->code, message->subcode, text);
  if (level == kLogTrace) Qel_ErrClear();
  std::free(text);
}

void get_setting(void* user_data, const char* section, const char* name, char* value, size_t size) {
  // The buffer is the default and the destination at once, so the default is copied before the
  // call writes to it.
  char* default_value = Qel_StringSave(value);
  Qel_GetAppParam(static_cast<const char*>(user_data), section, name, default_value, value, size);
  Qel_MemFree(default_value);
}

bool set_setting(void* user_data, const char* section, const char* name, const char* value,
                 int storage) {
  const auto set = storage == kStorePersistent ? Qel_SetAppParam : Qel_TransientSetAppParam;
  return set(static_cast<const char*>(user_data), section, name, value);
}

void free_name(void* user_data) { Qel_MemFree(user_data); }

}  // namespace

uint32_t g_ZORV_ConnectRandomSeed = 0;

int32_t g_ZORV_ConnectSrandAddend() { return Qel_GetAppProcessID(); }

MT_LOCK MT_LOCK_c2c(QelRW lock, bool pass_ownership) {
  const bool owns = !lock || pass_ownership;
  return MT_LOCK_Create(lock ? lock : QelRWinit(), do_lock, owns ? destroy_lock : nullptr);
}

LOG LOG_c2c() { return LOG_Create(nullptr, post_message, nullptr, nullptr); }

REG REG_c2c(const char* config_file) {
  // The handle gets its own copy of the name, which free_name releases, so the caller's string
  // need not outlive this call.
  return REG_Create(Qel_StringSave(config_file ? config_file : "zorv"), get_setting, set_setting,
                    free_name, nullptr);
}

void CONNECT_Init(const char* config_file) {
  g_ZORV_ConnectRandomSeed = static_cast<uint32_t>(std::time(nullptr)) ^
                             static_cast<uint32_t>(g_ZORV_ConnectSrandAddend());
  std::srand(g_ZORV_ConnectRandomSeed);
  CORE_SetLOCK(MT_LOCK_c2c(nullptr, true));
  CORE_SetLOG(LOG_c2c());
  CORE_SetREG(REG_c2c(config_file));
}

}  // namespace quorl
