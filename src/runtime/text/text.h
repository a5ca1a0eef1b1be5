// The texts of records: null-safe forms of the standard string functions, comparisons with one
// folding rule, copies and tokens.
//
// A text is a NUL-terminated array of bytes. A null text is legal everywhere unless a function says
// otherwise: it has no length, equals only another null text and sorts before every other.
#pragma once

#include <cstddef>
#include <cstring>

namespace quorl {

// Classes and case of ASCII characters, whatever the locale says; other bytes belong to none.
constexpr bool is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool is_alphanumeric(char c) { return is_letter(c) || is_digit(c); }
constexpr char to_upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }
constexpr char to_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

inline size_t Qel_StringLen(const char* text) { return text ? std::strlen(text) : 0; }

// Copies return `to`, which is left empty when there is nothing to copy.
char* Qel_StringCpy(char* to, const char* from);
char* Qel_StringNCpy(char* to, const char* from, size_t n);       // fills n bytes; may leave no NUL
char* Qel_StringNCpy_0(char* to, const char* from, size_t size);  // at most size - 1, and a NUL
char* Qel_ClearDestString(char* to, size_t n);
char* Qel_StringCat(char* to, const char* from);
char* Qel_StringNCat(char* to, const char* from, size_t n);
// These return the end of the copy, where the next one may go on.
char* Qel_StringMove(char* to, const char* from);
char* Qel_StrMove(char* to, const char* from);  // for texts that are there

// New copies, to be freed with Qel_MemFree.
char* Qel_StringSave(const char* text);        // null for null
char* Qel_StringSaveNoNull(const char* text);  // null for null and for an empty text
char* Qel_StrSave(const char* text);           // for a text that is there

// Comparisons return a negative number, 0 or a positive one. Those of whole bytes:
inline int Qel_StringCmp(const char* a, const char* b) {
  return a && b ? std::strcmp(a, b) : (a != nullptr) - (b != nullptr);
}
inline int Qel_StringNCmp(const char* a, const char* b, size_t n) {
  return a && b ? std::strncmp(a, b, n) : (a != nullptr) - (b != nullptr);
}
// Without regard to case: a to z count as A to Z, so "_" comes after every letter, and bytes from
// 128 on come before all others. The result is the difference of the first two that differ.
int Qel_StringICmp(const char* a, const char* b);
int Qel_StringNICmp(const char* a, const char* b, ptrdiff_t n);  // n < 1: the whole texts
// The same for texts that are there.
int Qel_StrICmp(const char* a, const char* b);
int Qel_StrNICmp(const char* a, const char* b, ptrdiff_t n);
// Also without regard to punctuation: any run of it, or of blanks, equals any other.
int Qel_StrIPCmp(const char* a, const char* b);
int Qel_StrNIPCmp(const char* a, const char* b, ptrdiff_t n);  // n characters of the first text
// The order of subject headings: "/" before every other character, null after every text.
int Qel_DorskStringICmp(const char* a, const char* b);

// Searches return null when there is no such place, and char* or const char* as they are given.
template <class Char>
Char* Qel_StringChr(Char* text, int c) {
  return text ? std::strchr(text, c) : nullptr;
}
template <class Char>
Char* Qel_StringRChr(Char* text, int c) {
  return text ? std::strrchr(text, c) : nullptr;
}
template <class Char>
Char* Qel_StringPBrk(Char* text, const char* set) {
  return text && set ? std::strpbrk(text, set) : nullptr;
}
template <class Char>
Char* Qel_StringStr(Char* text, const char* pattern) {
  return text && pattern ? std::strstr(text, pattern) : nullptr;
}
// Length of the first run of characters that are in the set, or that are not.
inline size_t Qel_StringSpn(const char* text, const char* set) {
  return text && set ? std::strspn(text, set) : 0;
}
inline size_t Qel_StringCSpn(const char* text, const char* set) {
  return text && set ? std::strcspn(text, set) : 0;
}

// The next token between delimiters, which is cut out in place; null at the end. The first call
// gives the text, the later ones null.
char* Qel_StringTok(char* text, const char* delimiters);  // remembers one text for each thread
char* Qel_StringTokMT(char* text, const char* delimiters, char** state);

// ASCII letters in place.
char* Qel_StringUpper(char* text);
char* Qel_StringLower(char* text);
char* Qel_StrUpper(char* text);
char* Qel_StrLower(char* text);

// True when there is nothing but blanks and control characters.
bool Qel_StringHasNoText(const char* text);
inline bool Qel_StringDoesHaveText(const char* text) { return !Qel_StringHasNoText(text); }

}  // namespace quorl
