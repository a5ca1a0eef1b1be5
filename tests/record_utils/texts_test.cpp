/*
 * Runs small tables of inputs through the text, accession, primer, constraint and field-type
 * helpers and compares each result with a literal. The tests share no state, so they can run alone
 * or in any order. Helpers that edit their text in place are given a writable copy, either the
 * buffer of a std::string or a heap string from Qel_StringSave. A row holds the input, the
 * switches and the wanted result, so a new case is usually one more row.
 */
#include "record_utils/texts.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <string>

#include "record_utils/feature_terms.h"
#include "record_utils/fields/constraints.h"
#include "record_utils/fields/field_types.h"
#include "record_utils/primer_sets.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/accession_check.h"

namespace quorl {
namespace {

TEST(RecordTexts, AreReadLineByLine) {
  std::FILE* file = std::tmpfile();
  // This line has no line end behind it and is long, so it shows both that length does not cut a
  // line and that the last line counts without its newline.
  const std::string long_line(5000, 'x');
  // "\r\n" ends one line, the "\n" after it makes an empty line, and a lone "\r" ends a line too,
  // which gives "one", "", "two", "three" and then the long line.
  std::fputs(("one\r\n\ntwo\rthree\n" + long_line).c_str(), file);
  std::rewind(file);
  for (const std::string& line :
       {std::string("one"), std::string(), std::string("two"), std::string("three"), long_line}) {
    EXPECT_EQ(MyFGetLine(file), line);
  }
  // The end of the file is nullopt and not "", because the empty second line has already come back
  // as "".
  EXPECT_EQ(MyFGetLine(file), std::nullopt);
  std::fclose(file);
}

TEST(TableReaders, GetLinesAndKeepErrorsInOrder) {
  std::FILE* file = std::tmpfile();
  ASSERT_TRUE(file);
  std::fputs("one\ntwo", file);
  std::rewind(file);
  EXPECT_EQ(AbstractReadFunction(&file), "one");
  EXPECT_EQ(AbstractReadFunction(&file), "two");
  EXPECT_EQ(AbstractReadFunction(&file), std::nullopt);
  std::fclose(file);
  // The reader gets the address of the FILE pointer, so a null pointer behind that address has to
  // be handled as well; it reads as the end of the text.
  file = nullptr;
  EXPECT_EQ(AbstractReadFunction(&file), std::nullopt);

  struct Error {
    int line;
    Error* next;
  };
  Error first{1, nullptr}, second{2, nullptr};
  Error* chain = nullptr;
  // The null in the middle must leave the chain as it is. The cast is needed because a braced list
  // in a range-for takes its type from its elements, which must all agree.
  for (Error* one : {&first, static_cast<Error*>(nullptr), &second}) {
    AbstractReportError(one, &chain);
  }
  // The head stays at the first error and the second is hung on its tail, so errors are kept in
  // the order of reporting.
  EXPECT_EQ(chain, &first);
  EXPECT_EQ(first.next, &second);
  EXPECT_EQ(second.next, nullptr);
}

TEST(RecordTexts, AreTrimmed) {
  struct Case {
    const char* text;
    // True keeps a closing "...", false cuts it with the other junk: "and so on... ;" becomes "and
    // so on". A single full stop, as in "a note.", stays when this is true.
    bool ellipsis;
    const char* trimmed;
  };
  const Case cases[] = {
      {"  a note. ;,~ ", true, "a note."},
      {"and so on... ", true, "and so on..."},
      {"and so on... ;", false, "and so on"},
      {" ; ", true, ""},
      {"", false, ""},
  };
  for (const Case& test : cases) {
    std::string text = test.text;
    TrimSpacesAndJunkFromEnds(text.data(), test.ellipsis);
    // Trimming moves the terminating zero but not the length std::string knows, so the texts are
    // compared as C strings.
    EXPECT_STREQ(text.c_str(), test.trimmed);
  }
}

TEST(RecordTexts, AreSearchedForReplaced) {
  struct Case {
    const char *text, *find, *replace;
    FindHow how;
    const char* replaced;  // null when nothing changes
  };
  // An empty FindHow ignores case and also matches inside words. The search goes on behind each
  // replacement: in "aaa" the first "aa" becomes "a", the last "a" is left alone, and the result
  // is "aa". This also keeps "a" to "aa" from running forever. A null replacement deletes the
  // match, and an empty search text finds nothing.
  const Case cases[] = {
      {"Human and human", "human", "Homo", {}, "Homo and Homo"},
      {"Human and human", "human", "Homo", {.case_sensitive = true}, "Human and Homo"},
      {"humans, a human", "human", "man", {.whole_word = true}, "humans, a man"},
      {"aaa", "aa", "a", {}, "aa"},
      {"aa", "a", "aa", {}, "aaaa"},
      {"none", "human", "man", {}, nullptr},
      {"none", "", "man", {}, nullptr},
      {"gone", "gone", nullptr, {}, ""},
  };
  for (const Case& test : cases) {
    // The function takes the address of the pointer, so the text has to be a heap string of its
    // own, and whatever the pointer holds afterwards is freed.
    char* text = Qel_StringSave(test.text);
    EXPECT_EQ(FindReplaceString(&text, test.find, test.replace, test.how),
              test.replaced != nullptr);
    EXPECT_STREQ(text, test.replaced ? test.replaced : test.text);
    Qel_MemFree(text);
  }
  // A serial number is digits in closed brackets, with commas, hyphens and spaces allowed. A
  // bracket that fails does not end the search, so "[a][7]" is found through its second pair.
  for (const auto& [text, found] : {std::pair("see [3]", true),
                                    {"[1, 2-5]", true},
                                    {"[]", false},
                                    {"[3 mM]", false},
                                    {"[a][7]", true},
                                    {"[12", false}}) {
    EXPECT_EQ(SerialNumberInString(text), found) << text;
  }
}

TEST(RecordTexts, GetCapitalsAsNamesHaveThem) {
  struct Case {
    const char* name;
    bool last_name;
    const char* fixed;
  };
  // A letter after an apostrophe, hyphen or space becomes a capital and the others small, so
  // particles such as "van der" get capitals as well.
  for (const Case& test : {Case{"O'NEILL-SMITH", true, "O'Neill-Smith"},
                           Case{"jean-d'arc marie", false, "Jean-D'arc Marie"},
                           Case{"van der berg", true, "Van Der Berg"}}) {
    std::string name = test.name;
    FixCapitalizationInElement(name.data(), test.last_name);
    EXPECT_EQ(name, test.fixed);
  }
}

TEST(FeatureTerms, JudgeInferences) {
  using enum InferenceFault;
  struct Case {
    const char* value;
    InferenceFault fault;
  };
  // The value is a known prefix, perhaps "(same species)", then fields after colons. Each
  // accession of a list is checked: in the row with AY411252.1 and AY411253 the second has no
  // version, which faults the whole value. A database that is not known, such as "mine", is let
  // through.
  const Case cases[] = {
      {"similar to DNA sequence:INSD:AY411252.1", none},
      {"similar to RNA sequence, mRNA (same species):INSD:AY411252.1,INSD:AY411253.2", none},
      {"ab initio prediction:GENSCAN:2.0 beta", none},
      {" ", empty},
      {"seen in a dream", bad_prefix},
      {"profile", bad_body},
      {"profile:", bad_body},
      {"similar to DNA sequence:AY411252.1", single_field},
      {"similar to DNA sequence:INSD: AY411252.1", spaces},
      {"profile (same species):tRNAscan:2.1", same_species},
      {"similar to DNA sequence:INSD:AY411252.1,INSD:AY411253", accession_version},
      {"similar to DNA sequence:mine:whatever", none},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(ValidateInferenceQualifier(test.value, true), test.fault) << test.value;
  }
  // With the flag false a missing version is no fault.
  EXPECT_EQ(ValidateInferenceQualifier("similar to DNA sequence:INSD:AY411253", false), none);
}

TEST(FeatureTerms, KnowMobileElements) {
  for (const char* good : {"transposon:Tn5", "SINE", "other:abc"}) {
    EXPECT_TRUE(ValidateMobileElement(good)) << good;
  }
  // A type must be followed by a colon or the end, so "SINEx" fails; a colon needs a name behind
  // it, and "other" cannot do without one.
  for (const char* bad : {"other", "SINEx", "transposon:", ""}) {
    EXPECT_FALSE(ValidateMobileElement(bad)) << bad;
  }
}

TEST(Accessions, AreRecognised) {
  struct Case {
    const char* text;
    // 0 is a pass. Where the accession itself is wrong both checks give the same number; -5 means
    // that no version follows and -6 that it is not all digits. Text after a space is not looked
    // at, so "AB123456.2 x" passes both.
    int16_t fault, with_version;
  };
  const Case cases[] = {
      {"A12345", 0, -5},
      {"AB123456", 0, -5},
      {"AB12345", -2, -2},
      {"a12345", -1, -1},
      {"", -3, -3},
      {"AB12345678901234", -4, -4},
      {"NC_000001.10", 0, 0},
      {"NC_000001.", 0, -5},
      {"NC_000001.1a", 0, -6},
      {"AB123456.2 x", 0, 0},
      {"NA_123456", -2, -2},
      {"NC__000001", -2, -2},
      {"NZ_AAAA01000001", 0, -5},
      {"ZP_123456789", 0, -5},
      {"AB123456-1", -2, -2},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(ValidateAccn(test.text), test.fault) << test.text;
    EXPECT_EQ(ValidateAccnDotVer(test.text), test.with_version) << test.text;
  }
  EXPECT_TRUE(ValidateCompareQual("NC_000001.1", false));
  EXPECT_FALSE(ValidateCompareQual("NC_000001.1", true));
}

TEST(PrimerSets, ComeFromTheirTexts) {
  // The comma before the closing bracket opens a fourth, empty set. The reverse list has three
  // entries and the name list one, so later sets are left without those parts.
  std::vector<PCRSet> sets = ParsePCRStrings("(acgt,ttg:aca, ACGT,)", "(cc,gg,CC)", "one", nullptr);
  ASSERT_EQ(sets.size(), 4u);
  EXPECT_EQ(sets[1].forward_seq, "ttg:aca");
  EXPECT_EQ(sets[0].forward_name, "one");
  EXPECT_EQ(sets[3].forward_seq, "");
  sets.emplace_back();
  // Sorting brings equal sequences together before doubles are dropped. Of five sets, "acgt" with
  // "cc" and "ACGT" with "CC" count as one, although only the first has a name.
  std::ranges::stable_sort(sets, SortVnpByPCRSetSeq);
  UniqueVnpByPCRSetSeq(&sets);
  EXPECT_EQ(sets.size(), 4u);  // the two without sequences are no doubles
}

TEST(Constraints, CompareTexts) {
  struct Case {
    const char* text;
    StringConstraint constraint;
    bool matches;
  };
  // By default the text may match anywhere and in either case. not_present turns the answer round,
  // so an empty text, which contains nothing, satisfies it.
  const Case cases[] = {
      {"a barcode", {.match_text = "BARCODE"}, true},
      {"a barcode", {.match_text = "BARCODE", .match_location = MatchAt::equals}, false},
      {"barcode", {.match_text = "BARCODE", .match_location = MatchAt::equals}, true},
      {"barcodes", {.match_text = "barcode", .match_location = MatchAt::start}, true},
      {"barcodes", {.match_text = "barcode", .whole_word = true}, false},
      {"barcode", {.match_text = "Barcode", .case_sensitive = true}, false},
      {"barcode", {.match_text = "barcode", .not_present = true}, false},
      {"", {.match_text = "barcode", .not_present = true}, true},
  };
  for (const Case& test : cases) {
    // The message is the index of the row, since several rows have the same text.
    EXPECT_EQ(DoesStringMatchConstraint(test.text, test.constraint), test.matches) << &test - cases;
  }
  // An empty end marker takes the rest of the text, and markers are found in either case. Without
  // the start marker there is no portion at all.
  EXPECT_EQ(GetTextPortionFromString("x atcc 123; y", {"ATCC ", ""}), "123; y");
  EXPECT_EQ(GetTextPortionFromString("x ATCC 123; y", {"ATCC ", ";"}), "123");
  EXPECT_EQ(GetTextPortionFromString("x", {"ATCC ", ""}), std::nullopt);
}

TEST(FieldTypes, HaveNamesAndAnOrder) {
  // These numbers are fixed on purpose: an enumerator added or moved ahead of them shifts them and
  // fails here.
  EXPECT_EQ(SOURCEFIELD_STRAIN, 66);
  EXPECT_EQ(SOURCEFIELD_TAXNAME, 74);
  EXPECT_EQ(SOURCEFIELD_OLD_NAME, 50);
  EXPECT_EQ(SummarizeFieldType({FIELD_SOURCE, SOURCEFIELD_COLLECTED_BY}), "collected-by");
  EXPECT_EQ(SummarizeFieldType({}), "missing field");
  EXPECT_TRUE(IsNonTextFieldType({FIELD_SOURCE, SOURCEFIELD_GERMLINE}));
  EXPECT_FALSE(IsNonTextFieldType({FIELD_SOURCE, SOURCEFIELD_CLONE}));
  // The kind of field is compared before its number, so a source field with number 66 still comes
  // before a feature field with number 1.
  EXPECT_LT(CompareFieldTypes({FIELD_SOURCE, SOURCEFIELD_STRAIN}, {FIELD_FEATURE, 1}), 0);
}

}  // namespace
}  // namespace quorl
