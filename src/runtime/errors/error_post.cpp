/*
 * Takes a problem from its report to its end: it is noted in the thread's ErrorRecord, completed
 * from the module's message file, logged, offered to the handler, and then shown, left waiting or
 * made to end the program. The posting functions meet in post(), most of them by way of
 * format_and_post(). Module, file and line are not arguments of post(), so the context has to be
 * set before it runs. Apart from handler_only, which all threads share, the state belongs to the
 * calling thread. The marks set through Busy keep a post that arises during formatting, lookup or
 * logging from overwriting the one at hand.
 */
#include "runtime/errors/error_post.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <string>
#include <utility>

#include "runtime/errors/error_record.h"
#include "runtime/errors/messages.h"
#include "runtime/files/files.h"
#include "runtime/text/format.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

constexpr size_t kMaxModule = 31;  // characters that a post keeps of its module,
constexpr size_t kMaxFile = 91;    // its source file
constexpr size_t kMaxText = 1023;  // and its text

std::atomic<bool> handler_only = false;  // for all threads

// Ends the program with the code as its status. A code whose low byte is 0 would look like success.
void exit_if_fatal(int severity, int code) {
  if (severity < ErrGetFatalLevel()) return;
  // 512 % 256 is 0, so code 512 ends with status 1, while 300 is passed on as it is.
  Qel_AbnormalExitPure(code % 256 == 0 ? 1 : code);
}

// What the module's message file knows about the post.
void look_up_codes(ErrorRecord& record) {
  ErrorDescription& post = record.last;
  post.texts = ErrGetMsgRoot(post.module.c_str());
  // The record is reused, so the entry of the post before, perhaps from another module's table,
  // must go even when nothing is found now.
  post.entry = nullptr;
  const ErrorText* code = nullptr;
  const ErrorText* subcode = nullptr;
  if (post.texts) {
    if (auto found = post.texts->codes.find(post.code); found != post.texts->codes.end()) {
      code = post.entry = &found->second;
      auto& subcodes = found->second.subcodes;
      // A known subcode takes over as the entry, and with it its severity and explanation. An
      // unknown one leaves those of the code in force.
      if (auto below = subcodes.find(post.subcode); below != subcodes.end()) {
        subcode = post.entry = &below->second;
      }
    }
  }
  // The message file overrules the caller here, in either direction, so a warning can become
  // fatal. Whoever decides by severity must read it after this step.
  if (post.entry && post.entry->severity) {
    post.severity = static_cast<int16_t>(post.entry->severity);
  }

  char numbers[32];
  // A context number comes before everything else and is set off by a colon: context 3 with code 7
  // gives "[003:007] ", while code 12 with subcode 7 gives "[012.007] ". Names are used only when
  // the code was found and the option asks for them.
  if (post.context_number != 0) {
    std::snprintf(numbers, sizeof numbers, "[%03d:%03d] ", post.context_number, post.code);
    post.code_text = numbers;
  } else if (code && record.has(EO_XLATE_CODES)) {
    post.code_text = "[" + code->name + (subcode ? "." + subcode->name : "") + "] ";
  } else {
    std::snprintf(numbers, sizeof numbers, "[%03d.%03d] ", post.code, post.subcode);
    post.code_text = numbers;
  }
}

void append_user_strings(std::string& text, const ErrorDescription& post) {
  for (const UserString& each : post.user_strings) text += each.text + " ";
}

void log_post(const ErrorRecord& record) {
  const ErrorDescription& post = record.last;
  std::string line;
  if (record.has(EO_LOG_SEVERITY)) line += std::string(severity_name(post.severity)) + " ";
  if (record.has(EO_LOG_CODES)) {
    if (!post.module.empty()) line += post.module + " ";
    line += post.code_text;
  }
  if (record.has(EO_LOG_FILELINE)) {
    line += "{" + post.file + ", line " + std::to_string(post.line) + "} ";
  }
  if (record.has(EO_LOG_USERSTR)) append_user_strings(line, post);
  if (record.has(EO_LOG_ERRTEXT)) line += post.text + "\n";
  if (record.has(EO_LOG_MSGTEXT)) {
    // Null when the post has no entry or its explanation can't be had; appending null to a string
    // is not allowed.
    if (const char* explanation = ErrGetExplanation(post.texts, post.entry)) line += explanation;
  }
  Qel_ErrLogPrintStr(line.c_str());
}

