/*
 * Changes NUL-terminated texts within their own buffers, or copies parts of them into the caller's
 * buffer or a new block. The Skip functions of text_scan.h find the places, and bounded copies go
 * through Qel_StringNCpy_0, with sizes that count the NUL. The label functions all end in
 * Qel_LabelCopy, which marks a cut; Qel_LabelCopyNext adds the moving place and the shrinking room
 * that let several parts share one buffer.
 */
#include "runtime/text/text_edit.h"

#include <algorithm>
#include <string>

#include "runtime/memory.h"
#include "runtime/text/text_scan.h"

namespace quorl {

namespace {

char* new_text(size_t size) { return static_cast<char*>(Qel_MemGet(size, kMemPost)); }

}  // namespace

char* Qel_TrimSpacesAroundString(char* text) {
  if (!text) return nullptr;
  // Without the cast, bytes above 127 would be negative where char is signed, and would count as
  // blanks.
  const auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  const char* start = text;
  while (*start && is_blank(*start)) ++start;
  size_t length = std::strlen(start);
  while (length > 0 && is_blank(start[length - 1])) --length;
  // The text moves to the front, so the caller keeps the pointer to its block. Both ranges may
  // overlap, which memcpy would not allow.
  std::memmove(text, start, length);
  text[length] = '\0';
  return text;
}

// Nothing is moved here: the result may point into the middle of the block, so it is not the
// pointer to free.
char* StripSpaces(char* text) {
  char* start = SkipSpaces(text);
  char* end = StringEnd(start);
  while (end > start && is_space(end[-1])) --end;
  *end = '\0';
  return start;
}

void CleanSpaces(char* text) {
  char* to = text;
  for (const char* from = SkipSpaces(text); *from;) {
    if (!is_space(*from)) {
      *to++ = *from++;
      continue;
    }
    bool has_line_feed = false;
    for (; is_space(*from); ++from) has_line_feed |= *from == '\n';
    // At the end of the text a line feed stays but blanks vanish: "a \n" gives "a\n", "a  " gives
    // "a".
    if (has_line_feed) {
      *to++ = '\n';
    } else if (*from) {
      *to++ = ' ';
    }
  }
  *to = '\0';
}

bool StringSub(char* text, char from, char to) {
  const char set[] = {from, '\0'};
  return StringSubSet(text, set, to);
}

bool StringSubSet(char* text, const char* set, char to) {
  bool changed = false;
  // Going on at text + 1 keeps the loop from finding its own replacement again when `to` is in the
  // set.
  for (text = SkipToSet(text, set); *text; text = SkipToSet(text + 1, set)) {
    *text = to;
    changed = true;
  }
  return changed;
}

bool StringSubString(char* text, const char* pattern, const char* replacement, int32_t size) {
  const size_t pattern_length = std::strlen(pattern);
  // strstr finds an empty pattern at once, so the loop below would never move on.
  if (pattern_length == 0) return false;
  const size_t room = size < 1 ? std::strlen(text) : size - 1;
  std::string result;
  const char* from = text;
  bool changed = false;
  while (const char* found = std::strstr(from, pattern)) {
    // Replacements are not searched again: "a" to "aa" turns "aba" into "aabaa".
    result.append(from, found).append(replacement);
    from = found + pattern_length;
    changed = true;
  }
  result.append(from);
  Qel_StringNCpy_0(text, result.c_str(), room + 1);
  return changed;
}

void DeleteChar(char* text, char c) { *std::remove(text, StringEnd(text), c) = '\0'; }

void TruncateString(char* text, size_t size) {
  if (size > 0 && std::strlen(text) >= size) text[size - 1] = '\0';
}

char* TruncateStringCopy(const char* text, size_t size) {
  return Qel_StringNCpy_0(static_cast<char*>(Qel_MemNew(size)), text, size);
}

char* StrCpyPtr(char* to, const char* start, const char* end) {
  return Qel_StringNCpy_0(to, start, end - start + 1);
}

char* StrDupPtr(const char* start, const char* end) {
  return StrCpyPtr(new_text(end - start + 1), start, end);
}

// The caller must provide a buffer for each word, with room for the word and its NUL.
int BreakString(const char* text, char** words) {
  int count = 0;
  for (const char* word = SkipSpaces(text); *word; ++count) {
    const char* end = SkipToSpace(word);
    StrCpyPtr(words[count], word, end);
    word = SkipSpaces(end);
  }
  return count;
}

char* Qel_StringPrintable(const char* text, bool carriage_returns) {
  if (!text) return nullptr;
  std::string printable;
  for (; *text; ++text) {
    // A CR of the text itself is dropped below, so "\r\n" does not end up with two.
    if (*text == '\n' && carriage_returns) printable += '\r';
    if (*text == '\n' || *text == '\t' || (*text >= ' ' && *text <= '~')) printable += *text;
  }
  return Qel_StringSave(printable.c_str());
}

size_t Qel_LabelCopy(char* to, const char* from, size_t size) {
  if (!to || !from || size == 0) return 0;
  Qel_StringNCpy_0(to, from, size);
  const size_t written = std::strlen(to);
  // The source goes on behind the copied part only if it was cut: "abcdef" in 4 bytes becomes
  // "ab>".
  if (from[written] && written > 0) to[written - 1] = '>';
  return written;
}

size_t Qel_LabelCopyExtra(char* to, const char* from, size_t size, const char* prefix,
                          const char* suffix) {
  if (!to || !from || size == 0) return 0;
  char* const start = to;
  // A cut leaves room for the NUL alone, so later parts add nothing: "[", "abcdef" and "]" in 6
  // bytes give "[abc>". A null prefix or suffix is passed over.
  for (const char* part : {prefix, from, suffix}) Qel_LabelCopyNext(&to, part, &size);
  return to - start;
}

char* Qel_LabelCopyNext(char** to, const char* from, size_t* room) {
  const size_t written = Qel_LabelCopy(*to, from, *room);
  *to += written;
  *room -= written;
  return *to;
}

}  // namespace quorl
