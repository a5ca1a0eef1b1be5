// Reporting problems. A post goes to the log destinations that are switched on, to an installed
// handler and, from the shown level on, to the user. From the fatal level on it ends the program
// with its code as exit status.
//
//   post_error("CoreLib", SEV_ERROR, 7, 0, "Cannot read %s", path);
#pragma once

#include <cstdarg>
#include <cstdint>

namespace quorl {

enum Severity : int16_t {
  SEV_NONE,
  SEV_INFO,
  SEV_WARNING,
  SEV_ERROR,
  SEV_REJECT,
  SEV_FATAL,
  SEV_MAX,
};

// Where a post comes from. The name of a module turns into one by itself and notes the line.
struct ErrorSource {
  ErrorSource(const char* from, const char* in = __builtin_FILE(), int at = __builtin_LINE())
      : module(from), file(in), line(at) {}
  // A post about one item of a record, for handlers that want to find it.
  ErrorSource(const char* from, int16_t entity, int16_t item, int32_t type,
              const char* in = __builtin_FILE(), int at = __builtin_LINE())
      : module(from), file(in), line(at), entity_id(entity), item_id(item), item_type(type) {}

  const char* module;  // may be empty
  const char* file;
  int32_t line;
  int16_t entity_id = 0;
  int16_t item_id = 0;
  int32_t item_type = 0;
};

// Posts a printf-style text. Gives the user's answer when it was shown, the handler's result when
// that was not 0, 1 when it waits unseen and 0 otherwise.
int post_error(ErrorSource source, int severity, int code, int subcode, const char* format, ...)
    __attribute__((format(printf, 5, 6)));

// The same in two steps: the context of the next post, which must give 0, then the post.
int Qel_ErrSetContext(const char* module, const char* file, int32_t line, bool debug = false,
                      int16_t entity_id = 0, int16_t item_id = 0, int32_t item_type = 0);
int Qel_ErrPostEx(int severity, int code, int subcode, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
int Qel_ErrPostStr(int severity, int code, int subcode, const char* text);
// The older form: fatal when the context number is not 0, else informational.
int Qel_ErrPost(int context_number, int code, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

struct ErrorDescription;  // runtime/error_record.h
using ErrorHandler = int (*)(const ErrorDescription*);

// The handler of this thread gets every post first; when it gives anything but 0, the post is
// neither shown nor fatal. Gives the handler that was installed before.
ErrorHandler Qel_ErrSetHandler(ErrorHandler handler);
// For all threads: posts go to the handler only. Gives the previous setting.
bool Qel_CallErrHandlerOnly(bool only);

// The last post waits until it is shown, fetched, cleared or replaced by the next.
int Qel_ErrShow();
bool Qel_ErrFetch(ErrorDescription* description);
bool Qel_ErrCopy(ErrorDescription* description);
void Qel_ErrClear();

// Levels of this thread: the lowest severity that is logged, shown, or ends the program. Each call
// clamps to 1..6 and gives the old level.
int16_t ErrSetLogLevel(int level);
int16_t ErrSetMessageLevel(int level);
int16_t ErrSetFatalLevel(int level);
// The fatal level of this thread and of all others, running or not, that have set none.
void ErrSetProcessFatalLevel(Severity level);
int16_t ErrGetLogLevel();
int16_t ErrGetMessageLevel();
int16_t ErrGetFatalLevel();

}  // namespace quorl