std::string shown_text(const ErrorRecord& record) {
  const ErrorDescription& post = record.last;
  std::string text;
  if (record.has(EO_MSG_SEVERITY)) text += std::string(severity_name(post.severity)) + " ";
  if (record.has(EO_MSG_CODES)) text += post.module + " " + post.code_text + " ";
  if (record.has(EO_MSG_FILELINE)) {
    text += "{" + post.file + " line " + std::to_string(post.line) + "} \n";
  }
  if (record.has(EO_MSG_USERSTR)) append_user_strings(text, post);
  if (record.has(EO_MSG_ERRTEXT)) text += post.text;
  if (record.has(EO_MSG_MSGTEXT)) {
    if (const char* explanation = ErrGetExplanation(post.texts, post.entry)) {
      if (!text.empty()) text += "\n";
      text += explanation;
    }
  }
  return text;
}

// The post is filled in and logged first, then goes to the handler, and only then can it be shown
// or be fatal. This order lets a handler take over even a fatal post.
int post(int severity, int code, int subcode, std::string text) {
  ErrorRecord& record = error_record();
  if (severity < SEV_NONE || severity > SEV_MAX) severity = SEV_FATAL;
  // Tests `posting` alone, not is_busy(): format_and_post() calls this with `formatting` set, and
  // the wider test would turn its posts away.
  if (record.posting) {
    exit_if_fatal(severity, code);
    return 0;
  }
  record.pending = true;
  record.last.severity = static_cast<int16_t>(severity);
  record.last.code = code;
  record.last.subcode = subcode;
  record.last.text = std::move(text);
  // Without the minimum, resize() would pad a short text with null characters up to 1023.
  record.last.text.resize(std::min(record.last.text.size(), kMaxText));
  {
    // The mark covers lookup and logging only and is gone before the handler or the user sees the
    // post.
    const Busy held(record.posting);
    look_up_codes(record);
    // Read back because the lookup may have replaced it; the steps below must go by the final
    // severity.
    severity = record.last.severity;
    if (!handler_only && severity >= record.options.log_level) log_post(record);
  }

  if (record.handler) {
    // Anything but 0 means that the handler has dealt with the post, so it is cleared and the
    // fatal check is passed over.
    if (const int result = record.handler(&record.last)) {
      Qel_ErrClear();
      return result;
    }
  }
  // Qel_ErrShow(), which otherwise makes the fatal check, isn't reached in this mode.
  if (handler_only) exit_if_fatal(severity, code);
  if (handler_only || record.options.action_mode == 2) {
    Qel_ErrClear();
    return 0;
  }
  // The lower of the two levels counts, because Qel_ErrShow() also ends the program. With show
  // level 6 and fatal level 5, a post of severity 5 has to go there although it isn't displayed. A
  // post below both levels stays pending.
  if (severity < std::min(record.options.show_level, ErrGetFatalLevel())) return 1;
  return Qel_ErrShow();
}

int format_and_post(int context_number, int severity, int code, int subcode, const char* format,
                    va_list arguments) {
  ErrorRecord& record = error_record();
  if (record.is_busy()) {
    exit_if_fatal(severity, code);
    return 0;
  }
  const Busy held(record.formatting);
  // Set only after the busy check, so that a post from inside another one can't change the number
  // of the outer one.
  record.last.context_number = context_number;
  const char* text = Qel_TSPrintfArgs(format, arguments);
  return post(severity, code, subcode, text ? text : "");
}

}  // namespace

