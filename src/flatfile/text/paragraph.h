// A labelled paragraph of a flat file, from its label to its wrapped lines.
//
// The database styles put the label at the left and the text at a column behind it; lines end at 79
// characters. The EMBL styles begin each line with a code of two letters and end at 78.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "flatfile/report.h"
#include "flatfile/text/flat_text.h"

namespace quorl {

struct ParagraphLayout {
  std::string_view label = {};
  uint8_t indent = 0;         // of the label
  uint8_t column = 12;        // where the text begins, counted from 0
  uint8_t continuation = 12;  // where its further lines begin
  uint8_t unbroken = 0;       // the first line doesn't end before this column
  std::string_view code = {};
  uint8_t embl_column = 5;
  uint8_t embl_continuation = 5;
  bool separator = true;   // a line "XX" comes before it
  bool code_again = true;  // on further lines
};

class Paragraph : public FFString {
 public:
  Paragraph(FlatFormat format, bool links, const ParagraphLayout& layout);
  std::string FFEndPrint() const { return wrapped().printed(); }
  FFString wrapped() const;

 private:
  FlatFormat format_;
  ParagraphLayout layout_;
};

// Appends the text in lines of at most `width` characters, each with its line end. A line breaks at
// its last blank, else behind its last comma or hyphen, else where it is full. The first
// `first_indent` characters hold no break; further lines begin with the prefix and blanks up to
// `indent`.
void FFLineWrap(FFString& to, const FFString& text, size_t first_indent, size_t indent,
                size_t width, std::string_view prefix);

}  // namespace quorl
