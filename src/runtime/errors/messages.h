// Messages to the user, with an answer where a question is asked. They are shown on standard error
// unless the thread has installed a hook of its own.
#pragma once

#include <cstdint>

namespace quorl {

enum MessageKey : int16_t {  // what the user is asked
  kKeyNone,
  kKeyReturn,
  kKeyOkCancel,
  kKeyAbortRetryIgnore,
  kKeyYesNoCancel,
  kKeyYesNo,
  kKeyRetryCancel,
};

enum MessageAnswer : int16_t {
  kAnswerNone,  // also when nobody can be asked
  kAnswerOk,
  kAnswerCancel,
  kAnswerAbort,
  kAnswerRetry,
  kAnswerIgnore,
  kAnswerYes,
  kAnswerNo,
};

// The kinds of Qel_Message beside the keys.
enum MessageKind : int16_t {
  kMessageOk = 7,            // waits for return
  kMessageAlert = 8,         // beeps and waits for return
  kMessageAbort = 9,         // beeps, waits for return and ends the program with status 1
  kMessageNotice = 10,       // asks nothing
  kMessageErrorNotice = 11,  // beeps and asks nothing
};

// Shows a printf-style text under the program's name.
int Qel_Message(int kind, const char* format, ...) __attribute__((format(printf, 2, 3)));
// The same with each part chosen by the caller.
int Qel_MsgAlert(int key, int severity, const char* caption, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
int Qel_MsgAlertStr(int key, int severity, const char* caption, const char* text);
void Qel_Beep();

using MessageHook = int (*)(int key, int severity, const char* caption, const char* text);
using BeepHook = void (*)();
// For the calling thread; null installs the console again. Both give the hook that was installed
// before, null for the console.
MessageHook Qel_SetMessageHook(MessageHook hook);
BeepHook Qel_SetBeepHook(BeepHook hook);

}  // namespace quorl
