// Telling how far a long operation has come: a line of text to the program's callback, or a monitor
// with a bar or a text, drawn on standard error.
#pragma once

#include <cstdint>

namespace quorl {

// The program's callback, one for the process. It gives false to stop the operation.
using ProgressCallback = bool (*)(void* data, const char* text);
bool Qel_SetProgMon(ProgressCallback callback, void* data);
bool Qel_ProgMon(const char* text);  // true without a callback

enum MonitorKind : int32_t { kMonitorInt = 1, kMonitorStr = 2 };

struct Monitor {
  int32_t kind;
  char* title;        // owned, may be null
  int32_t int_value;  // of an integer monitor
  char* text_value;   // of a string monitor, owned
  int32_t first;      // where the range of an integer monitor starts; the width of a string monitor
  int32_t last;       // where the range ends; may lie below `first`
  void* hook_data;    // belongs to the hook
  bool cancelled;     // set by a hook when the user has had enough
  int32_t magic;      // tells a valid monitor
  bool cancel_allowed;
};

// Updates give true unless the user has cancelled.
Monitor* Qel_MonitorIntNewEx(const char* title, int32_t from, int32_t to, bool can_cancel);
Monitor* Qel_MonitorStrNewEx(const char* title, int32_t width, bool can_cancel);
bool Qel_MonitorIntValue(Monitor* monitor, int32_t value);
bool Qel_MonitorStrValue(Monitor* monitor, const char* text);
Monitor* Qel_MonitorFree(Monitor* monitor);  // always null
// A progress callback whose data is a string monitor.
bool Qel_StdProgMon(void* monitor, const char* text);

enum MonitorCall : int {
  kMonitorCreate = 1,
  kMonitorDestroy,
  kMonitorIntChanged,
  kMonitorStrChanged
};
using MonitorHook = bool (*)(Monitor* monitor, int call);
// For the calling thread, as the hooks of messages.h.
MonitorHook Qel_SetMonitorHook(MonitorHook hook);

}  // namespace quorl
