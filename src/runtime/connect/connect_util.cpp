/*
 * Holds the process-wide lock, log and registry, and the helpers built around them. The log and
 * the registry are swapped under the core lock, and readers hold the same lock while they use a
 * handle. A log to a file is an ordinary log whose handler composes each line with the shared
 * format flags and whose cleanup closes or flushes the file. The rest stands alone: escaping of
 * raw data, checksums, wild cards, and lookups of the user and host.
 */
#include "runtime/connect/connect_util.h"

#include <pwd.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>
#include <utility>

#include "runtime/clock.h"
#include "runtime/text/number_text.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Shared by the logs to files, whatever handle they belong to; 0 makes LOG_ComposeMessage show the
// level alone.
uint32_t log_format = 0;

// Installs a handle and deletes the one before, unless it is the same.
template <class Handle>
void install(Handle& installed, Handle handle, Handle (*remove)(Handle)) {
  // Readers hold the read lock while they use the handle, so once the exchange is done under the
  // write lock none of them still works with the old one. The removal comes after the unlock
  // because it takes the handle's own lock and runs its cleanup.
  MT_LOCK_DoInternal(g_CORE_MT_Lock, kLockWrite);
  const Handle old = std::exchange(installed, handle);
  MT_LOCK_DoInternal(g_CORE_MT_Lock, kUnlock);
  if (old && old != handle) remove(old);
}

// The user data of a log to a file: made in LOG_ToFILE_Ex, owned by the log and deleted by
// close_file_log.
struct FileLog {
  FILE* file;
  int cut_off;
  bool auto_close;
};

void write_to_file(void* user_data, const LogMessage* message) {
  const auto* log = static_cast<const FileLog*>(user_data);
  // Fatal messages pass whatever the cut-off is.
  if (message->level < log->cut_off && message->level != kLogFatal) return;
  char* line = LOG_ComposeMessage(message, log_format);
  std::fprintf(log->file, "%s\n", line);
  // LOG_WriteInternal ends the process after a fatal message, so the line must leave the buffer
  // here.
  std::fflush(log->file);
  std::free(line);
}

// Runs as the log's cleanup, on a reset or with the last reference. Without auto_close the file
// still belongs to the caller and is only flushed.
void close_file_log(void* user_data) {
  auto* log = static_cast<FileLog*>(user_data);
  if (log->auto_close) {
    std::fclose(log->file);
  } else {
    std::fflush(log->file);
  }
  delete log;
}

char* copy_text(std::string_view text) { return ZORV_strndup(text.data(), text.size()); }

// Built at compile time, highest bit first. Entry 1 starts as 0x01000000; seven shifts bring its
// bit to the top, and the eighth pushes it out and leaves 0x04C11DB7.
constexpr std::array<uint32_t, 256> kCRC32Table = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 0; i < table.size(); ++i) {
    uint32_t value = i << 24;
    for (int bit = 0; bit < 8; ++bit) value = (value << 1) ^ (value >> 31 ? 0x04C11DB7 : 0);
    table[i] = value;
  }
  return table;
}();

// Appends the escaped form of the character at `at`.
void append_printable(std::string& text, std::string_view data, size_t at, bool full_octal) {
  const char c = data[at];
  if (c == '\n') {
    // Gives the escape, then a backslash and a real line break, so the output breaks where the
    // data does and still reads as one C string.
    text += "\\n\\\n";
  } else if (const size_t known = std::string_view("\a\b\t\v\f\r").find(c); known != data.npos) {
    text += '\\';
    text += "abtvfr"[known];
  } else if (c == '"' || c == '\'' || c == '\\') {
    text += '\\';
    text += c;
  } else if (c >= ' ' && c <= '~') {
    text += c;
  } else {
    // Three digits where the next character would be read as one more.
    const bool digit_follows = at + 1 < data.size() && data[at + 1] >= '0' && data[at + 1] <= '7';
    char octal[8];
    // Byte 1 before "x" becomes \1, but before "7" it becomes \001. The cast to unsigned char
    // keeps high bytes from being sign-extended: 0xE9 gives \351.
    std::snprintf(octal, sizeof octal, full_octal || digit_follows ? "\\%03o" : "\\%o",
                  static_cast<unsigned>(static_cast<unsigned char>(c)));
    text += octal;
  }
}

