// Reading, tidying and replacing texts of records.
#pragma once

#include <cstdio>
#include <optional>
#include <string>
#include <string_view>

namespace quorl {

// The next line, of any length, without its end: LF, CR or both. None at the end of the file.
std::optional<std::string> MyFGetLine(std::FILE* file);

// For readers of tables to which their caller gives the functions that they read and report by:
// lines from a file, and errors to a chain of records, each of which has a `next`.
std::optional<std::string> AbstractReadFunction(std::FILE* const* file);
template <class Error>
void AbstractReportError(Error* error, Error** chain) {
  if (!error || !chain) return;
  while (*chain) chain = &(*chain)->next;
  *chain = error;
}

// In place: blanks in front; blanks, commas, semicolons and tildes behind. An ellipsis at the end
// stays if asked for.
void TrimSpacesAndJunkFromEnds(char* text, bool allow_ellipsis);
bool SerialNumberInString(const char* text);  // such as "[3]" or "[1,2]"

struct FindHow {
  bool case_sensitive = false;
  bool whole_word = false;
};
// The place of the first occurrence from `start` on; npos for none.
size_t find_text(std::string_view text, std::string_view wanted, FindHow how, size_t start = 0);
// Each occurrence, once: what was put in isn't searched. The text may be exchanged for a new one.
// True when anything changed.
bool FindReplaceString(char** text, const char* find, const char* replace, FindHow how);

// A name that is written in capitals, or without any: each word begins with one and goes on in
// small letters. In a last name each run of letters does: "O'NEILL" becomes "O'Neill".
void FixCapitalizationInElement(char* text, bool last_name);

}  // namespace quorl
