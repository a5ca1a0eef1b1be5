#include "runtime/text/format.h"

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <new>
#include <string>

#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

// The position of the first "%s" whose argument is null, else the end of the format. The standard
// formatter may do anything with such an argument, so the arguments are walked here as it would.
size_t before_null_text(const char* format, va_list arguments) {
  va_list next;
  va_copy(next, arguments);
  const char* at = format;
  for (; *at; ++at) {
    if (*at != '%') continue;
    const char* const start = at++;
    for (; *at && std::strchr("-+ #0'.*123456789", *at); ++at) {
      if (*at == '*') va_arg(next, int);
    }
    int longs = 0;
    for (; *at && std::strchr("hlLqjzt", *at); ++at) longs += *at != 'h';
    const bool is_long_double = at[-1] == 'L';
    if (!*at) break;
    if (*at == 's') {
      if (!va_arg(next, const char*)) {
        at = start;
        break;
      }
    } else if (*at == 'p' || *at == 'n') {
      va_arg(next, void*);
    } else if (std::strchr("eEfFgGaA", *at)) {
      if (is_long_double) {
        va_arg(next, long double);
      } else {
        va_arg(next, double);
      }
    } else if (std::strchr("diouxXc", *at)) {
      if (longs) {
        va_arg(next, int64_t);
      } else {
        va_arg(next, int);
      }
    }
  }
  va_end(next);
  return static_cast<size_t>(at - format);
}

}  // namespace

char* Qel_TSPrintfArgs(const char* format, va_list arguments) {
  if (!format) return nullptr;
  std::string cut;
  if (const size_t end = before_null_text(format, arguments); format[end]) {
    cut.assign(format, end);
    format = cut.c_str();
  }
  va_list counted;
  va_copy(counted, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, counted);
  va_end(counted);
  if (length <= 0) return nullptr;
  const size_t size = static_cast<size_t>(length) + 1;
  auto* text = static_cast<char*>(Qel_GetScratchBuffer(size));
  if (!text) throw std::bad_alloc();  // null would be taken for an empty text
  std::vsnprintf(text, size, format, arguments);
  return text;
}

char* Qel_TSPrintf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char* text = Qel_TSPrintfArgs(format, arguments);
  va_end(arguments);
  return text;
}

}  // namespace quorl
