/*
 * Keeps the error options of each thread, writes text to the log destinations they select, and
 * ends the program when it cannot go on. Nearly everything starts from error_record, which makes
 * the calling thread's record on first use and reads the options fixed in the configuration.
 * Logging holds corelibMutex, so output of several threads doesn't mix. The exits pass through
 * become_the_last, which lets a single thread run the standard exit.
 */
#include "runtime/errors/error_log.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <string_view>
#include <utility>

#include "runtime/clock.h"
#include "runtime/errors/error_record.h"
#include "runtime/errors/messages.h"
#include "runtime/files/files.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/format.h"
#include "runtime/text/text.h"
#include "runtime/threads/locks.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

struct NamedOption {
  const char* name;
  uint32_t flag;
};
constexpr NamedOption kOptions[] = {
    {"EO_LOG_SEVERITY", EO_LOG_SEVERITY}, {"EO_LOG_CODES", EO_LOG_CODES},
    {"EO_LOG_FILELINE", EO_LOG_FILELINE}, {"EO_LOG_USERSTR", EO_LOG_USERSTR},
    {"EO_LOG_ERRTEXT", EO_LOG_ERRTEXT},   {"EO_LOG_MSGTEXT", EO_LOG_MSGTEXT},
    {"EO_MSG_SEVERITY", EO_MSG_SEVERITY}, {"EO_MSG_CODES", EO_MSG_CODES},
    {"EO_MSG_FILELINE", EO_MSG_FILELINE}, {"EO_MSG_USERSTR", EO_MSG_USERSTR},
    {"EO_MSG_ERRTEXT", EO_MSG_ERRTEXT},   {"EO_MSG_MSGTEXT", EO_MSG_MSGTEXT},
    {"EO_LOGTO_STDOUT", EO_LOGTO_STDOUT}, {"EO_LOGTO_STDERR", EO_LOGTO_STDERR},
    {"EO_LOGTO_TRACE", EO_LOGTO_TRACE},   {"EO_LOGTO_USRFILE", EO_LOGTO_USRFILE},
    {"EO_XLATE_CODES", EO_XLATE_CODES},   {"EO_WAIT_KEY", EO_WAIT_KEY},
    {"EO_PROMPT_ABORT", EO_PROMPT_ABORT}, {"EO_BEEP", EO_BEEP},
};
// All flags of kOptions together. Setting and clearing are masked with it, so other bits never
// change.
constexpr uint32_t kAllOptions = 0x0F0F3F3F;

struct SeverityName {
  const char* key;
  const char* usual_name;
};
constexpr SeverityName kSeverityNames[] = {
    {"SEV_INFO", "NOTE:"},     {"SEV_WARNING", "WARNING:"},   {"SEV_ERROR", "ERROR:"},
    {"SEV_REJECT", "REJECT:"}, {"SEV_FATAL", "FATAL ERROR:"}, {"SEV_MAX", "FATAL ERROR:"},
};
using SeverityNames = std::array<std::string, std::size(kSeverityNames) + 1>;

constexpr const char* kSection = "ErrorProcessing";

thread_local ErrorRecord* own_record = nullptr;

// Shared by all threads, hence atomic. It counts for a thread whose own fatal level is SEV_NONE.
std::atomic<int16_t> process_fatal_level = SEV_FATAL;

// Slot 0 stays empty and the names fill slots 1 to 6 in the order of kSeverityNames, since
// severity_name uses the severity as index.
SeverityNames read_severity_names() {
  SeverityNames names;
  for (size_t i = 0; i < std::size(kSeverityNames); ++i) {
    char value[64];
    Qel_GetAppParam("zorv", kSection, kSeverityNames[i].key, kSeverityNames[i].usual_name, value,
                    sizeof value);
    std::string_view name = value;
    // Of a quoted value only the text between the first two quotes is kept, or all after the first
    // when there is no second.
    if (const size_t quote = name.find('"'); quote != name.npos) {
      name.remove_prefix(quote + 1);
      name = name.substr(0, name.find('"'));
    }
    names[i + 1] = name;
  }
  return names;
}

