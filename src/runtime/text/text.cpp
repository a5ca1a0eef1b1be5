/*
 * Puts null checks around C string routines and adds comparisons, copies and tokens with rules of
 * their own. Many Qel_String forms settle null arguments and then pass on to a Qel_Str form, which
 * expects texts that are there. The case-blind comparisons end in two loops, Qel_StrNICmp() and
 * Qel_StrNIPCmp(), where a count of 0 stands for no limit; Qel_DorskStringICmp() keeps its own
 * order.
 */
#include "runtime/text/text.h"

#include "runtime/memory.h"

namespace quorl {

namespace {

// Folded characters are ordered as signed bytes, on every machine.
int folded(char c) { return static_cast<signed char>(to_upper(c)); }

int null_order(const char* a, const char* b) { return (a != nullptr) - (b != nullptr); }

}  // namespace

char* Qel_StringCpy(char* to, const char* from) {
  if (to && from) return std::strcpy(to, from);
  if (to) *to = '\0';
  return to;
}

char* Qel_StringNCpy(char* to, const char* from, size_t n) {
  return to && from ? std::strncpy(to, from, n) : Qel_ClearDestString(to, n);
}

char* Qel_StringNCpy_0(char* to, const char* from, size_t size) {
  if (!to || size == 0) return to;
  // Reads no more than size - 1 bytes, so the source needs no NUL within that range.
  const size_t length = from ? strnlen(from, size - 1) : 0;
  if (length > 0) std::memcpy(to, from, length);
  to[length] = '\0';
  return to;
}

char* Qel_ClearDestString(char* to, size_t n) {
  if (to && n > 0) std::memset(to, 0, n);
  return to;
}

char* Qel_StringCat(char* to, const char* from) { return to && from ? std::strcat(to, from) : to; }

char* Qel_StringNCat(char* to, const char* from, size_t n) {
  return to && from ? std::strncat(to, from, n) : to;
}

char* Qel_StringMove(char* to, const char* from) { return to && from ? Qel_StrMove(to, from) : to; }

char* Qel_StrMove(char* to, const char* from) {
  const size_t length = std::strlen(from);
  // The NUL is copied too, and the returned end points at it, so that the next copy overwrites it.
  std::memcpy(to, from, length + 1);
  return to + length;
}

char* Qel_StringSave(const char* text) { return text ? Qel_StrSave(text) : nullptr; }

char* Qel_StringSaveNoNull(const char* text) { return text && *text ? Qel_StrSave(text) : nullptr; }

char* Qel_StrSave(const char* text) {
  const size_t size = std::strlen(text) + 1;
  void* copy = Qel_MemGet(size, 0);
  return copy ? static_cast<char*>(std::memcpy(copy, text, size)) : nullptr;
}

int Qel_StringICmp(const char* a, const char* b) {
  return a && b ? Qel_StrICmp(a, b) : null_order(a, b);
}

int Qel_StringNICmp(const char* a, const char* b, ptrdiff_t n) {
  return a && b ? Qel_StrNICmp(a, b, n) : null_order(a, b);
}

int Qel_StrICmp(const char* a, const char* b) { return Qel_StrNICmp(a, b, 0); }

int Qel_StrNICmp(const char* a, const char* b, ptrdiff_t n) {
  if (a == b) return 0;
  for (;; ++a, ++b) {
    if (*a != *b) {
      if (const int difference = folded(*a) - folded(*b); difference != 0) return difference;
    }
    // A count that starts at 0 or below doesn't reach 0 here, so the texts are compared to their
    // end.
    if (!*a || --n == 0) return 0;
  }
}

int Qel_StrIPCmp(const char* a, const char* b) { return Qel_StrNIPCmp(a, b, 0); }

int Qel_StrNIPCmp(const char* a, const char* b, ptrdiff_t n) {
  if (a == b) return 0;
  // Runs at the start of either text are skipped without being counted.
  const auto in_run = [](const char* at) { return *at && !is_alphanumeric(*at); };
  while (in_run(a)) ++a;
  while (in_run(b)) ++b;
  for (;; ++a, ++b) {
    // Runs match when both texts are at one: "a-b" equals "a, b", but "ab" differs from "a-b". The
    // first text's run uses up the count, the second's does not.
    if (!is_alphanumeric(*a) && !is_alphanumeric(*b)) {
      for (; in_run(a); ++a) {
        if (--n == 0) return 0;
      }
      while (in_run(b)) ++b;
    }
    if (const int difference = folded(*a) - folded(*b); difference != 0) return difference;
    if (!*a || --n == 0) return 0;
  }
}

int Qel_DorskStringICmp(const char* a, const char* b) {
  // The sign is reversed so that null comes last here.
  if (!a || !b) return -null_order(a, b);
  // Control characters and bytes from 128 on end a heading.
  const auto at_end = [](char c) { return static_cast<signed char>(c) < ' '; };
  while (!at_end(*a) && !at_end(*b) && to_lower(*a) == to_lower(*b)) {
    ++a;
    ++b;
  }
  if (at_end(*a)) return at_end(*b) ? 0 : -1;
  if (at_end(*b)) return 1;
  // Characters that get this far are 32 or higher, so 25 puts "Heart/surgery" before "Heart
  // attack".
  const auto rank = [](char c) { return c == '/' ? 25 : to_lower(c); };
  return (rank(*a) > rank(*b)) - (rank(*a) < rank(*b));
}

char* Qel_StringTok(char* text, const char* delimiters) {
  thread_local char* state = nullptr;
  return Qel_StringTokMT(text, delimiters, &state);
}

// The state is cleared first and set again when a delimiter was cut, so calls after the last token
// give null. Runs of delimiters count as one: "a,,b" yields "a", "b", then null.
char* Qel_StringTokMT(char* text, const char* delimiters, char** state) {
  if (!delimiters || !state) return nullptr;
  char* token = text ? text : *state;
  *state = nullptr;
  if (!token) return nullptr;
  token += std::strspn(token, delimiters);
  if (!*token) return nullptr;
  char* end = token + std::strcspn(token, delimiters);
  if (*end) {
    *end = '\0';
    *state = end + 1;
  }
  return token;
}

char* Qel_StringUpper(char* text) { return text ? Qel_StrUpper(text) : nullptr; }
char* Qel_StringLower(char* text) { return text ? Qel_StrLower(text) : nullptr; }

char* Qel_StrUpper(char* text) {
  for (char* c = text; *c; ++c) *c = to_upper(*c);
  return text;
}

char* Qel_StrLower(char* text) {
  for (char* c = text; *c; ++c) *c = to_lower(*c);
  return text;
}

bool Qel_StringHasNoText(const char* text) {
  if (!text) return true;
  for (; *text; ++text) {
    // Read as unsigned, bytes from 128 on count as text.
    if (static_cast<unsigned char>(*text) > ' ') return false;
  }
  return true;
}

}  // namespace quorl