std::string printable(const char* data, size_t size, bool full_octal) {
  std::string text;
  if (!data) return text;
  const std::string_view all(data, size ? size : std::strlen(data));
  for (size_t at = 0; at < all.size(); ++at) append_printable(text, all, at, full_octal);
  return text;
}

}  // namespace

MT_LOCK g_CORE_MT_Lock = nullptr;
LOG g_CORE_Log = nullptr;
REG g_CORE_Registry = nullptr;

// The lock can't guard its own exchange, so it should be installed before other threads use the
// core handles.
void CORE_SetLOCK(MT_LOCK lock) {
  const MT_LOCK old = std::exchange(g_CORE_MT_Lock, lock);
  if (old && old != lock) MT_LOCK_Delete(old);
}
MT_LOCK CORE_GetLOCK() { return g_CORE_MT_Lock; }

void CORE_SetLOG(LOG log) { install(g_CORE_Log, log, LOG_Delete); }
LOG CORE_GetLOG() { return g_CORE_Log; }

void CORE_SetREG(REG registry) { install(g_CORE_Registry, registry, REG_Delete); }
REG CORE_GetREG() { return g_CORE_Registry; }

char* g_CORE_RegistryGET(const char* section, const char* name, char* value, size_t size,
                         const char* default_value) {
  // Keeps CORE_SetREG from replacing and deleting the registry during the lookup.
  MT_LOCK_DoInternal(g_CORE_MT_Lock, kLockRead);
  char* result = REG_Get(g_CORE_Registry, section, name, value, size, default_value);
  MT_LOCK_DoInternal(g_CORE_MT_Lock, kUnlock);
  return result;
}

char* LOG_ComposeMessage(const LogMessage* message, uint32_t flags) {
  // kLogExactly itself makes the flags nonzero, so passing it alone yields the bare message,
  // without even the level.
  if (!(flags & kLogExactly)) {
    if (message->level == kLogTrace) flags |= kLogShowLevel | kLogShowModule | kLogShowFileLine;
    if (flags == 0) flags = kLogShowLevel;
  }
  auto has_text = [](const char* text) { return text && *text; };
  std::string line;
  if (flags & kLogShowDateTime) {
    char now[32];
    std::tm time;
    if (Qel_GetDayTime(&time) && std::strftime(now, sizeof now, "%m/%d/%y %H:%M:%S ", &time)) {
      line += now;
    }
  }
  if ((flags & kLogShowFileLine) && has_text(message->file)) {
    line += std::string("\"") + message->file + "\", line " + std::to_string(message->line) + ": ";
  }
  if ((flags & kLogShowModule) && has_text(message->module)) {
    line += std::string("[") + message->module + "] ";
  }
  if ((flags & kLogShowLevel) && !(message->level == kLogNote && (flags & kLogOmitNoteLevel))) {
    line += std::string(LOG_LevelStr(message->level)) + ": ";
  }
  if (message->message) line += message->message;
  if (message->raw_size > 0) {
    line += "\n#################### [BEGIN] Raw Data (" + std::to_string(message->raw_size) +
            " byte" + (message->raw_size == 1 ? "" : "s") + "):\n";
    line += printable(static_cast<const char*>(message->raw_data), message->raw_size,
                      flags & kLogFullOctal);
    line += "\n#################### [END] Raw Data\n";
  }
  return copy_text(line);
}

// Returns the old flags, so that a caller can put them back.
uint32_t CORE_SetLOGFormatFlags(uint32_t flags) { return std::exchange(log_format, flags); }