// An option that is missing or empty stays free. Any other value fixes it: "Yes" sets the bit in
// both mask and values, "0" only in the mask, which fixes the option as off. Skipping empty values
// also matters to strchr, which would find their terminating zero.
void read_fixed_options(ErrorRecord& record) {
  for (const auto& [name, flag] : kOptions) {
    char value[32];
    if (Qel_GetAppParam("zorv", kSection, name, "", value, sizeof value) == 0) continue;
    record.fixed_mask |= flag;
    if (std::strchr("1TtYy", value[0])) record.fixed_values |= flag;
  }
}

// Where the variable DEBUG_PRINTOUT sends all text of the log, in the form of an option.
uint32_t debug_destination() {
  // The variable is read once for the whole process. Any value but "stdout", in whatever case,
  // means stderr.
  static const uint32_t destination = [] {
    const char* value = std::getenv("DEBUG_PRINTOUT");
    if (!value) return uint32_t{0};
    return Qel_StringICmp(value, "stdout") == 0 ? EO_LOGTO_STDOUT : EO_LOGTO_STDERR;
  }();
  return destination;
}

// The path stays, so the next text for the log file opens it again.
void close_log(ErrorRecord& record) {
  if (std::FILE* file = std::exchange(record.log_file, nullptr)) Qel_FileClose(file);
}

// The standard exit may run once only. A second thread that fails meanwhile waits here for the end,
// and a failure during the exit ends the program on the spot.
void become_the_last(int status) {
  static std::atomic_flag is_leaving;
  static thread_local bool leaves = false;
  // This flag belongs to the thread. Without it, a thread that fails during its own exit would
  // wait for itself forever. The wait is a loop because pause returns after a handled signal.
  if (leaves) std::_Exit(status);
  while (is_leaving.test_and_set()) pause();
  leaves = true;
}

int16_t set_level(int16_t& level, int next) {
  return std::exchange(level, static_cast<int16_t>(std::clamp<int>(next, SEV_INFO, SEV_MAX)));
}

}  // namespace

// The reference holds until release_error_record runs on this thread; a call after that makes a
// new record.
ErrorRecord& error_record() {
  if (!own_record) {
    Qel_InitAppContext();  // which is released together with it
    own_record = new ErrorRecord;
    // Reading settings may post in turn, which must find the record.
    Qel_ErrPathReset();
    read_fixed_options(*own_record);
  }
  return *own_record;
}

void release_error_record() {
  if (!own_record) return;
  close_log(*own_record);
  delete std::exchange(own_record, nullptr);
}

// The names are read at the first call and never freed, so the pointer stays valid. The severity
// must be from 0 to 6, as it is used as an index unchecked.
const char* severity_name(int severity) {
  static const SeverityNames* names = nullptr;
  MutexGuard hold(corelibMutex);
  if (!names) names = new SeverityNames(read_severity_names());
  return (*names)[static_cast<size_t>(severity)].c_str();
}

uint32_t ErrSetOptFlags(uint32_t flags) {
  return error_record().options.flags |= flags & kAllOptions;
}

uint32_t ErrClearOptFlags(uint32_t flags) {
  return error_record().options.flags &= ~(flags & kAllOptions);
}

// Looks at the thread's own flags only; what the configuration has fixed is not applied here.
uint32_t ErrTestOptFlags(uint32_t flags) { return error_record().options.flags & flags; }

void ErrSaveOptions(ErrorOptions* options) { *options = error_record().options; }

void ErrRestoreOptions(const ErrorOptions* options) { error_record().options = *options; }

int16_t ErrSetLogLevel(int level) { return set_level(error_record().options.log_level, level); }
int16_t ErrSetMessageLevel(int level) {
  return set_level(error_record().options.show_level, level);
}
int16_t ErrSetFatalLevel(int level) {
  // The level in force is returned, which may be that of the process; the thread's own field could
  // hold SEV_NONE.
  const int16_t old = ErrGetFatalLevel();
  set_level(error_record().options.fatal_level, level);
  return old;
}
void ErrSetProcessFatalLevel(Severity level) {
  process_fatal_level = level;
  // The calling thread gives up its own level and so follows the new one. Other threads that have
  // set their own keep it.
  error_record().options.fatal_level = SEV_NONE;
}
int16_t ErrGetLogLevel() { return error_record().options.log_level; }
int16_t ErrGetMessageLevel() { return error_record().options.show_level; }
int16_t ErrGetFatalLevel() {
  const int16_t own = error_record().options.fatal_level;
  return own == SEV_NONE ? process_fatal_level.load() : own;
}

