// The lines of a report's footer, collected into one text.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>

#include "runtime/text/format.h"
#include "runtime/text/number_text.h"

namespace quorl {

// Each line stands behind a "~".
class FooterLines {
 public:
  __attribute__((format(printf, 2, 3))) void add(const char* format, ...) {
    va_list values;
    va_start(values, format);
    text_ += "~";
    text_ += Qel_TSPrintfArgs(format, values);
    va_end(values);
  }
  void add_number(const char* label, int64_t number) {
    add("%s%s", label, Qel_Int8tostr(number, kCommasWhenLarge));
  }
  const std::string& text() const { return text_; }

 private:
  std::string text_;
};

}  // namespace quorl