void CORE_SetLOGFILE_Ex(FILE* file, int cut_off, bool auto_close) {
  LOG log = LOG_Create(nullptr, nullptr, nullptr, nullptr);
  LOG_ToFILE_Ex(log, file, cut_off, auto_close);
  CORE_SetLOG(log);
}

void CORE_SetLOGFILE(FILE* file, bool auto_close) { CORE_SetLOGFILE_Ex(file, 0, auto_close); }

bool CORE_SetLOGFILE_NAME_Ex(const char* path, int cut_off) {
  if (FILE* file = std::fopen(path, "a")) {
    CORE_SetLOGFILE_Ex(file, cut_off, true);
    return true;
  }
  // Saved at once, since the calls that follow may change errno.
  const int error = errno;
  if (g_CORE_Log) {
    LogMessage message{};
    message.dynamic = true;
    // The text from g_CORE_Sprintf is handed over as dynamic: ZorvMessagePlusError frees it and
    // returns a new one, which LOG_WriteInternal frees in turn.
    message.message = ZorvMessagePlusError(
        &message.dynamic, g_CORE_Sprintf("Cannot open \"%s\"", path), error, nullptr);
    message.level = kLogError;
    message.code = 303;
    message.subcode = 9;
    MT_LOCK_DoInternal(g_CORE_MT_Lock, kLockRead);
    LOG_WriteInternal(g_CORE_Log, &message);
    MT_LOCK_DoInternal(g_CORE_MT_Lock, kUnlock);
  }
  return false;
}

bool CORE_SetLOGFILE_NAME(const char* path) { return CORE_SetLOGFILE_NAME_Ex(path, 0); }

void LOG_ToFILE_Ex(LOG log, FILE* file, int cut_off, bool auto_close) {
  if (file) {
    LOG_Reset(log, new FileLog{file, cut_off, auto_close}, write_to_file, close_file_log);
  } else {
    // With no file the log stays usable but has no handler, so messages go nowhere.
    LOG_Reset(log, nullptr, nullptr, nullptr);
  }
}

void LOG_ToFILE(LOG log, FILE* file, bool auto_close) { LOG_ToFILE_Ex(log, file, 0, auto_close); }

char* g_CORE_Sprintf(const char* format, ...) {
  constexpr size_t kSize = 4096;
  auto* text = static_cast<char*>(std::malloc(kSize));
  if (!text) return nullptr;
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, kSize, format, arguments);
  va_end(arguments);
  return text;
}

const char* ZorvMessagePlusError(bool* dynamic, const char* message, int error,
                                 const char* description) {
  // strerror is asked for positive codes alone; -3 without a description ends up as "{error=-3}".
  if (error != 0 && !description) description = error > 0 ? std::strerror(error) : "";
  std::string_view reason = description ? description : "";
  if (error == 0 && reason.empty()) {
    if (message) return message;
    *dynamic = false;
    return "";
  }
  while (!reason.empty() && is_space(reason.back())) reason.remove_suffix(1);
  // Drops one closing period, but keeps a reason that is nothing but a period.
  if (reason.size() > 1 && reason.back() == '.') reason.remove_suffix(1);

  std::string text = message ? std::string(message) + " " : "";
  text += "{error=";
  // An error of 0 with the description "Busy." gives "{error=Busy}", with neither number nor
  // comma.
  if (error != 0) text += std::to_string(error) + (reason.empty() ? "" : ",");
  text.append(reason) += "}";
  // Freed only now, because the new text was built from it.
  if (*dynamic) std::free(const_cast<char*>(message));
  const char* result = copy_text(text);
  *dynamic = result != nullptr;
  return result ? result : "<Ouch! Out of memory>";
}

// Room enough for either form.
size_t UTIL_PrintableStringSize(const char* data, size_t size) {
  // Full octal is the longest form, so the size also covers output with short escapes.
  return printable(data, size, true).size();
}

char* UTIL_PrintableString(const char* data, size_t size, char* buffer, bool full_octal) {
  const std::string text = printable(data, size, full_octal);
  // The buffer needs at least UTIL_PrintableStringSize bytes; nothing here checks that.
  return buffer + text.copy(buffer, text.size());
}