int post_error(ErrorSource source, int severity, int code, int subcode, const char* format, ...) {
  if (Qel_ErrSetContext(source.module, source.file, source.line, false, source.entity_id,
                        source.item_id, source.item_type)) {
    return 0;
  }
  va_list arguments;
  va_start(arguments, format);
  const int result = format_and_post(0, severity, code, subcode, format, arguments);
  va_end(arguments);
  return result;
}

int Qel_ErrSetContext(const char* module, const char* file, int32_t line, bool debug,
                      int16_t entity_id, int16_t item_id, int32_t item_type) {
  ErrorRecord& record = error_record();
  if (record.is_busy()) return 1;
  // Null counts as an empty name. The cut name is also the one that the message file is looked up
  // by, so modules that share their first 31 characters share a table.
  record.last.module = std::string(module ? module : "").substr(0, kMaxModule);
  record.last.file = std::string(file ? Qel_FileNameFind(file) : "").substr(0, kMaxFile);
  record.last.line = line;
  record.last.entity_id = entity_id;
  record.last.item_id = item_id;
  record.last.item_type = item_type;
  record.debug = debug;
  return 0;
}

// Module, file and line are those of the last context set by this thread; Qel_ErrClear() leaves
// them in place.
int Qel_ErrPostEx(int severity, int code, int subcode, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = format_and_post(0, severity, code, subcode, format, arguments);
  va_end(arguments);
  return result;
}

int Qel_ErrPost(int context_number, int code, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int severity = context_number != 0 ? SEV_FATAL : SEV_INFO;
  const int result = format_and_post(context_number, severity, code, 0, format, arguments);
  va_end(arguments);
  return result;
}

// The text is taken literally, so percent signs in it mean nothing. The context number stays as it
// was, which post_again() relies on to repeat a post of the older form.
int Qel_ErrPostStr(int severity, int code, int subcode, const char* text) {
  return post(severity, code, subcode, text ? text : "");
}

ErrorHandler Qel_ErrSetHandler(ErrorHandler handler) {
  return std::exchange(error_record().handler, handler);
}

bool Qel_CallErrHandlerOnly(bool only) { return handler_only.exchange(only); }

int Qel_ErrShow() {
  ErrorRecord& record = error_record();
  if (!record.pending) return 0;
  const int severity = record.last.severity;
  int answer = 1;
  // Below the show level nothing is displayed and the answer stays 1, but the fatal check still
  // follows.
  if (severity >= record.options.show_level) {
    if (record.has(EO_BEEP)) Qel_Beep();
    const std::string text = shown_text(record);
    // When both options are set, the choice of abort, retry and ignore wins over the plain wait
    // for a key.
    const int key = record.has(EO_PROMPT_ABORT) ? kKeyAbortRetryIgnore
                    : record.has(EO_WAIT_KEY)   ? kKeyReturn
                                                : kKeyNone;
    answer = Qel_MsgAlertStr(
        key, severity, static_cast<const char*>(Qel_GetAppProperty("ProgramName")), text.c_str());
  }
  // A fatal post ends the program, shown or not.
  exit_if_fatal(severity, record.last.code);
  // A post that wasn't displayed stays pending, so that it can still be fetched.
  if (severity >= record.options.show_level) Qel_ErrClear();
  return answer;
}

bool Qel_ErrCopy(ErrorDescription* description) {
  const ErrorRecord& record = error_record();
  // When nothing is pending, the caller's description stays untouched.
  if (record.pending && description) *description = record.last;
  return record.pending;
}

bool Qel_ErrFetch(ErrorDescription* description) {
  const bool was_pending = Qel_ErrCopy(description);
  Qel_ErrClear();
  return was_pending;
}

// Ends the wait and resets what belongs to a single post. Module, text, codes and user strings
// stay in the record, and the user strings go along with later posts too.
void Qel_ErrClear() {
  ErrorRecord& record = error_record();
  record.pending = record.debug = false;
  record.last.context_number = 0;
  record.last.entity_id = record.last.item_id = 0;
  record.last.item_type = 0;
}

}  // namespace quorl
