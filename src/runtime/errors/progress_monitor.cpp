/*
 * Reports progress in two separate ways. Qel_ProgMon hands a text to the callback of the process,
 * while a Monitor holds its own range and values and passes creation, updates and freeing through
 * call_hook to the thread's hook or to console_monitor. Updates store the new value first, so that
 * the hook can draw from the monitor alone, and then answer from `cancelled`. Qel_StdProgMon joins
 * the two: set as the callback, with a string monitor as its data, it turns texts into updates.
 */
#include "runtime/errors/progress_monitor.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <utility>

#include "runtime/errors/error_post.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr int32_t kMonitorMagic = 1234;
// A string monitor is drawn eight characters wider than its text, so 72 gives a line of 80.
constexpr int32_t kMaxWidth = 72;
constexpr int kBarCells = 40;

ProgressCallback progress_callback = nullptr;
void* progress_data = nullptr;

thread_local MonitorHook own_hook = nullptr;  // null: the console

// The 40 cells of the bar, or nothing while the value has not entered the range. A range may fall:
// then the bar grows from the right.
std::string bar(const Monitor& monitor) {
  // In 64 bits neither the difference nor the product with 40 below can overflow, even when the
  // range spans all of int32_t.
  const int64_t range = std::abs(int64_t{monitor.last} - monitor.first);
  const bool falls = monitor.last < monitor.first;
  const int64_t done = falls ? int64_t{monitor.first} - monitor.int_value
                             : int64_t{monitor.int_value} - monitor.first;
  // Rising from 0 to 200, a value of 50 gives 50 * 40 / 200 = 10 cells; at or past the end all 40
  // are filled.
  if (range == 0 || done <= 0) return {};
  // Of a falling range the cells of what is left are counted.
  const int64_t filled = done >= range ? kBarCells
                         : falls       ? (range - done) * kBarCells / range
                                       : done * kBarCells / range;
  std::string cells(kBarCells, ' ');
  if (falls) {
    std::fill_n(cells.rbegin(), filled, '#');
  } else {
    std::fill_n(cells.begin(), filled, '#');
  }
  return cells;
}

// Keeps its line in hook_data from the create call to the destroy call, so a monitor must stay
// with this hook for its whole life. It never sets `cancelled` itself.
bool console_monitor(Monitor* monitor, int call) {
  auto* line = static_cast<std::string*>(monitor->hook_data);  // what stands on the screen
  auto redraw = [&](std::string text) {
    *line = std::move(text);
    // The carriage return starts over on the same line. Old text is covered completely because the
    // line of a monitor keeps its length.
    std::fprintf(stderr, "\r%s", line->c_str());
  };
  switch (call) {
    case kMonitorCreate:
      monitor->hook_data = line = new std::string;
      std::fprintf(stderr, "\n\n<<< %s >>>\n", monitor->title ? monitor->title : "");
      if (monitor->kind == kMonitorInt) {
        std::fprintf(stderr, "<-%-8d--------------------%8d->\n", monitor->first, monitor->last);
      } else {
        *line = "<<<" + std::string(static_cast<size_t>(monitor->first) + 2, ' ') + ">>>";
        std::fputs(line->c_str(), stderr);
      }
      break;
    case kMonitorDestroy:
      delete line;
      std::fputs("\n\n", stderr);
      break;
    case kMonitorIntChanged: {
      std::string cells = bar(*monitor);
      // A full or an empty bar is always drawn, any other one only when it has grown.
      const bool partly = cells.find(' ') != cells.npos && cells.find('#') != cells.npos;
      if (!cells.empty() && !(partly && cells == *line)) redraw(std::move(cells));
      break;
    }
    case kMonitorStrChanged: {
      const auto width = static_cast<size_t>(monitor->first);
      const std::string_view text =
          std::string_view(monitor->text_value ? monitor->text_value : "").substr(0, width);
      std::string inner(width + 2, ' ');
      // With width 10, "abc" starts at 1 + (10 - 3) / 2 = 4 of 12 characters. The cut to `width`
      // above keeps the subtraction from wrapping around.
      inner.replace(1 + (width - text.size()) / 2, text.size(), text);
      redraw("<<<" + inner + ">>>");
      break;
    }
  }
  std::fflush(stderr);
  return true;
}

