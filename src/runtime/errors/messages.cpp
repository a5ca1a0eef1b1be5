/*
 * Brings messages to the user and returns the answer, through a hook of the thread or, without
 * one, on the console. Qel_Message() and Qel_MsgAlert() format their text and pass it to
 * Qel_MsgAlertStr(), which picks the way. Hooks are kept for each thread, so setting one doesn't
 * affect the others.
 */
#include "runtime/errors/messages.h"

#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <string>
#include <utility>

#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/format.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

// Null: the console.
thread_local MessageHook own_message_hook = nullptr;
thread_local BeepHook own_beep_hook = nullptr;

struct Question {
  const char* prompt;
  MessageAnswer usual_answer;
};
// Indexed by the key constant, so the rows must keep the order of the constants.
constexpr Question kQuestions[] = {
    {nullptr, kAnswerNone},                                // kKeyNone
    {"Hit Return  ", kAnswerOk},                           // kKeyReturn
    {"C = Cancel, Anything else = OK  ", kAnswerOk},       // kKeyOkCancel
    {"A = abort, R = retry, I = ignore  ", kAnswerRetry},  // kKeyAbortRetryIgnore
    {"Y = yes, N = no, C = cancel  ", kAnswerYes},         // kKeyYesNoCancel
    {"Y = yes, N = no  ", kAnswerYes},                     // kKeyYesNo
    {"R = retry, C = Cancel  ", kAnswerRetry},             // kKeyRetryCancel
};

// The first character of the next line of standard input, 0 at its end.
char read_answer() {
  const int first = std::getchar();
  // Uses up the rest of the line; otherwise the remaining characters would answer the next
  // question.
  for (int c = first; c != '\n' && c != '\r' && c != EOF;) c = std::getchar();
  return first == EOF ? '\0' : static_cast<char>(first);
}

int console_message(int key, int, const char* caption, const char* text) {
  // Brings out buffered normal output first, so that it appears ahead of the message.
  std::fflush(stdout);
  std::fprintf(stderr, "[%s] %s\n", caption ? caption : "NULL_Caption",
               text ? text : "NULL_Message");
  // The message is out by now, but without a terminal to answer from nothing is asked, and an
  // unattended run doesn't wait. The range check also keeps the null prompt of kKeyNone from being
  // printed.
  if (key < kKeyReturn || key > kKeyRetryCancel || !isatty(STDIN_FILENO)) return kAnswerNone;
  std::fprintf(stderr, "%s  ", kQuestions[key].prompt);
  switch (to_upper(read_answer())) {
    case 'A':
      return kAnswerAbort;
    case 'C':
      return kAnswerCancel;
    case 'I':
      return kAnswerIgnore;
    case 'N':
      return kAnswerNo;
    default:
      // Covers a bare Return, the end of input and letters without a case of their own. "R" under
      // kKeyAbortRetryIgnore gets its kAnswerRetry from here.
      return kQuestions[key].usual_answer;
  }
}

void console_beep() {
  // Keeps the control character out of redirected output.
  if (isatty(STDERR_FILENO)) std::fputc('\a', stderr);
}

// A copy, because hooks may format texts of their own.
std::string formatted(const char* format, va_list arguments) {
  const char* text = Qel_TSPrintfArgs(format, arguments);
  return text ? text : "";
}

}  // namespace

// Gives back the previous hook, so that a caller can restore it; null returns to the console.
MessageHook Qel_SetMessageHook(MessageHook hook) { return std::exchange(own_message_hook, hook); }

BeepHook Qel_SetBeepHook(BeepHook hook) { return std::exchange(own_beep_hook, hook); }

void Qel_Beep() { (own_beep_hook ? own_beep_hook : console_beep)(); }

int Qel_MsgAlertStr(int key, int severity, const char* caption, const char* text) {
  return (own_message_hook ? own_message_hook : console_message)(key, severity, caption, text);
}

int Qel_MsgAlert(int key, int severity, const char* caption, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string text = formatted(format, arguments);
  va_end(arguments);
  return Qel_MsgAlertStr(key, severity, caption, text.c_str());
}

int Qel_Message(int kind, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string text = formatted(format, arguments);
  va_end(arguments);

  int key = kind;
  // Kinds up to kKeyRetryCancel are themselves keys and pass through unchanged. Of the higher
  // ones, the two notices don't wait, and the rest ask for Return.
  if (kind > kKeyRetryCancel) {
    key = kind == kMessageNotice || kind == kMessageErrorNotice ? kKeyNone : kKeyReturn;
  }
  int severity = SEV_INFO;
  if (kind == kMessageAlert || kind == kMessageErrorNotice) severity = SEV_ERROR;
  if (kind == kMessageAbort) severity = SEV_MAX;
  // Only alerts, error notices and aborts have been raised above SEV_INFO, so plain messages stay
  // silent.
  if (severity > SEV_INFO) Qel_Beep();
  const int answer = Qel_MsgAlertStr(
      key, severity, static_cast<const char*>(Qel_GetAppProperty("ProgramName")), text.c_str());
  // Comes after the alert, so that the user has seen the message before the program ends.
  if (kind == kMessageAbort) Qel_AbnormalExit(1);
  return answer;
}

}  // namespace quorl
