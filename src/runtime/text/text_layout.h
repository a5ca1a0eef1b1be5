// Laying free text out in lines of a fixed width.
#pragma once

#include <cstddef>

namespace quorl {

// A new text with single blanks between words and without line ends; a word that was hyphenated at
// a line end is whole again. Null when there is no word.
char* Qel_text2stream(const char* text);

// How many characters of such a text go on the next line; `hyphen` tells that a hyphen follows.
size_t Qel_stream2text(const char* text, size_t width, bool* hyphen);

enum : int { kAlignLeft = 0, kAlignRight = 1, kAlignCentre = 2, kJustify = 3 };
// A new text of exactly `width` characters; null for another method.
char* Qel_rule_line(const char* text, size_t width, int method);

bool can_break(char before, char after);                  // may a line end between the two?
void x_memcpy(char* to, const char* from, size_t count);  // white space becomes blanks

}  // namespace quorl
