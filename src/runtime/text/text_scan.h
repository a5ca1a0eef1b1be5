// Searching, skipping and counting in texts.
//
// The Skip functions need a text, and stop at its end when there is nothing to find. They return
// char* or const char* as they are given.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

#include "runtime/text/text.h"

namespace quorl {

// The first occurrence of a pattern, or null; null also for null and empty texts and patterns.
const char* Qel_FindSubString(const char* text, const char* pattern, bool case_sensitive);

template <class Char>
Char* Qel_StringSearch(Char* text, const char* pattern) {
  return const_cast<Char*>(Qel_FindSubString(text, pattern, true));
}
template <class Char>
Char* Qel_StringISearch(Char* text, const char* pattern) {
  return const_cast<Char*>(Qel_FindSubString(text, pattern, false));
}

template <class Char>
Char* SkipSpaces(Char* text) {
  while (is_space(*text)) ++text;
  return text;
}
template <class Char>
Char* SkipToSpace(Char* text) {
  while (*text && !is_space(*text)) ++text;
  return text;
}
template <class Char>
Char* StringEnd(Char* text) {
  return text + std::strlen(text);
}
template <class Char>
Char* SkipChar(Char* text, char c) {
  while (*text && *text == c) ++text;
  return text;
}
template <class Char>
Char* SkipToChar(Char* text, char c) {
  while (*text && *text != c) ++text;
  return text;
}
template <class Char>
Char* SkipPastChar(Char* text, char c) {
  text = SkipToChar(text, c);
  return *text ? text + 1 : text;
}
template <class Char>
Char* SkipSet(Char* text, const char* set) {
  return text + std::strspn(text, set);
}
template <class Char>
Char* SkipToSet(Char* text, const char* set) {
  return text + std::strcspn(text, set);
}
template <class Char>
Char* SkipToString(Char* text, const char* pattern) {
  Char* found = std::strstr(text, pattern);
  return found ? found : StringEnd(text);
}
template <class Char>
Char* NoCaseSkipToString(Char* text, const char* pattern) {
  if (!*pattern) return text;
  Char* found = Qel_StringISearch(text, pattern);
  return found ? found : StringEnd(text);
}
template <class Char>
Char* SkipPastString(Char* text, const char* pattern) {
  Char* found = std::strstr(text, pattern);
  return found ? found + std::strlen(pattern) : StringEnd(text);
}
// In spite of its name this one minds the case.
template <class Char>
Char* NoCaseSkipPastString(Char* text, const char* pattern) {
  return SkipPastString(text, pattern);
}

// Without the white space at both ends.
inline std::string_view trimmed(std::string_view text) {
  while (!text.empty() && is_space(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_space(text.back())) text.remove_suffix(1);
  return text;
}

int32_t CountChar(const char* text, char c);
int32_t CountStrings(const char* text, const char* pattern);  // that do not overlap
int32_t CountSet(const char* text, const char* set);
// Characters of the text that are in the set, each as often as the set has it.
int32_t Qel_StringCnt(const char* text, const char* set);
int32_t Qel_StrCnt(const char* text, const char* set);  // for texts that are there

// Index of the first character that differs, or -1.
int32_t StringDiff(const char* a, const char* b);
int32_t StringDiffNum(const char* a, const char* b, int32_t n);  // in the first n characters

}  // namespace quorl