// Neither the start nor the result is inverted, so data can be fed in pieces by passing each
// result to the next call.
uint32_t CRC32_Update(uint32_t checksum, const void* data, size_t count) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  for (size_t i = 0; i < count; ++i) {
    // Both operands of the index are below 256, so it stays within the table. From a checksum of
    // 0, a single byte 1 gives 0x04C11DB7.
    checksum = (checksum << 8) ^ kCRC32Table[(checksum >> 24) ^ bytes[i]];
  }
  return checksum;
}

bool UTIL_MatchesMaskEx(const char* name, const char* mask, bool ignore_case) {
  const char* last_star = nullptr;  // what follows the last "*",
  const char* resume = nullptr;     // and the name from where it is tried next
  while (*name) {
    // Tested before the literal comparison, so that a star in the mask stays a wild card even
    // where the name has one too. At first it stands for nothing.
    if (*mask == '*') {
      last_star = ++mask;
      resume = name;
    } else if (*mask == '?' || *mask == *name ||
               (ignore_case && to_lower(*mask) == to_lower(*name))) {
      ++mask;
      ++name;
    } else if (last_star) {
      // Lets the last star take one more character and tries again. With "aab" and "*ab", the
      // first "a" fits but the second meets "b"; the retry from the second "a" succeeds. Earlier
      // stars never need another try, as the last one can absorb whatever they would.
      mask = last_star;
      name = ++resume;
    } else {
      return false;
    }
  }
  while (*mask == '*') ++mask;
  // The name is used up, so the mask may only have stars left, each standing for nothing.
  return !*mask;
}

bool UTIL_MatchesMask(const char* name, const char* mask) {
  return UTIL_MatchesMaskEx(name, mask, true);
}

const char* CORE_GetUsername(char* buffer, size_t size) {
  if (!buffer || size == 0) return nullptr;
  // The login name comes first, then the account of the real user id, and the environment, which
  // the user can set freely, comes last.
  const char* name = getlogin();
  if (!name) {
    const passwd* user = getpwuid(getuid());
    name = user ? user->pw_name : nullptr;
  }
  if (!name) name = std::getenv("USER");
  if (!name) name = std::getenv("LOGNAME");
  Qel_StringNCpy_0(buffer, name, size);
  return name ? buffer : nullptr;
}

const char* CORE_GetPlatform() { return Qel_PlatformName(); }

size_t CORE_GetVMPageSize() {
  const long size = sysconf(_SC_PAGESIZE);
  return size > 0 ? static_cast<size_t>(size) : 0;
}

char* UTIL_ZorvLocalHostName(char* hostname) {
  if (!hostname) return nullptr;
  char domains[256];
  g_CORE_RegistryGET("CONN", "LOCAL_DOMAINS", domains, sizeof domains, "");
  char* rest = nullptr;
  const size_t length = std::strlen(hostname);
  for (char* domain = Qel_StringTokMT(domains, " ", &rest); domain;
       domain = Qel_StringTokMT(nullptr, " ", &rest)) {
    const size_t cut = std::strlen(domain);
    // Strictly longer, so that a name equal to the domain isn't cut to nothing. With ".lab" in the
    // list, "node7.lab" becomes "node7".
    if (length > cut && Qel_StringICmp(hostname + length - cut, domain) == 0) {
      hostname[length - cut] = '\0';
      return hostname;
    }
  }
  return nullptr;
}

char* ZORV_strndup(const char* text, size_t n) { return text ? strndup(text, n) : nullptr; }

char* ZORV_strupr(char* text) { return Qel_StringUpper(text); }

char* ZORV_strlwr(char* text) { return Qel_StringLower(text); }

// Here n leaves out the NUL, while Qel_StringNCpy_0 is given the size of the whole buffer.
char* strncpy0(char* to, const char* from, size_t n) { return Qel_StringNCpy_0(to, from, n + 1); }

}  // namespace quorl
