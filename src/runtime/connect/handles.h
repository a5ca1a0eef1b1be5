// What the connection library uses of its surroundings, each behind callbacks: a lock, a log and a
// registry of settings.
#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/connect/mt_lock.h"

namespace quorl {

inline constexpr uint32_t kLOG_magic_number = 0x3FB97156;
inline constexpr uint32_t kREG_magic_number = 0xA921BC08;

enum LogLevel : int32_t {
  kLogTrace,
  kLogNote,
  kLogWarning,
  kLogError,
  kLogCritical,
  kLogFatal,  // ends the program with status 1
};
const char* LOG_LevelStr(int level);

enum IOStatus : int {
  kIOSuccess,
  kIOTimeout,
  kIOClosed,
  kIOInterrupt,
  kIOInvalidArgument,
  kIONotSupported,
  kIOUnknown,
};
const char* IO_StatusStr(int status);

struct LogMessage {
  bool dynamic;         // the text is from malloc and freed after it is written
  const char* message;  // may be null
  int32_t level;        // LogLevel
  const char* module;   // may be null, as the file
  const char* file;
  int32_t line;
  const void* raw_data;  // dumped after the text
  size_t raw_size;
  int32_t code;
  int32_t subcode;
};

using LOG = struct LogHandle*;
using LogHandler = void (*)(void* user_data, const LogMessage* message);

LOG LOG_Create(void* user_data, LogHandler handler, HandleCleanup cleanup, MT_LOCK lock);
LOG LOG_Reset(LOG log, void* user_data, LogHandler handler, HandleCleanup cleanup);
LOG LOG_AddRef(LOG log);
LOG LOG_Delete(LOG log);
void LOG_Write(LOG log, int32_t code, int32_t subcode, int level, const char* module,
               const char* file, int32_t line, const char* message, const void* raw_data,
               size_t raw_size);
void LOG_WriteInternal(LOG log, LogMessage* message);

using REG = struct RegistryHandle*;
// The buffer holds the default and is overwritten with the value.
using RegistryGet = void (*)(void* user_data, const char* section, const char* name, char* value,
                             size_t size);
using RegistrySet = bool (*)(void* user_data, const char* section, const char* name,
                             const char* value, int storage);
inline constexpr int kStoreTransient = 0;   // for this run
inline constexpr int kStorePersistent = 1;  // in the configuration file

REG REG_Create(void* user_data, RegistryGet get, RegistrySet set, HandleCleanup cleanup,
               MT_LOCK lock);
void REG_Reset(REG registry, void* user_data, RegistryGet get, RegistrySet set,
               HandleCleanup cleanup, bool do_cleanup);
REG REG_AddRef(REG registry);
REG REG_Delete(REG registry);
char* REG_Get(REG registry, const char* section, const char* name, char* value, size_t size,
              const char* default_value);
bool REG_Set(REG registry, const char* section, const char* name, const char* value, int storage);

}  // namespace quorl