bool call_hook(Monitor* monitor, int call) {
  return (own_hook ? own_hook : console_monitor)(monitor, call);
}

bool is_valid(const Monitor* monitor, const char* operation) {
  if (monitor && monitor->magic == kMonitorMagic) return true;
  post_error("CoreLib", SEV_WARNING, 0, 0, "%s: %s", operation, "invalid monitor pointer");
  return false;
}

bool has_kind(const Monitor* monitor, int32_t kind, const char* operation) {
  if (monitor->kind == kind) return true;
  post_error("CoreLib", SEV_WARNING, 0, 0, "%s: %s", operation, "invalid monitor type");
  return false;
}

Monitor* new_monitor(int32_t kind, const char* title, int32_t first, int32_t last,
                     bool can_cancel) {
  // text_value and cancelled are not set below, yet the first update reads them: they rely on the
  // record being cleared.
  auto* monitor = new_record<Monitor>();
  monitor->kind = kind;
  monitor->title = Qel_StringSave(title);
  monitor->int_value = kind == kMonitorInt ? first : 0;
  monitor->first = first;
  monitor->last = last;
  monitor->magic = kMonitorMagic;
  monitor->cancel_allowed = can_cancel;
  return monitor;
}

}  // namespace

bool Qel_SetProgMon(ProgressCallback callback, void* data) {
  progress_callback = callback;
  progress_data = data;
  return true;
}

bool Qel_ProgMon(const char* text) {
  return !progress_callback || progress_callback(progress_data, text);
}

bool Qel_StdProgMon(void* monitor, const char* text) {
  return Qel_MonitorStrValue(static_cast<Monitor*>(monitor), text);
}

Monitor* Qel_MonitorIntNewEx(const char* title, int32_t from, int32_t to, bool can_cancel) {
  Monitor* monitor = new_monitor(kMonitorInt, title, from, to, can_cancel);
  if (call_hook(monitor, kMonitorCreate)) return monitor;
  post_error("CoreLib", SEV_INFO, 0, 0, "Unable to create monitor");
  // The hook gets kMonitorDestroy even after it refused kMonitorCreate, so it must cope with a
  // monitor it has not set up.
  return Qel_MonitorFree(monitor);
}

Monitor* Qel_MonitorStrNewEx(const char* title, int32_t width, bool can_cancel) {
  Monitor* monitor =
      new_monitor(kMonitorStr, title, std::clamp(width, 0, kMaxWidth), 0, can_cancel);
  call_hook(monitor, kMonitorCreate);
  return monitor;
}

bool Qel_MonitorIntValue(Monitor* monitor, int32_t value) {
  if (!is_valid(monitor, "MonitorIntValue")) return false;
  // A string monitor only causes a warning here; the answer still comes from `cancelled`. What the
  // hook returns is ignored.
  if (has_kind(monitor, kMonitorInt, "MonitorIntValue")) {
    monitor->int_value = value;
    call_hook(monitor, kMonitorIntChanged);
  }
  return !monitor->cancelled;
}

bool Qel_MonitorStrValue(Monitor* monitor, const char* text) {
  if (!is_valid(monitor, "MonitorStrValue")) return false;
  if (has_kind(monitor, kMonitorStr, "MonitorStrValue")) {
    // The copy is made before the old text is freed, so `text` may be the monitor's own
    // text_value.
    Qel_MemFree(std::exchange(monitor->text_value, Qel_StringSave(text)));
    call_hook(monitor, kMonitorStrChanged);
  }
  return !monitor->cancelled;
}

Monitor* Qel_MonitorFree(Monitor* monitor) {
  if (!is_valid(monitor, "MonitorFree")) return nullptr;
  call_hook(monitor, kMonitorDestroy);
  Qel_MemFree(monitor->title);
  Qel_MemFree(monitor->text_value);
  monitor->magic = 0;
  Qel_MemFree(monitor);
  return nullptr;
}

MonitorHook Qel_SetMonitorHook(MonitorHook hook) { return std::exchange(own_hook, hook); }

}  // namespace quorl
