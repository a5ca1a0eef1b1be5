#include <gtest/gtest.h>

#include "flatfile/citation/citation_parts.h"
#include "flatfile/features/value_texts.h"
#include "flatfile/header/accessions.h"
#include "flatfile/items.h"
#include "flatfile/sequence/residue_lines.h"
#include "flatfile/text/paragraph.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "runtime/lists/value_node.h"

namespace quorl {
namespace {

std::string wrapped(const char* text, size_t width, size_t indent = 0, const char* prefix = "") {
  FFString source, lines;
  source.add(text);
  FFLineWrap(lines, source, 0, indent, width, prefix);
  return lines.text();
}

TEST(FlatText, LinesBreakAtBlanksThenCommasThenHyphens) {
  EXPECT_EQ(wrapped("one two,three-four", 10), "one\ntwo,\nthree-four\n");
  EXPECT_EQ(wrapped("one two-three", 10), "one\ntwo-three\n");
  EXPECT_EQ(wrapped("two-three-four", 10), "two-three-\nfour\n");
  EXPECT_EQ(wrapped("abcdefghijkl", 5), "abcde\nfghij\nkl\n");
  EXPECT_EQ(wrapped("ab      cd", 4), "ab\ncd\n");
  EXPECT_EQ(wrapped("ab cd", 2, 5), "ab \n     c\n     d\n");  // a line takes a character at least
  EXPECT_EQ(wrapped("XX\nID   a bcd", 15, 5, "ID"), "XX\nID   a bcd\n");
}

TEST(FlatText, TildesBecomeWhatTheirPlaceAsks) {
  const auto converted = [](const char* text, Tildes tildes) {
    return FFString().FFAddOneString(text, tildes).text();
  };
  EXPECT_EQ(converted("a~b~5~ (5~c", Tildes::to_space), "a b~5~ (5 c");
  EXPECT_EQ(converted("a~b~~c", Tildes::to_newline), "a\nb~c");
  EXPECT_EQ(converted("a~b~~c`~d~~ ~~e", Tildes::classic), "a\nb\n\nc~d\n\ne");
  EXPECT_EQ(converted("a~b;~c~~d", Tildes::to_semicolon), "a;\nb;\nc~d");
  EXPECT_EQ(converted("~a", Tildes::to_semicolon), ";\na");
}

TEST(FlatText, APeriodStandsOnce) {
  EXPECT_EQ(FFString().add("word. ~ ").FFAddPeriod().text(), "word.");
  EXPECT_EQ(FFString().FFAddPeriod().text(), ".");
}

TEST(FlatText, AWordIsSaidOnce) {
  FFString text;
  text.add("codes for Phe, Metal");
  text.FFAddString_NoRedund("; ", "tRNA-Phe", "", Quotes::keep)
      .FFAddString_NoRedund("; ", "Met", "", Quotes::keep);
  EXPECT_EQ(text.text(), "codes for Phe, Metal; Met");
  FFString quoted;
  for (int i = 0; i < 2; ++i) {
    quoted.FFAddString_NoRedund("; ", "the \"first\"", "", Quotes::to_apostrophes);
  }
  EXPECT_EQ(quoted.text(), "; the 'first'");
}

TEST(FlatText, LinksGoOverLineEnds) {
  FFString text(true), lines(true);
  text.add("see ").add_link("http://a/?b&c", "the long name").add(" <now>");
  FFLineWrap(lines, text, 0, 0, 8, "");
  EXPECT_EQ(lines.printed(),
            "see <a href=\"http://a/?b&amp;c\">the</a>\n<a href=\"http://a/?b&amp;c\">long</a>\n"
            "<a href=\"http://a/?b&amp;c\">name</a>\n&lt;now&gt;\n");
}

TEST(Journal, PagesAreWrittenInFull) {
  const struct {
    const char *given, *printed;
  } kCases[] = {{"123-45", "123-145"},
                {"45-123", "45-123"},
                {"123-12", "123-12"},
                {"A12-15", "A12-A15"},
                {"12A-15B", "12A-15B"},
                {"12B-15A", "12B-15A"},
                {"suppl 3", "suppl 3"},
                {"7", "7"},
                {"", ""},
                {"3-", "3-"}};
  for (const auto& test : kCases) EXPECT_EQ(FixPages(test.given), test.printed) << test.given;
}

TEST(Dates, MissingPartsAreFilledOrMarked) {
  Date date = {};
  date.kind = DATE_STD;
  date.year = 101;
  EXPECT_EQ(DateToFF(&date), "01-JAN-2001");
  EXPECT_EQ(DateToFF(&date, true),
            "?"
            "?-?"
            "?-2001");
  date.month = 3;
  date.day = 5;
  EXPECT_EQ(DateToFF(&date, true), "05-MAR-2001");
}

TEST(SecondaryAccessions, LongListsBecomeRanges) {
  ValNode* list = nullptr;
  for (int i = 1; i <= 10; ++i)
    ValNodeCopyStr(&list, 0, ("AB1234" + std::to_string(i + 10)).c_str());
  ValNodeCopyStr(&list, 0, "ABCD01000000");
  for (int i = 11; i <= 19; ++i)
    ValNodeCopyStr(&list, 0, ("AB1234" + std::to_string(i + 10)).c_str());
  ValNodeCopyStr(&list, 0, "nonsense");
  ValNodeCopyStr(&list, 0, "X00001-X00009");
  const std::vector<std::string> expected = {"ABCD01000000", "AB123411-AB123429", "X00001-X00009"};
  EXPECT_EQ(GetSecondaryAccessions(list), expected);
  ValNodeFreeData(list);

  list = nullptr;
  for (int i = 19990; i < 20010; ++i) ValNodeCopyStr(&list, 0, ("U" + std::to_string(i)).c_str());
  const std::vector<std::string> by_first_digit = {"U19990-U19999", "U20000-U20009"};
  EXPECT_EQ(GetSecondaryAccessions(list), by_first_digit);
  ValNodeFreeData(list);
}

TEST(Exceptions, AreToldWhereTheyBelong) {
  const ExceptionTexts texts =
      ParseException("RNA editing, ribosomal slippage,dicistronic gene", false, false, FEATDEF_CDS);
  EXPECT_EQ(texts.exception, "RNA editing");
  EXPECT_EQ(texts.note, "dicistronic gene");
  EXPECT_TRUE(texts.ribosomal_slippage);
  EXPECT_EQ(ParseException("trans-splicing", false, false, FEATDEF_EXON).note, "trans-splicing");
}

TEST(GoTerms, TermsOfOneTextShareIt) {
  std::vector<GoTerm> terms = {
      {"cell", "1", "IEA", "", 0}, {"cell", "1", "", "", 9}, {"cell", "1", "", "", 4}};
  EXPECT_EQ(GetCombinedGOtext(FFJob(), terms).text(),
            "GO:1 - cell [LMID 4] [LMID 9] [Evidence IEA]");
}

TEST(ResidueLines, CompactGapsTellTheirLength) {
  ResidueLines lines(ResidueLines::database, 0);
  lines.compact_gaps(true);
  lines.add(std::string(65, 'A') + "--" + std::string(3, 'C') + std::string(200, '-') +
            std::string(40, 'G'));
  lines.finish();
  const std::string text = lines.take();
  EXPECT_EQ(text,
            "        1 aaaaaaaaaa aaaaaaaaaa aaaaaaaaaa aaaaaaaaaa aaaaaaaaaa aaaaaaaaaa\n"
            "       61 aaaaannccc                                                      \n"
            "          [gap 200 bp]\n"
            "      271                                  gggggggggg gggggggggg gggggggggg\n"
            "      301 gggggggggg\n")
      << text;
}

}  // namespace
}  // namespace quorl
