/*
 * Checks line filling with embedded tags and the clean-up of tildes and end punctuation.
 */
#include "runtime/text/paragraph_printer.h"

#include <gtest/gtest.h>

#include <string>

namespace quorl {
namespace {

TEST(ParagraphPrinter, KeepsTagsWithTheTextThatMovesToTheNextLine) {
  std::string text;
  {
    // The add functions reach this paragraph without naming it, and its end completes the text, so
    // the comparison waits until the block closes. With "linked" the line has 19 columns; a blank
    // and the ampersand would make 21, over the limit of 20.
    const TextParagraph paragraph(text, 20, 2);
    ff_AddString(std::string_view("twelve words "));
    AddLink("<a href=\"x\">");
    ff_AddOutsideText("linked & ended", true);
    AddLink("</a>");
    ff_AddString(std::string_view(" behind"));
  }
  // Tags take no column, and a markup character takes one.
  EXPECT_EQ(text, "twelve words <a href=\"x\">linked\n  &amp; ended</a> behind\n");

  text.clear();
  {
    const TextParagraph paragraph(text, 10, 2);
    ff_AddString(std::string_view("one two "));
    AddLink("<b>");
    ff_AddString(std::string_view("three"));
    AddLink("</b>");
  }
  EXPECT_EQ(text, "one two\n  <b>three</b>\n");
}

TEST(ParagraphPrinter, ReadsTildesAsLineEnds) {
  // Blanks between pairs of tildes collapse into one empty line, and a backquote keeps a tilde
  // literal.
  EXPECT_EQ(ChangeStringWithTildes("a~b~~c~~ ~~d `~ \"e\""), "a\nb\n\nc\n\nd ~ 'e'");
  EXPECT_EQ(CheckEndPunctuation("text ~ ", '.'), "text.");
  EXPECT_EQ(CheckEndPunctuation("text.", '.'), "text.");
  EXPECT_EQ(CheckEndPunctuation("", '.'), ".");
}

}  // namespace
}  // namespace quorl