void Qel_ErrGetOpts(int16_t* action, int16_t* log_option) {
  ErrorRecord& record = error_record();
  if (action) {
    *action = record.options.action_mode;
    // Two sets of options can be saved at a time. Slot 0 gives the handle -1 and slot 1 gives -2,
    // which can't be mistaken for an action. When both are taken, nothing is saved and the caller
    // gets the current action mode, so passing it back restores no more than that mode.
    for (int slot = 0; slot < 2; ++slot) {
      if (record.saved_options[slot]) continue;
      record.saved_options[slot] = record.options;
      *action = static_cast<int16_t>(~slot);
      break;
    }
  }
  if (log_option) *log_option = record.options.log_option;
}

void Qel_ErrSetOpts(int16_t action, int16_t log_option) {
  ErrorRecord& record = error_record();
  ErrorOptions& options = record.options;
  if (action < 0) {
    const int slot = ~action;
    // The handle -1 leads back to slot 0. Restoring empties the slot, so a handle works once, and
    // the log option passed along is ignored because the saved options include it. A handle
    // without saved options is reported in the log.
    if (slot < 2 && record.saved_options[slot]) {
      options = *std::exchange(record.saved_options[slot], std::nullopt);
    } else {
      Qel_ErrLogPrintStr("*** Improper use of ErrGetOpts/ErrSetOpts ***\n");
      options.flags &= ~EO_PROMPT_ABORT;
    }
    return;
  }
  if (action > 0) {
    // Cleared for every positive action, so the prompt of an earlier action 5 doesn't outlast a
    // change to another one.
    options.flags &= ~EO_PROMPT_ABORT;
    switch (action) {
      case 1:
      case 2:
        options.show_level = options.fatal_level = SEV_MAX;
        break;
      case 3:
      case 6:
        options.show_level = SEV_WARNING;
        options.fatal_level = SEV_MAX;
        break;
      case 5:
        options.flags |= EO_PROMPT_ABORT;
        [[fallthrough]];
      case 4:
        options.show_level = SEV_WARNING;
        options.fatal_level = SEV_FATAL;
        break;
    }
    options.action_mode = action;
  }
  if (log_option == 1) options.flags |= EO_LOGTO_USRFILE;
  if (log_option == 2) options.flags &= ~EO_LOGTO_USRFILE;
  if (log_option == 1 || log_option == 2) options.log_option = log_option;
}

void Qel_ErrLogPrintStr(const char* text) {
  ErrorRecord& record = error_record();
  // A call from within the logging, such as a failure while the log file is opened, is dropped
  // here instead of recursing.
  if (!text || !*text || record.logging) return;
  MutexGuard hold(corelibMutex);
  const Busy held(record.logging);
  const uint32_t debug = debug_destination();
  if (debug == EO_LOGTO_STDOUT || record.has(EO_LOGTO_STDOUT)) {
    // The other stream is flushed first so that the order of output is kept when both go to the
    // same terminal.
    std::fflush(stderr);
    std::fputs(text, stdout);
    std::fflush(stdout);
  }
  if (debug == EO_LOGTO_STDERR || record.has(EO_LOGTO_STDERR)) {
    std::fflush(stdout);
    std::fputs(text, stderr);
    std::fflush(stderr);
  }
  if (record.has(EO_LOGTO_TRACE)) Qel_TraceStr(text);
  if (record.has(EO_LOGTO_USRFILE) && !record.log_path.empty()) {
    // Opened at the first text that needs it and then left open. The mode appends, so a banner
    // written by Qel_ErrSetLogfile stays.
    if (!record.log_file) record.log_file = open_log(record.log_path.c_str(), "a+");
    if (record.log_file) {
      std::fputs(text, record.log_file);
      std::fflush(record.log_file);
    }
  }
}

void Qel_ErrLogPrintf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Qel_ErrLogPrintStr(Qel_TSPrintfArgs(format, arguments));
  va_end(arguments);
}

bool Qel_ErrSetLogfile(const char* path, uint32_t flags) {
  ErrorRecord& record = error_record();
  close_log(record);
  if (!path) {
    record.log_path.clear();
    return true;
  }
  // The file is opened only as a test, and unless kLogAppend is given this empties it. On failure
  // the old path stays in force, and its file, closed above, is opened again by the next text.
  // With kLogLater no banner is written either.
  if (!(flags & kLogLater)) {
    std::FILE* file = open_log(path, flags & kLogAppend ? "a+" : "w");
    if (!file) return false;
    if (flags & kLogBanner) {
      char now[32];
      Qel_DayTimeStr(now, true, true);
      std::fprintf(file, "\n========================[ %s ]========================\n", now);
    }
    Qel_FileClose(file);
  }
  record.log_path = path;
  return true;
}

