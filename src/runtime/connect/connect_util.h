// What the connection library shares: the installed lock, log and registry, lines of the log,
// checksums, wild cards and facts about the machine.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "runtime/connect/handles.h"

namespace quorl {

// The handles of the process. Installing one deletes the one before.
extern MT_LOCK g_CORE_MT_Lock;
extern LOG g_CORE_Log;
extern REG g_CORE_Registry;
void CORE_SetLOCK(MT_LOCK lock);
MT_LOCK CORE_GetLOCK();
void CORE_SetLOG(LOG log);
LOG CORE_GetLOG();
void CORE_SetREG(REG registry);
REG CORE_GetREG();
char* g_CORE_RegistryGET(const char* section, const char* name, char* value, size_t size,
                         const char* default_value);

// Parts of a line of the log.
inline constexpr uint32_t kLogShowLevel = 0x1;
inline constexpr uint32_t kLogShowModule = 0x2;
inline constexpr uint32_t kLogShowFileLine = 0x4;
inline constexpr uint32_t kLogShowDateTime = 0x8;
inline constexpr uint32_t kLogFullOctal = 0x2000;  // in dumps of raw data
inline constexpr uint32_t kLogOmitNoteLevel = 0x4000;
inline constexpr uint32_t kLogExactly = 0x8000;  // nothing is added to what is asked for
char* LOG_ComposeMessage(const LogMessage* message, uint32_t flags);  // from malloc
uint32_t CORE_SetLOGFormatFlags(uint32_t flags);                      // for logs to files

// Logs to files, from a level on.
void CORE_SetLOGFILE_Ex(FILE* file, int cut_off, bool auto_close);
void CORE_SetLOGFILE(FILE* file, bool auto_close);
bool CORE_SetLOGFILE_NAME_Ex(const char* path, int cut_off);
bool CORE_SetLOGFILE_NAME(const char* path);
void LOG_ToFILE_Ex(LOG log, FILE* file, int cut_off, bool auto_close);
void LOG_ToFILE(LOG log, FILE* file, bool auto_close);

// A new text of at most 4095 characters, from malloc.
char* g_CORE_Sprintf(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Adds "{error=2,No such file or directory}" to a message. `dynamic` tells whether the message is
// from malloc, before and after.
const char* ZorvMessagePlusError(bool* dynamic, const char* message, int error,
                                 const char* description);

// Data with escapes for what does not print. A size of 0 means text up to its NUL. The second gives
// the end of the output, which gets no NUL.
size_t UTIL_PrintableStringSize(const char* data, size_t size);
char* UTIL_PrintableString(const char* data, size_t size, char* buffer, bool full_octal);

uint32_t CRC32_Update(uint32_t checksum, const void* data, size_t count);

// "?" stands for one character, "*" for any run.
bool UTIL_MatchesMaskEx(const char* name, const char* mask, bool ignore_case);
bool UTIL_MatchesMask(const char* name, const char* mask);  // ignores case

const char* CORE_GetUsername(char* buffer, size_t size);  // null when it is not known
const char* CORE_GetPlatform();
size_t CORE_GetVMPageSize();  // 0 when it is not known
// Cuts the home domain off a host name, in place; null when it has another one.
char* UTIL_ZorvLocalHostName(char* hostname);

char* ZORV_strndup(const char* text, size_t n);  // from malloc
char* ZORV_strupr(char* text);
char* ZORV_strlwr(char* text);
char* strncpy0(char* to, const char* from, size_t n);  // `to` holds n + 1 characters

}  // namespace quorl
