/*
 * Searches, compares and counts in NUL-terminated texts without changing them or taking memory.
 * Qel_FindSubString leaves exact searches to strstr and uses a jump table of its own when case
 * does not matter. It and Qel_StringCnt accept null; the other functions read their texts at once.
 */
#include "runtime/text/text_scan.h"

#include <algorithm>
#include <array>

namespace quorl {

namespace {

// Horspool's search: a table tells how far the window may jump for the character at its end.
const char* find_without_case(const char* text, size_t length, const char* pattern, size_t size) {
  // A jump cut to 255 to fit the byte only costs time, since a shorter jump misses no match.
  const auto limited = [](size_t jump) {
    return static_cast<uint8_t>(std::min<size_t>(jump, 255));
  };
  std::array<uint8_t, 256> jumps;
  jumps.fill(limited(size));
  const auto jump = [&](char c) -> uint8_t& {
    return jumps[static_cast<unsigned char>(to_upper(c))];
  };
  // The last character is left out, as its jump would be 0 and the window would stand still. Later
  // places overwrite earlier ones, so the shortest jump stays: "abcab" gives a 1, b 3, c 2 and
  // others 5.
  for (size_t i = 0; i + 1 < size; ++i) jump(pattern[i]) = limited(size - 1 - i);

  for (size_t end = size; end <= length; end += jump(text[end - 1])) {
    const char* window = text + end - size;
    size_t left = size;
    while (left > 0 && to_upper(window[left - 1]) == to_upper(pattern[left - 1])) --left;
    if (left == 0) return window;
  }
  return nullptr;
}

}  // namespace

const char* Qel_FindSubString(const char* text, const char* pattern, bool case_sensitive) {
  if (!text || !pattern || !*text || !*pattern) return nullptr;
  if (case_sensitive) return std::strstr(text, pattern);
  return find_without_case(text, std::strlen(text), pattern, std::strlen(pattern));
}

int32_t CountChar(const char* text, char c) {
  int32_t count = 0;
  for (; *text; ++text) count += *text == c;
  return count;
}

int32_t CountStrings(const char* text, const char* pattern) {
  const size_t size = std::strlen(pattern);
  // An empty pattern would match at the same place forever.
  if (size == 0) return 0;
  int32_t count = 0;
  while ((text = std::strstr(text, pattern))) {
    ++count;
    // Skipping the whole match keeps matches apart: "aa" is found once in "aaa".
    text += size;
  }
  return count;
}

int32_t CountSet(const char* text, const char* set) {
  int32_t count = 0;
  for (; *text; ++text) count += std::strchr(set, *text) != nullptr;
  return count;
}

int32_t Qel_StringCnt(const char* text, const char* set) {
  return text && set ? Qel_StrCnt(text, set) : 0;
}

int32_t Qel_StrCnt(const char* text, const char* set) {
  std::array<int32_t, 256> weight{};
  // Repeated characters weigh more: for the set "aab", "banana" gives 3 * 2 + 1 = 7, where
  // CountSet gives 4.
  for (; *set; ++set) ++weight[static_cast<unsigned char>(*set)];
  int32_t count = 0;
  for (; *text; ++text) count += weight[static_cast<unsigned char>(*text)];
  return count;
}

int32_t StringDiff(const char* a, const char* b) {
  int32_t at = 0;
  while (a[at] && a[at] == b[at]) ++at;
  // Equal characters here can only be both NULs. "ab" and "abc" differ at 2, where one has ended.
  return a[at] == b[at] ? -1 : at;
}

int32_t StringDiffNum(const char* a, const char* b, int32_t n) {
  for (int32_t at = 0; at < n; ++at) {
    if (a[at] != b[at]) return at;
    // Both texts end here, so nothing behind their NULs is read even if `n` is larger.
    if (!a[at]) break;
  }
  return -1;
}

}  // namespace quorl