// The text belongs to the record and is valid until this thread changes its log file or its record
// is released.
const char* Qel_ErrGetLogfile() {
  const std::string& path = error_record().log_path;
  return path.empty() ? nullptr : path.c_str();
}

// An id other than 0 must be installed already, and its text is replaced in place. For id 0 the
// lowest free one from 1 to 254 is taken: with 1, 2 and 4 in use the new string gets 3. It is
// added at the end, so the strings stand in the order of installation, not of their ids.
int Qel_ErrUserInstall(const char* text, int id) {
  auto& strings = error_record().last.user_strings;
  auto find = [&](int wanted) { return std::ranges::find(strings, wanted, &UserString::id); };
  if (!text) text = "(null)";
  if (id == 0) {
    for (id = 1; find(id) != strings.end(); ++id) {
      if (id == 254) return 0;
    }
    strings.push_back({id, text});
    return id;
  }
  if (auto found = find(id); found != strings.end()) {
    found->text = text;
    return id;
  }
  post_error("CoreLib", SEV_WARNING, -1, 0, "ErrUserInstall:  bad string id (%d)", id);
  return 0;
}

bool Qel_ErrUserDelete(int id) {
  return std::erase_if(error_record().last.user_strings,
                       [&](const UserString& each) { return each.id == id; }) > 0;
}

void Qel_ErrUserClear() { error_record().last.user_strings.clear(); }

const char* Qel_Trace(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const char* text = Qel_TSPrintfArgs(format, arguments);
  va_end(arguments);
  return text;
}

void Qel_TraceStr(const char*) {}

void Qel_AssertionFailed(const char* expression, const char* module, const char* file,
                         int32_t line) {
  const bool has_module = module && *module;
  // Put together first and logged in one call, so that no other thread's text gets in between. The
  // log comes before the messages and holds the full account even if these can't be shown.
  std::string text = std::string("\nAssertion Failed:  ") + expression + "\n";
  if (has_module) text += std::string("  ") + module;
  if (file) text += std::string("  ") + file + ", line " + std::to_string(line);
  Qel_ErrLogPrintStr((text + "\n").c_str());

  Qel_Message(kMessageNotice, "Assertion Failed:\n%s", expression);
  if (has_module) Qel_Message(kMessageNotice, "Module \"%s\"", module);
  if (file) Qel_Message(kMessageNotice, "File \"%s\", line %d", file, line);
  Qel_AbnormalExit(1);
}

void Qel_AbnormalExit(int status) {
  // The banner appears once per process, even when several threads fail or the exit itself leads
  // back here.
  static std::atomic_flag was_told;
  if (!was_told.test_and_set()) Qel_ErrLogPrintStr("\n***** ABNORMAL PROGRAM EXIT *****\n");
  Qel_AbnormalExitPure(status);
}

void Qel_AbnormalExitPure(int status) {
  become_the_last(status);
  std::exit(status);
}

// A post would need memory for its text. Other threads run out at the same time, and none of them
// may end the program before the reason is told.
void exit_out_of_memory() {
  // Taken before anything is written, so a second thread that runs out of memory waits instead of
  // exiting in the middle of the report.
  become_the_last(1);
  // The name is cut at 40 characters, which keeps the line at 74 bytes at most. It always fits,
  // and the length is what was really stored.
  char text[100];
  const int length = std::snprintf(text, sizeof text, "[%.40s] FATAL ERROR: Ran out of memory\n",
                                   program_invocation_short_name);
  // Goes past the stdio streams, from a buffer on the stack, so it needs no memory from the heap.
  [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text, static_cast<size_t>(length));
  // Logging may allocate, for instance the thread's record if this is its first use. The exception
  // must not leave this function, or the exit below would be missed.
  try {
    Qel_ErrLogPrintStr("FATAL ERROR: Ran out of memory\n");
  } catch (const std::bad_alloc&) {
    // The user knows already.
  }
  std::exit(1);
}

}  // namespace quorl
