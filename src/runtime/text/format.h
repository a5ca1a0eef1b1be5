// printf into a buffer of the calling thread. The text is good until the thread formats again. A
// null string argument ends the text before it. An empty text is null.
#pragma once

#include <cstdarg>

namespace quorl {

char* Qel_TSPrintf(const char* format, ...) __attribute__((format(printf, 1, 2)));
char* Qel_TSPrintfArgs(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));

}  // namespace quorl
