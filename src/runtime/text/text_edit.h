// Changing texts in place, copying parts of them, and building labels in buffers of a fixed size.
//
// Except for Qel_ functions, the texts must be there. New texts are freed with Qel_MemFree.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorl {

// Removes blanks and control characters at both ends.
char* Qel_TrimSpacesAroundString(char* text);
// Cuts white space off the end, and returns where the text begins after that at the start.
char* StripSpaces(char* text);
// Shrinks runs of white space to one blank, or to one line feed if they have one.
void CleanSpaces(char* text);

// Replacing one character, or each one of a set; true when anything changed.
bool StringSub(char* text, char from, char to);
bool StringSubSet(char* text, const char* set, char to);
// Replacing a pattern. The buffer has `size` bytes (below 1: as many as the text needs now); what
// does not fit is cut off.
bool StringSubString(char* text, const char* pattern, const char* replacement, int32_t size);
void DeleteChar(char* text, char c);

void TruncateString(char* text, size_t size);                   // to size - 1 characters
char* TruncateStringCopy(const char* text, size_t size);        // the same in a new block
char* StrCpyPtr(char* to, const char* start, const char* end);  // from start up to, not with, end
char* StrDupPtr(const char* start, const char* end);            // the same in a new block

// Copies each word into the next buffer, and returns their number.
int BreakString(const char* text, char** words);

// A copy with nothing but printable ASCII, tabs and line feeds, which may become CR and LF.
char* Qel_StringPrintable(const char* text, bool carriage_returns);

// Labels: a text that had to be cut ends in ">". They return the number of characters written.
size_t Qel_LabelCopy(char* to, const char* from, size_t size);
size_t Qel_LabelCopyExtra(char* to, const char* from, size_t size, const char* prefix,
                          const char* suffix);
// Moves the buffer and the room in it on, and returns the new place.
char* Qel_LabelCopyNext(char** to, const char* from, size_t* room);

}  // namespace quorl
