// Where posts are logged and what a line of the log or a shown message tells, and the ways out of a
// program that cannot go on. Options belong to the calling thread; a new thread starts with those
// of its creator.
#pragma once

#include <cstdint>

namespace quorl {

// Error options. The user can fix each one for all threads by a key of its name in section
// "ErrorProcessing" of the configuration file.
inline constexpr uint32_t EO_LOG_SEVERITY = 0x1;    // a line of the log begins with the severity
inline constexpr uint32_t EO_LOG_CODES = 0x2;       // ... tells module and codes
inline constexpr uint32_t EO_LOG_FILELINE = 0x4;    // ... source file and line
inline constexpr uint32_t EO_LOG_USERSTR = 0x8;     // ... the installed user strings
inline constexpr uint32_t EO_LOG_ERRTEXT = 0x10;    // ... the text of the post
inline constexpr uint32_t EO_LOG_MSGTEXT = 0x20;    // ... the explanation from the message file
inline constexpr uint32_t EO_MSG_SEVERITY = 0x100;  // the same six for messages to the user
inline constexpr uint32_t EO_MSG_CODES = 0x200;
inline constexpr uint32_t EO_MSG_FILELINE = 0x400;
inline constexpr uint32_t EO_MSG_USERSTR = 0x800;
inline constexpr uint32_t EO_MSG_ERRTEXT = 0x1000;
inline constexpr uint32_t EO_MSG_MSGTEXT = 0x2000;
inline constexpr uint32_t EO_LOGTO_STDOUT = 0x10000;  // log destinations
inline constexpr uint32_t EO_LOGTO_STDERR = 0x20000;
inline constexpr uint32_t EO_LOGTO_TRACE = 0x40000;
inline constexpr uint32_t EO_LOGTO_USRFILE = 0x80000;   // the log file
inline constexpr uint32_t EO_XLATE_CODES = 0x1000000;   // codes by their names
inline constexpr uint32_t EO_WAIT_KEY = 0x2000000;      // a shown message waits for a key
inline constexpr uint32_t EO_PROMPT_ABORT = 0x4000000;  // ... offers abort, retry, ignore
inline constexpr uint32_t EO_BEEP = 0x8000000;          // ... beeps first

// Set or clear options; both give the new ones. The last gives those of the flags that are on.
uint32_t ErrSetOptFlags(uint32_t flags);
uint32_t ErrClearOptFlags(uint32_t flags);
uint32_t ErrTestOptFlags(uint32_t flags);

struct ErrorOptions {
  uint32_t flags;  // EO_ bits
  int16_t log_level, show_level;
  int16_t fatal_level;  // SEV_NONE: that of the process
  int16_t action_mode;  // the last action of Qel_ErrSetOpts
  int16_t log_option;   // the last log option of Qel_ErrSetOpts
};
void ErrSaveOptions(ErrorOptions* options);
void ErrRestoreOptions(const ErrorOptions* options);

// The older interface. Actions: 1, 2 nothing is shown or fatal; 3, 6 warnings are shown, nothing is
// fatal; 4, 5 warnings are shown and fatal posts end the program, 5 with a prompt. Log options: 1
// log to the log file, 2 don't. An action of 0 and other log options change nothing.
void Qel_ErrSetOpts(int16_t action, int16_t log_option);
// Saves the options and gives a handle that Qel_ErrSetOpts takes as action to restore them.
void Qel_ErrGetOpts(int16_t* action, int16_t* log_option);

// Writes to the log destinations, whatever the levels.
void Qel_ErrLogPrintf(const char* format, ...) __attribute__((format(printf, 1, 2)));
void Qel_ErrLogPrintStr(const char* text);

inline constexpr uint32_t kLogAppend = 1;  // keep what the file holds
inline constexpr uint32_t kLogBanner = 2;  // write a line with the date and time
inline constexpr uint32_t kLogLater = 4;   // don't touch the file now
// Names the log file and, unless kLogLater is given, proves that it can be written. Null: no log
// file. EO_LOGTO_USRFILE switches the logging to it on.
bool Qel_ErrSetLogfile(const char* path, uint32_t flags);
const char* Qel_ErrGetLogfile();  // null when there is none

// Texts that stand before every post until they are deleted, such as the name of the record at
// hand. Id 0 takes a free one; gives the id, 0 on failure.
int Qel_ErrUserInstall(const char* text, int id);
bool Qel_ErrUserDelete(int id);
void Qel_ErrUserClear();

// The trace channel writes nothing; the first gives the formatted text.
const char* Qel_Trace(const char* format, ...) __attribute__((format(printf, 1, 2)));
void Qel_TraceStr(const char* text);

[[noreturn]] void Qel_AssertionFailed(const char* expression, const char* module, const char* file,
                                      int32_t line);
// Ends the program; the first writes a banner to the log destinations.
[[noreturn]] void Qel_AbnormalExit(int status);
[[noreturn]] void Qel_AbnormalExitPure(int status);
// For where std::bad_alloc ends up: the entry of the program and that of a thread, and what ends
// the program when nobody catches it.
[[noreturn]] void exit_out_of_memory();

}  // namespace quorl
