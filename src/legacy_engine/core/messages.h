// What the older engine has to say to its caller: messages are collected during a search, and the
// program decides when to print them.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

namespace quorl {

enum : int16_t { kQuorlInfo = 0, kQuorlWarning = 1, kQuorlError = 2, kQuorlFatal = 3 };

struct QuorlErrorMsg {
  uint8_t level;  // kQuorl...
  std::string msg;
  bool lacks_letters = false;  // of the query, or has too few
};
using QuorlErrorList = std::vector<QuorlErrorMsg>;

// Appends "FUNCTION: TEXT", or the text alone without a function. Does nothing without a list.
void QuorlConstructErrorMessage(const char* function, std::string_view text, int16_t level,
                                QuorlErrorList* list);
// Whether something could not be done, not only odd.
bool has_errors(const QuorlErrorList& list);
// Whether a query can't be searched, or not all of it, for want of letters.
bool lacks_letters(const QuorlErrorList& list);
// Posts every message; a fatal one ends the program.
void QuorlErrorPrint(const QuorlErrorList& list);
// A line for each message, with its level as a word.
std::string QuorlErrorToString(const QuorlErrorList& list);
// Posts or prints them with words for the runtime's severities. Programs may replace the function
// that prints the lines.
extern int (*QuorlErrorPrinter)(const char* line, FILE* stream);
void QuorlErrorPrintExtra(QuorlErrorList* list, bool post, FILE* stream);

// What follows the next ";", or the end of the text.
const char* scan_to_break(const char* text);
// Notes about repeats that the filter has masked. False without filter or stream.
bool QuorlPrintFilterWarning(const char* filter, bool ignored, FILE* stream, bool html);

}  // namespace quorl
