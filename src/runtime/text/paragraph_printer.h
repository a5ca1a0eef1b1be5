// Report text, a line at a time: what is added to a paragraph is wrapped at its line length onto
// continuation lines, after a blank where there is one, else after a comma or a hyphen.
//
// Each thread has a printer of its own. Finished lines go to a file, or collect in memory when
// there is none.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

namespace quorl {

// Where lines go; null collects them. The terminator ends each collected line.
void doz2az_set_output(std::FILE* file, const char* terminator);
char* ff_MergeString();  // the collected lines as a new text; null when they went to a file
void free_buff();        // forgets the line, the terminator and what was collected

// Begins a paragraph of 80 columns, or as many as given. The prefix, at most two characters, stands
// at the start of each line. Gives the initial indentation.
int16_t ff_StartPrint(int16_t initial_indent, int16_t continuation_indent, int16_t line_length,
                      const char* prefix);
void ff_EndPrint();

// A line feed in the text begins a continuation line.
void ff_AddString(const char* text);
void ff_AddString(std::string_view text);
void ff_AddChar(char letter);
void ff_AddInteger(const char* format, int32_t value);
// "~" begins a continuation line; double quotes become apostrophes. In HTML markup characters show
// as themselves.
void ff_AddStringWithTildes(const char* text, bool html = false);
std::string ChangeStringWithTildes(std::string_view text);  // the same text, with line feeds
// Text that comes from outside: in HTML its markup characters show as themselves, each in one
// column.
void ff_AddOutsideText(std::string_view text, bool html);
// The same as a text of its own.
std::string html_text(std::string_view text);
// An HTML tag, which takes no column and moves with the text around it.
void AddLink(std::string_view tag);

int16_t NewContLine();  // gives the indentation of continuation lines
// The next character lands in this column, counted from 1; -1 when the line is longer already.
int16_t TabToColumn(int16_t column);
void PrintXX();  // a paragraph of its own: the line "XX"

// The text without blanks and tildes at its end, and with this punctuation there, once.
std::string CheckEndPunctuation(std::string_view text, char punctuation);

// A paragraph of a file: begun here, ended when the block is left.
class FileParagraph {
 public:
  FileParagraph(std::FILE* file, int32_t line_length, int16_t continuation_indent = 0,
                int16_t initial_indent = 0) {
    doz2az_set_output(file, nullptr);
    ff_StartPrint(initial_indent, continuation_indent, int16_t(line_length), nullptr);
  }
  ~FileParagraph() { ff_EndPrint(); }
  FileParagraph(const FileParagraph&) = delete;
  FileParagraph& operator=(const FileParagraph&) = delete;
};

// The same of a text, whose lines end with a line feed as those of a file do.
class TextParagraph {
 public:
  TextParagraph(std::string& text, int32_t line_length, int16_t continuation_indent = 0);
  ~TextParagraph();
  TextParagraph(const TextParagraph&) = delete;
  TextParagraph& operator=(const TextParagraph&) = delete;
};

}  // namespace quorl
