/*
 * Checks the text and XML notations of values, mostly by passing a value through
 * sample::converted, which reads it in one form and returns it in another. A failed conversion
 * shows as an empty result, with the reasons waiting in Errors::take as numbers. Tests that need a
 * bare value, a special stream setting or output in pieces work on AsnIo streams directly.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>

#include "runtime/asn/text_writer.h"
#include "runtime/byte_store.h"
#include "tests/runtime/asn/sample.h"

namespace quorl {
namespace {

using sample::converted;
using sample::Errors;
using sample::type;

TEST(AsnText, AValueOfEveryKindComesBackFromBinary) {
  const std::string binary = converted(sample::kRecord, "r", "wb", type("Record"));
  // The text must return character for character, so the sample has to be kept in exactly the
  // layout the writer produces.
  EXPECT_EQ(converted(binary, "rb", "w", type("Record")), sample::kRecord);
  EXPECT_EQ(Errors::take(), std::vector<int>());
}

TEST(AsnText, ReadingForgivesLayoutCommentsAndTrailingCommas) {
  // A comment ends at the next double hyphen or at the end of its line, so the comma and brace in
  // the last one don't count. The line break inside the string disappears and leaves "a b". The
  // score is 1 times 2 to the power 3, written back as { 8, 10, 0 }.
  const std::string_view loose =
      "Record::={id -- which -- word \"a\n b\"\"c\",score{1,2,3},bytes '0 A1\nB'  H\r\n,\n\n"
      "numbers{1,2,}, -- the rest of the line, {\n}";
  EXPECT_EQ(
      converted(loose, "r", "w", type("Record")),
      "Record ::= {\n  id\n    word \"a b\"\"c\" ,\n  score { 8, 10, 0 } ,\n  bytes '0A1B'H ,\n"
      "  numbers {\n    1 ,\n    2 } }\n");
  EXPECT_EQ(Errors::take(), std::vector<int>());
}

TEST(AsnText, FaultsAreReportedByNumber) {
  // The numbers tell similar faults apart: 32 is an unknown element, 33 a repeated one, and 34 one
  // that is missing or out of order. Record gives 29 because Point is expected here. Integers must
  // fit 32 bits, so 2147483648 is just too large and -2147483649 just too small.
  const struct {
    const char* text;
    int error;
  } cases[] = {
      {"Point ::= { x 1 y 2 }", 30},
      {"Point ::= { y 2 , x 1 }", 34},
      {"Point ::= { x 1 , x 2 }", 33},
      {"Point ::= { x 1 }", 34},
      {"Point ::= { z 1 }", 32},
      {"Point ::= { 1 }", 31},
      {"Point ::= { x 1 , ", 17},
      {"Point ::= 1", 37},
      {"Point { x 1 , y 2 }", 28},
      {"Record ::= { }", 29},
      {"Point ::= { x one , y 2 }", 41},
      {"Point ::= { x TRUE , y 2 }", 39},
      {"Point ::= { x 99999999999999999999 , y 2 }", 40},
      {"Point ::= { x 2147483648 , y 2 }", 40},
      {"Point ::= { x -2147483649 , y 2 }", 40},
      {"Point ::= { x & , y 2 }", 59},
  };
  for (const auto& wanted : cases) {
    EXPECT_EQ(converted(wanted.text, "r", "w", type("Point")), "") << wanted.text;
    const std::vector<int> errors = Errors::take();
    ASSERT_FALSE(errors.empty()) << wanted.text;
    // The first error is the one that counts, as others may follow from it.
    EXPECT_EQ(errors.front(), wanted.error) << wanted.text;
  }
  const struct {
    const char* element;
    int error;
  } elements[] = {
      {"strand up", 40},   {"is-good 1", 42},         {"title 1", 43},
      {"title \"a", 44},   {"bytes 1", 45},           {"bytes '0G'H", 46},
      {"bytes '01'B", 47}, {"score 1", 49},           {"score { a, 10, 0 }", 50},
      {"score { 1 }", 51}, {"score { 1, 8, 0 }", 53}, {"score { 1, 10, 0", 56},
  };
  for (const auto& wanted : elements) {
    // A valid id comes first so that the element under test is the first fault. Nothing follows
    // the element, which is what leaves a string or a score unclosed at the end of the text.
    const std::string text = std::string("Record ::= { id none NULL , ") + wanted.element;
    EXPECT_EQ(converted(text, "r", "w", type("Record")), "");
    EXPECT_EQ(Errors::take().front(), wanted.error) << text;
  }
}

TEST(AsnText, LongStringsBreakBetweenWordsAndReadBackWhole) {
  // Two blanks test that a break loses none, doubled quotes must survive, and the run of 200
  // letters is longer than a line and has no place to break between words.
  const std::string words = "seventeen letters " + std::string(30, 'a') + "  " +
                            std::string(40, 'b') + " \"" + std::string(200, 'c') + "\" end";
  std::string quoted;
  for (char c : words) quoted += c == '"' ? "\"\"" : std::string(1, c);
  // One line may not be longer than 1023 characters, but the strings in it are joined.
  const std::string text = "Record ::= { id word \"" + quoted + "\" }";
  const std::string written = converted(text, "r", "w", type("Record"));
  // The break goes in front of both blanks, which open the next line. Since reading drops the
  // break but keeps the blanks, the string comes back unchanged.
  EXPECT_NE(written.find("word \"seventeen letters " + std::string(30, 'a') + "\n  bbbb"),
            std::string::npos)
      << written;
  for (size_t at = 0, end; (end = written.find('\n', at)) != written.npos; at = end + 1) {
    EXPECT_LE(end - at, 82u);
  }
  // The binary form holds the string in one piece, so the original words can be searched for
  // directly.
  const std::string binary = converted(written, "r", "wb", type("Record"));
  EXPECT_NE(binary.find(words), std::string::npos);
}

TEST(AsnText, LinesMustFitTheBuffer) {
  // Pads the line with blanks to the wanted length, not counting the line break: 1023 characters
  // still fit, while 1024 give error 74.
  const auto padded = [](size_t length) {
    std::string line = "Point ::= { x 1 , y 2 }";
    line.resize(length, ' ');
    return line + "\n";
  };
  EXPECT_NE(converted(padded(1023), "r", "w", type("Point")), "");
  EXPECT_EQ(converted(padded(1024), "r", "w", type("Point")), "");
  EXPECT_EQ(Errors::take().front(), 74);
}

TEST(AsnText, RealsKeepNineDigits) {
  const auto written = [](double value) {
    AsnIo* stream = AsnIoNew(kAsnText | kAsnOutput, nullptr, nullptr, nullptr, nullptr);
    DataValue data{};
    data.real_value = value;
    EXPECT_TRUE(AsnWrite(stream, type("Record.score"), &data));
    // Drops what the writer puts in front of the value, from the first brace on it is the number
    // alone.
    const std::string text = stream->output.substr(stream->output.find('{'));
    AsnIoClose(stream);
    return text;
  };
  // Each number is mantissa, base and exponent: 1.5 is 15 times 10 to the power -1. Digits after
  // the ninth are cut, not rounded, so 1.999999999999 gives 199999999 and not 2. Infinity becomes
  // exponent 309, and a value that is not a number becomes 0.
  const struct {
    double value;
    const char* text;
  } cases[] = {
      {0, "{ 0, 10, 0 }"},
      {1.5, "{ 15, 10, -1 }"},
      {-0.001, "{ -1, 10, -3 }"},
      {123456789.987, "{ 123456789, 10, 0 }"},
      {1.999999999999, "{ 199999999, 10, -8 }"},
      {9e-53, "{ 9, 10, -53 }"},
      {-HUGE_VAL, "{ -1, 10, 309 }"},
      {std::nan(""), "{ 0, 10, 0 }"},
  };
  for (const auto& wanted : cases) EXPECT_EQ(written(wanted.value), wanted.text);

  // Values beyond the range of a double are read as the largest one with their sign, so a written
  // infinity comes back finite. 1 times 10 to the power -308 lies below the smallest normal double
  // and becomes 0.
  const struct {
    const char* text;
    double value;
  } read[] = {{"{ 15, 10, -1 }", 1.5},     {"{ 1, 2, 3 }", 8},
              {"{ 9, 10, -53 }", 9e-53},   {"{ 123456789, 10, 200 }", 123456789e200},
              {"{ 1, 10, 309 }", DBL_MAX}, {"{ -1, 10, 309 }", -DBL_MAX},
              {"{ 1, 10, -308 }", 0},      {"{ 1, 2, 999999999 }", DBL_MAX}};
  for (const auto& wanted : read) {
    AsnIoMem* in = AsnIoMemOpen("r", wanted.text, std::strlen(wanted.text));
    AsnType* score = type("Record.score");
    DataValue value{};
    ASSERT_EQ(AsnReadId(in->stream, nullptr, score), score);  // the value alone
    EXPECT_EQ(AsnReadVal(in->stream, score, &value), 1);
    EXPECT_EQ(value.real_value, wanted.value) << wanted.text;
    AsnIoMemClose(in);
  }
}

TEST(AsnText, SkippingToTheStartFindsTheExpectedType) {
  const std::string_view text =
      "some words \"a ::= string\" -- and ::= this --\nPoint ::= { x 1 , y 2 }";
  AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
  in->stream->skip_to_start = true;
  EXPECT_TRUE(sample::copy_value(in->stream, nullptr, type("Point")));
  AsnIoMemClose(in);
}

TEST(AsnText, OddCharactersFollowTheMode) {
  const std::string text = "Record ::= { id word \"a\tb\xE9\" }";
  // The word holds two odd characters, a tab and the byte E9, yet the reporting modes give error
  // 106 once. Except for the mode that keeps them, both turn into a number sign.
  const struct {
    uint8_t mode;
    const char* word;
    std::vector<int> errors;
  } cases[] = {{kAsnNonprintReport, "\"a#b#\"", {106}},
               {kAsnNonprintReplace, "\"a#b#\"", {}},
               {kAsnNonprintKeep, "\"a\tb\xE9\"", {}},
               {kAsnNonprintFatal, "\"a#b#\"", {106}}};
  for (const auto& wanted : cases) {
    const std::string written = converted(text, "r", "w", type("Record"), wanted.mode);
    EXPECT_NE(written.find(wanted.word), std::string::npos) << written;
    EXPECT_EQ(Errors::take(), wanted.errors);
  }
  // The replacement happens in the stored value too, not merely in printed text.
  const std::string store = converted("Record ::= { id none NULL , text \"a\tb\" }", "r", "wb",
                                      type("Record"), kAsnNonprintReplace);
  EXPECT_NE(store.find("a#b"), std::string::npos);

  std::string with_nul =
      converted("Record ::= { id none NULL , text \"a-b\" }", "r", "wb", type("Record"));
  // Plants a zero byte in the binary value by overwriting the hyphen. The length stays the same,
  // so the encoding still fits, and the text and XML writers both have to replace the byte and
  // report it.
  with_nul[with_nul.find('-')] = '\0';
  for (const char* form : {"w", "wx"}) {
    EXPECT_NE(converted(with_nul, "rb", form, type("Record")).find("a#b"), std::string::npos);
    EXPECT_EQ(Errors::take(), std::vector{106});
  }
}

TEST(AsnXml, ElementsAreNamedByTheirPlace) {
  EXPECT_EQ(converted("Point ::= { x 3 , y 4 }", "r", "wx", type("Point")),
            "<?xml version=\"1.0\"?>\n"
            "<!DOCTYPE Point PUBLIC \"-//ZORV//Test Mod/EN\" \"Test_Mod.dtd\">\n"
            "<Point>\n"
            "  <Point_x>3</Point_x>\n"
            "  <Point_y>4</Point_y>\n"
            "</Point>\n");
}

TEST(AsnXml, EveryKindOfValueHasItsForm) {
  const std::string value =
      "Record ::= { id word \"a<b&'c'\" , kind some , strand minus , is-good FALSE , bytes '0AFF'H "
      ","
      " places { range { from 1 , to 2 } , whole none NULL } , numbers { 7 } }";
  // A value of a named type gets that type's tag inside the member's tag, as Name within
  // Record_id. An enumerated value is an attribute, a named integer shows both name and number,
  // and true or false and NULL are empty elements.
  const std::string xml = converted(value, "r", "wx", type("Record"));
  // Starts at the top element, leaving out the XML header lines.
  EXPECT_EQ(xml.substr(xml.find("<Record>")),
            R"(<Record>
  <Record_id>
    <Name>
      <Name_word>a&lt;b&amp;&apos;c&apos;</Name_word>
    </Name>
  </Record_id>
  <Record_kind value="some">3</Record_kind>
  <Record_strand>
    <Strand value="minus"/>
  </Record_strand>
  <Record_is-good value="false"/>
  <Record_bytes>0AFF</Record_bytes>
  <Record_places>
    <Place>
      <Place_range>
        <Place_range_from>1</Place_range_from>
        <Place_range_to>2</Place_range_to>
      </Place_range>
    </Place>
    <Place>
      <Place_whole>
        <Name>
          <Name_none/>
        </Name>
      </Place_whole>
    </Place>
  </Record_places>
  <Record_numbers>
    <Record_numbers_E>7</Record_numbers_E>
  </Record_numbers>
</Record>
)");
}

TEST(AsnXml, LongContentStaysOnItsLineAndMayBeStreamed) {
  std::string xml;
  // Receives the output in pieces and reports how many bytes it took, here the whole piece.
  const auto append = [](void* data, const void* bytes, size_t size) -> int64_t {
    static_cast<std::string*>(data)->append(static_cast<const char*>(bytes), size);
    return static_cast<int64_t>(size);
  };
  AsnIo* out = AsnIoNew(kAsnText | kAsnOutput | kAsnXml, nullptr, &xml, nullptr, append);
  std::string piece(1000, 'A');
  DataValue value{};
  value.pointer_value = piece.data();
  AsnType* record = type("Record");
  EXPECT_TRUE(AsnOpenStruct(out, record, nullptr));
  EXPECT_TRUE(AsnWriteChoice(out, type("Record.id"), 1, nullptr));
  // The callback writes the content itself, 100 pieces of 1000 letters each, and the ampersand at
  // the end must still be escaped.
  EXPECT_TRUE(AsnWriteEx(out, type("Name.word"), &value, [](void* pointer, AsnIo* stream) {
    for (int i = 0; i < 100; ++i) AsnPrintString(static_cast<char*>(pointer), stream);
    return AsnPrintString(" & ", stream);
  }));
  // After more than 100000 characters the buffer holds less than half, so the stream must have
  // passed data on while writing.
  EXPECT_LT(out->output.size(), 50000u);
  EXPECT_TRUE(AsnCloseStruct(out, record, nullptr));
  // The close delivers what is still buffered, so the full text can be checked only afterwards.
  AsnIoClose(out);
  EXPECT_NE(xml.find("<Name_word>" + std::string(100000, 'A') + " &amp; </Name_word>\n"),
            std::string::npos);
}

}  // namespace
}  // namespace quorl
