/*
 * Checks the text functions of the runtime with tables of small inputs: comparing, copying,
 * searching, editing in place, numbers and the layout of lines. Results that are new allocations
 * pass through taken, which copies and frees them and shows null as "(null)", so that a missing
 * text can be compared like any other. Functions that fill a buffer are given sizes just at and
 * just below the need, as the size counts the terminating zero.
 */
#include "runtime/text/text.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "runtime/memory.h"
#include "runtime/text/text_edit.h"
#include "runtime/text/text_layout.h"
#include "runtime/text/text_number.h"
#include "runtime/text/text_scan.h"

namespace quorl {
namespace {

// Takes a new text over.
std::string taken(char* text) {
  std::string copy = text ? text : "(null)";
  Qel_MemFree(text);
  return copy;
}

// The size of a comparison result differs between the functions, so the table compares its sign
// alone.
int sign(int order) { return (order > 0) - (order < 0); }

TEST(Text, ComparisonsOrderNullCaseAndPunctuation) {
  using Compare = int (*)(const char*, const char*);
  // Besides case, the rows fix where null sorts, which differs: first for the plain comparisons,
  // last for Qel_DorskStringICmp. Qel_StrIPCmp takes a run of punctuation as one blank and ignores
  // it at both ends, so "A--B" equals "a b". For Qel_DorskStringICmp a control character ends the
  // text, and a slash sorts before a blank.
  const struct {
    Compare compare;
    const char* a;
    const char* b;
    int sign;
  } cases[] = {
      {Qel_StringCmp, nullptr, "a", -1},
      {Qel_StringCmp, "a", nullptr, 1},
      {Qel_StringCmp, nullptr, nullptr, 0},
      {Qel_StringCmp, "\xE9", "e", 1},    // whole bytes are unsigned ...
      {Qel_StringICmp, "\xE9", "e", -1},  // ... folded ones signed
      {Qel_StringICmp, "Abc", "aBC", 0},
      {Qel_StringICmp, "ab", "ABC", -1},
      {Qel_StringICmp, "a_", "aB", 1},
      {Qel_StrIPCmp, "A--B", "a b", 0},
      {Qel_StrIPCmp, "  x", "x", 0},
      {Qel_StrIPCmp, "abc.", "abc", 0},
      {Qel_StrIPCmp, "ab", "a b", 1},
      {Qel_DorskStringICmp, "A/B", "A B", -1},
      {Qel_DorskStringICmp, "a\x01z", "A", 0},
      {Qel_DorskStringICmp, nullptr, "a", 1},
      {Qel_DorskStringICmp, "a", nullptr, -1},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(sign(c.compare(c.a, c.b)), c.sign)
        << (c.a ? c.a : "null") << " : " << (c.b ? c.b : "null");
  }
  // Folding goes to upper case: '_' is 95 and 'B' is 66, which gives 29. With lower case, 'b' is
  // 98 and the order would turn round.
  EXPECT_EQ(Qel_StrICmp("a_", "aB"), '_' - 'B');
}

TEST(Text, LimitedComparisonsStopInTime) {
  EXPECT_EQ(Qel_StringNICmp("abcX", "ABCy", 3), 0);
  // The fourth letters decide, X before Y.
  EXPECT_LT(Qel_StringNICmp("abcX", "ABCy", 4), 0);
  EXPECT_LT(Qel_StringNICmp("abcX", "ABCy", 0), 0);  // no limit
  // The limit counts characters of the first text, so its two dashes use up two of the four
  // although they match one blank.
  EXPECT_EQ(Qel_StrNIPCmp("a--bX", "A bY", 4), 0);   // a, both dashes and b
  EXPECT_LT(Qel_StrNIPCmp("a--bX", "A bY", 5), 0);
}

TEST(Text, BoundedCopiesStayInTheirBuffer) {
  char buffer[8] = "1234567";
  EXPECT_STREQ(Qel_StringNCpy_0(buffer, "abcdef", 4), "abc");
  // Three letters and the zero fill the first four bytes; what lies behind them is untouched.
  EXPECT_EQ(buffer[4], '5');
  EXPECT_STREQ(Qel_StringNCpy_0(buffer, nullptr, 4), "");
  // The result points at the new terminating zero, so that further pieces can be appended without
  // a search for the end.
  EXPECT_EQ(Qel_StringMove(buffer, "xy"), buffer + 2);
  EXPECT_EQ(taken(Qel_StringSaveNoNull("")), "(null)");
}

TEST(Text, LabelsMarkWhatWasCut) {
  char label[16];
  EXPECT_EQ(Qel_LabelCopy(label, "abcdef", 4), 3u);
  // Four bytes hold three characters, the last of which becomes the mark of the cut.
  EXPECT_STREQ(label, "ab>");
  EXPECT_EQ(Qel_LabelCopy(label, "abcdef", 7), 6u);
  EXPECT_STREQ(label, "abcdef");
  EXPECT_EQ(Qel_LabelCopy(label, "abcdef", 1), 0u);
  EXPECT_EQ(Qel_LabelCopyExtra(label, "text", 8, "<", nullptr), 5u);
  EXPECT_STREQ(label, "<text");
  // Three characters in front and four of the text use up the seven that fit in eight bytes, so
  // the ending is dropped.
  EXPECT_EQ(Qel_LabelCopyExtra(label, "text", 8, "<<<", "end"), 7u);
  EXPECT_STREQ(label, "<<<text");  // no room is left to mark the cut
}

TEST(Text, TokensAreCutOutInPlace) {
  // The text has to be a writable array, because separators are overwritten with zeros.
  char text[] = ";;a;b c;";
  char* state = nullptr;
  EXPECT_STREQ(Qel_StringTokMT(text, "; ", &state), "a");
  EXPECT_STREQ(Qel_StringTokMT(nullptr, "; ", &state), "b");
  // The separators may change from call to call; the state holds only the place to go on from.
  EXPECT_STREQ(Qel_StringTokMT(nullptr, ";", &state), "c");
  EXPECT_EQ(Qel_StringTokMT(nullptr, ";", &state), nullptr);
  // Once the text is used up, further calls keep returning null.
  EXPECT_EQ(Qel_StringTokMT(nullptr, ";", &state), nullptr);
}

TEST(Text, SearchesFindTheFirstOccurrence) {
  const char text[] = "xabcABABCabd\xE9 end";
  // The match starts inside the run ABABC, so a search that has matched ABAB and then fails must
  // not skip too far.
  EXPECT_EQ(Qel_StringISearch(text, "ababc"), text + 4);
  EXPECT_EQ(Qel_StringSearch(text, "ABC"), text + 6);
  EXPECT_EQ(Qel_StringISearch(text, "D\xE9"), text + 11);
  EXPECT_EQ(Qel_StringISearch(text, "END"), text + 14);
  EXPECT_EQ(Qel_StringISearch(text, "ends"), nullptr);
  EXPECT_EQ(Qel_StringISearch(text, ""), nullptr);
  EXPECT_EQ(Qel_StringISearch("a", "ab"), nullptr);
  // Every pattern against a plain search.
  const std::string letters = "abaababbaabbbabaab";
  // Eighteen letters give 171 pieces. With two letters there are many half matches, and as each
  // piece does occur, no null is subtracted here.
  for (size_t start = 0; start < letters.size(); ++start) {
    for (size_t length = 1; start + length <= letters.size(); ++length) {
      const std::string pattern = letters.substr(start, length);
      EXPECT_EQ(Qel_StringISearch(letters.c_str(), pattern.c_str()) - letters.c_str(),
                static_cast<ptrdiff_t>(letters.find(pattern)));
    }
  }
}

TEST(Text, ScannersCountAndSkip) {
  // Counts the characters that are in the set: a, n, a, n, a.
  EXPECT_EQ(Qel_StringCnt("banana", "an"), 5);
  // A letter that stands twice in the set counts twice, so three times "a" gives 6; CountSet
  // counts each place once.
  EXPECT_EQ(Qel_StringCnt("banana", "aa"), 6);
  EXPECT_EQ(CountSet("banana", "aa"), 3);
  // Occurrences do not overlap, otherwise this would be 3.
  EXPECT_EQ(CountStrings("aaaa", "aa"), 2);
  EXPECT_EQ(CountStrings("aaaa", ""), 0);
  EXPECT_EQ(StringDiff("abc", "abd"), 2);
  EXPECT_EQ(StringDiff("ab", "abc"), 2);
  // Equal texts give -1, since 0 is a valid place for a difference.
  EXPECT_EQ(StringDiff("ab", "ab"), -1);
  EXPECT_EQ(StringDiffNum("abc", "abd", 2), -1);
  EXPECT_STREQ(SkipPastString("a--b", "--"), "b");
  EXPECT_STREQ(NoCaseSkipToString("xABc", "abC"), "ABc");
  EXPECT_STREQ(NoCaseSkipPastString("xABc", "ab"), "");
  EXPECT_STREQ(SkipSet("abc", ""), "abc");
}

TEST(Text, EditsInPlace) {
  const auto edited = [](std::string text, auto edit) {
    // The added zeros give the edits room to grow the text, and the copy below stops at the first
    // of them.
    text.resize(text.size() + 32);
    edit(text.data());
    return std::string(text.c_str());
  };
  EXPECT_EQ(edited("  a \t b \n c  ", CleanSpaces), "a b\nc");
  EXPECT_EQ(edited(" a \n ", CleanSpaces), "a\n");
  EXPECT_EQ(edited("\x01 a b \x02", Qel_TrimSpacesAroundString), "a b");
  EXPECT_EQ(edited("   ", Qel_TrimSpacesAroundString), "");
  // With a size of 0 the text does not grow, and three letters stay three. A size of 9 lets "a-a"
  // become "bb-bb".
  EXPECT_EQ(edited("aaa", [](char* t) { EXPECT_TRUE(StringSubString(t, "a", "bb", 0)); }), "bbb");
  EXPECT_EQ(edited("a-a", [](char* t) { EXPECT_TRUE(StringSubString(t, "a", "bb", 9)); }), "bb-bb");
  EXPECT_EQ(edited("a-a", [](char* t) { EXPECT_FALSE(StringSubString(t, "", "bb", 9)); }), "a-a");
  EXPECT_EQ(edited("banana", [](char* t) { DeleteChar(t, 'a'); }), "bnn");
  EXPECT_EQ(edited("banana", [](char* t) { EXPECT_TRUE(StringSubSet(t, "bn", '-')); }), "-a-a-a");
  // The bell and the byte above ASCII are dropped, the tab is kept, and the line feed gets a
  // carriage return in front.
  EXPECT_EQ(taken(Qel_StringPrintable("a\x07\xE9\t\nb", true)), "a\t\r\nb");
  const char text[] = "abcdef";
  // The second pointer is the place behind the last character copied.
  EXPECT_EQ(taken(StrDupPtr(text + 1, text + 3)), "bc");
  EXPECT_EQ(taken(TruncateStringCopy(text, 4)), "abc");
}

TEST(TextNumber, ParsesUpToTheLimits) {
  // Both limits and their neighbours are tried. The largest unsigned value shows as -1, because
  // the table holds signed numbers. Blanks in front are skipped, but none may stand between sign
  // and digits.
  const struct {
    const char* text;
    bool is_signed;
    int64_t value;
    const char* rest;  // null: refused
  } cases[] = {
      {" \t42x", false, 42, "x"},
      {"18446744073709551615", false, -1, ""},
      {"18446744073709551616", false, 0, nullptr},
      {"-1", false, 0, nullptr},
      {"", false, 0, nullptr},
      {"  ", true, 0, nullptr},
      {"+7 ", true, 7, " "},
      {"- 7", true, 0, nullptr},
      {"9223372036854775807", true, INT64_MAX, ""},
      {"9223372036854775808", true, 0, nullptr},
      {"-9223372036854775808", true, INT64_MIN, ""},
      {"-9223372036854775809", true, 0, nullptr},
  };
  for (const auto& c : cases) {
    // Starts as a valid text, so that a refusal has to set it to null to pass.
    const char* end = "unset";
    const int64_t value = c.is_signed ? Qel_StringToInt8(c.text, &end)
                                      : static_cast<int64_t>(Qel_StringToUint8(c.text, &end));
    EXPECT_EQ(value, c.value) << c.text;
    EXPECT_STREQ(end, c.rest) << c.text;
  }
}

TEST(TextNumber, WritesOnlyWhatFits) {
  char buffer[32] = "kept";
  EXPECT_EQ(Qel_Uint8ToString(12345, buffer, 5), nullptr);
  // A number that does not fit leaves the buffer as it was, with no part of it written.
  EXPECT_STREQ(buffer, "kept");
  EXPECT_STREQ(Qel_Uint8ToString(12345, buffer, 6), "12345");
  EXPECT_STREQ(Qel_Int8ToString(INT64_MIN, buffer, sizeof buffer), "-9223372036854775808");
  EXPECT_EQ(Qel_Int8ToString(-1, buffer, 2), nullptr);
  uint8_t* bytes = Uint8ToBytes(0x0102030405060708);
  // The lowest byte comes first, whatever the order of the machine.
  EXPECT_EQ(bytes[0], 8);
  EXPECT_EQ(BytesToUint8(bytes), 0x0102030405060708u);
  Qel_MemFree(bytes);
}

TEST(TextLayout, JoinsWordsToOneStream) {
  EXPECT_EQ(taken(Qel_text2stream("  a  b\n\tc  ")), "a b c");
  // A hyphen at the end of a line goes away and joins the halves of the word. With a blank before
  // it, it is a dash and stays.
  EXPECT_EQ(taken(Qel_text2stream("exam-\nple")), "example");
  EXPECT_EQ(taken(Qel_text2stream("x-\ny")), "xy");
  EXPECT_EQ(taken(Qel_text2stream("x -\ny")), "x - y");
  EXPECT_EQ(taken(Qel_text2stream("x- y")), "x- y");
  EXPECT_EQ(taken(Qel_text2stream(" \n ")), "(null)");
}

TEST(TextLayout, ChoosesWhereALineEnds) {
  // A line of 8 ends "hello world" after 5 letters, at the blank. A word too long for the line is
  // divided with a hyphen, while digits are cut without one.
  const struct {
    const char* text;
    size_t width;
    size_t length;
    bool hyphen;
  } cases[] = {
      {"hello world", 8, 5, false}, {"international", 8, 8, true}, {"ab verylongword", 8, 8, true},
      {"ab cd efgh", 7, 5, false},  {"short", 80, 5, false},       {"a+b", 2, 2, false},
      {"ab abcd1x", 7, 6, true},    {"12345", 3, 3, false},        {"", 5, 0, false},
  };
  for (const auto& c : cases) {
    // Starts as the opposite of what is expected, so a flag that is not written fails.
    bool hyphen = !c.hyphen;
    EXPECT_EQ(Qel_stream2text(c.text, c.width, &hyphen), c.length) << c.text;
    EXPECT_EQ(hyphen, c.hyphen) << c.text;
  }
}

TEST(TextLayout, RulesLinesToAWidth) {
  // Nine places less three letters leave six blanks, three for each gap. At width 8 five are left,
  // and the first gap gets the odd one.
  EXPECT_EQ(taken(Qel_rule_line(" a b c ", 9, kJustify)), "a   b   c");
  EXPECT_EQ(taken(Qel_rule_line("a b c", 8, kJustify)), "a   b  c");
  EXPECT_EQ(taken(Qel_rule_line("a b c", 9, kAlignRight)), "    a b c");
  // Five blanks are left over, two in front and three behind.
  EXPECT_EQ(taken(Qel_rule_line("a b c", 10, kAlignCentre)), "  a b c   ");
  // One word has no gap to widen, so it is centred.
  EXPECT_EQ(taken(Qel_rule_line("abc", 6, kJustify)), " abc  ");
  EXPECT_EQ(taken(Qel_rule_line("a\tbc", 3, kAlignLeft)), "a b");
  EXPECT_EQ(taken(Qel_rule_line("abc", 6, 4)), "(null)");
}

}  // namespace
}  // namespace quorl
