/*
 * Checks how records are put into words by templates, which name for an ASN.1 element its label,
 * prefix, suffix, separator and form. A test reads a small record from text, prints it with a
 * shared template or with ones of its own, and compares the whole string, or the dump of the item
 * stack, with what is expected. Templates are kept in one list that the tests share, so a test's
 * own ones are taken out again when it ends.
 */
#include "flatfile/legacy/template_print.h"

#include <gtest/gtest.h>

#include <cstring>

#include "flatfile/legacy/print_stack.h"
#include "objects/citation/bibliography.h"
#include "objects/database_blocks.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "runtime/asn/stream.h"
#include "runtime/files/printed.h"
#include "runtime/record.h"
#include "tests/collected_posts.h"

namespace quorl {
namespace {

// Parses one value in ASN.1 print form. The result is a bare pointer, and each caller here hands
// it at once to an Owned with the matching free function.
template <class T>
T* read_as(const char* text, T* (*reader)(AsnIo*, AsnType*)) {
  // The type definitions have to be loaded before a reader can follow them, and this helper may be
  // the first to need them.
  SeqEntryLoad();
  AsnIoMem* in = AsnIoMemOpen("r", text, std::strlen(text));
  T* record = reader(in->stream, nullptr);
  AsnIoMemClose(in);
  return record;
}

using OwnedId = Owned<SeqId, SeqIdFree>;

// A print that fails has no value, while one that succeeds may still be empty. The word "(failed)"
// keeps the two apart, which the test of unusable templates depends on.
std::string id_text(const SeqId* id, const char* name, const StdPrintOptions& options = {}) {
  return StdFormatPrint(id, SeqIdAsnWrite, name, options).value_or("(failed)");
}

// Templates that only one test has.
class Templates {
 public:
  // The type name and the outer braces are added here, so a test gives only the templates, with
  // commas between them.
  explicit Templates(const std::string& text) {
    SeqEntryLoad();
    loaded_ =
        PrintTemplateSetLoadEx("no such file", ("PrintTemplateSet ::= {" + text + "}").c_str());
  }
  // Frees from the back until the list is as long as before, so templates loaded earlier stay. The
  // loop ends only because PrintTemplateFree also takes the template out of the list.
  ~Templates() {
    while (PrintTemplateInMem().size() > before_) PrintTemplateFree(PrintTemplateInMem().back());
  }
  bool loaded() const { return loaded_; }

 private:
  // Set before the body of the constructor runs, so the count doesn't include the templates that
  // the body loads.
  const size_t before_ = PrintTemplateInMem().size();
  bool loaded_;
};

TEST(PrintTemplates, PutIdentifiersIntoWords) {
  load_flatfile_templates();
  struct Case {
    const char *id, *name, *text;
  };
  for (
      const Case& one : {
          // The first two rows hold the same accession and version: VersionSeqId prints X12345.2,
          // while StdSeqId leaves the version out. In the last row the chain stays the number 65.
          Case{R"(Seq-id ::= mardeck { name "HSABC" , accession "X12345" , version 2 })",
               "VersionSeqId", "locus HSABC accession X12345.2"},
          Case{R"(Seq-id ::= mardeck { accession "X12345" , version 2 })", "StdSeqId",
               "accession X12345"},
          Case{R"(Seq-id ::= embl { name "HSABC" , accession "X12345" , release "7" })",
               "VersionSeqId", "embl locus HSABC, accession X12345 release 7"},
          Case{R"(Seq-id ::= swissprot { name "A_B" , accession "P12345" , release "7" })",
               "StdSeqId", "UniProtKB: locus A_B, accession P12345; release 7;"},
          Case{"Seq-id ::= kx 77", "StdSeqId", "kx: 77"},
          Case{R"(Seq-id ::= local str "mine")", "StdSeqId", "mine"},
          Case{
              R"(Seq-id ::= pdb { mol "1ABC" , chain 65 , rel std { year 1995 , month 3 , day 5 } })",
              "StdSeqId", "pdb: molecule 1ABC, chain 65, release Mar 5, 1995;"},
      }) {
    const OwnedId id(read_as(one.id, SeqIdAsnRead));
    ASSERT_TRUE(id) << one.id;
    EXPECT_EQ(id_text(id.get(), one.name), one.text);
  }
}

TEST(PrintTemplates, ListTheFieldsOfADatabaseBlock) {
  load_flatfile_templates();
  const Owned<PirBlock, PirBlockFree> block(
      read_as(R"(PIR-block ::= { had-punct TRUE , host "cat" , date "1990" ,
                 seqref { embl { accession "X1" } , kx 5 } })",
              PirBlockAsnRead));
  ASSERT_TRUE(block);
  StdPrintOptions options;
  // Any text can serve as the line break; a visible one keeps the expected string on a single
  // line.
  options.newline = "~";
  EXPECT_EQ(StdFormatPrint(block.get(), PirBlockAsnWrite, "StdPirBlock", options),
            "host:cat;~PIR dates: 1990;~punctuation in sequence;~xrefs: embl X1, kx: 5");
}

TEST(PrintTemplates, PrintEachOccurrenceOfABlockWithItsOwnComponents) {
  // Components come in the order of the template, so "to" stands before "from" though the record
  // has them the other way round. The label that moved to the front is missing before 1 but still
  // there before 7. The enum names only the values 0 and 1, so minus prints as 2.
  const Templates templates(R"(
    { name "Location" , labelfrom "Seq-interval.from" , format { asn1 "Seq-loc" , form block {
        separator " and " , components {
          { asn1 "Packed-seqint.E" , prefix "[" , suffix "]" , form block { separator "-" ,
              components {
                { asn1 "Seq-interval.to" , label "to " , form text { } } ,
                { asn1 "Seq-interval.from" , label "from " , form text { } } ,
                { asn1 "Seq-interval.strand" , form enum { values { "?" , "+" } } } } } } } } } } )");
  ASSERT_TRUE(templates.loaded());
  const Owned<SeqLoc, SeqLocFree> location(
      read_as(R"(Seq-loc ::= packed-int { { from 1 , to 2 , strand plus , id local id 1 } ,
                                          { from 7 , to 9 , strand minus , id local id 1 } })",
              SeqLocAsnRead));
  // The label of the first such element stands in front; a value without a name is a number.
  EXPECT_EQ(StdFormatPrint(location.get(), SeqLocAsnWrite, "Location", {}),
            "from [to 2-1-+] and [to 9-from 7-2]");
}

TEST(PrintTemplates, WrapAtWordsAndIndentWhatFollowsALineBreak) {
  const Templates templates(R"(
    { name "Text" , format { asn1 "Seq-id" , form block { components {
        { asn1 "Object-id.str" , label "Name:\n" , form text { } } } } } } )");
  const OwnedId id(read_as(R"(Seq-id ::= local str "one two three four~five")", SeqIdAsnRead));
  StdPrintOptions options;
  // "one two" has 7 characters, and " three" would make it 13, so the line breaks there. The tilde
  // in the text breaks a line whatever its length.
  options.line_length = 12;
  EXPECT_EQ(id_text(id.get(), "Text", options), "Name:\none two\nthree four\nfive");
}

TEST(PrintTemplates, IndentWhatStandsBelowTheHeadingOfABlock) {
  // The prefix ends in a line break, so both components below it get two spaces; the suffix adds
  // just the last break.
  const Templates templates(R"(
    { name "Outline" , format { asn1 "Seq-interval" , prefix "Place:\n" , suffix "\n" ,
        form block { separator "\n" , components {
          { asn1 "Seq-interval.from" , form text { } } ,
          { asn1 "Seq-interval.to" , form text { } } } } } } )");
  const Owned<SeqInt, SeqIntFree> interval(
      read_as("Seq-interval ::= { from 1 , to 2 , id local id 1 }", SeqIntAsnRead));
  EXPECT_EQ(StdFormatPrint(interval.get(), SeqIntAsnWrite, "Outline", {}), "Place:\n  1\n  2\n");
}

TEST(PrintTemplates, ListTheirItemsForThoseWhoWriteThem) {
  // An enum form without values takes the name from the type, so the strand reads "minus" here.
  // The items of Inner are dumped right behind the item that uses it, before the outer list goes
  // on with its item 3.
  const Templates templates(R"(
    { name "Inner" , format { asn1 "Object-id" , form block { components {
        { asn1 "Object-id.str" , form text { } } } } } } ,
    { name "Outer" , format { asn1 "Seq-interval" , form block { components {
        { asn1 "Seq-interval.strand" , form enum { } } ,
        { asn1 "Seq-interval.id.local" , form use-template "Inner" } ,
        { asn1 "Seq-interval.from" , form null NULL } } } } } )");
  const Owned<SeqInt, SeqIntFree> interval(read_as(
      "Seq-interval ::= { from 1 , to 2 , strand minus , id local str \"x\" }", SeqIntAsnRead));
  const PrintStack stack =
      PrintStackBuild([&](AsnIo* out) { return SeqIntAsnWrite(interval.get(), out, nullptr); },
                      *PrintTemplateFind("Outer"));
  EXPECT_EQ(printed([&](std::FILE* file) { PrintStackDump(stack, file, 0); }),
            "=>[Outer] indent=0 is_branch=0 size=6 pstacksize=4\n"
            " [0][Seq-interval] sort=0 indent=0 Block\n"
            " [1][Seq-interval.strand] sort=1 indent=1 minus\n"
            " [2][Seq-interval.id.local] sort=2 indent=1 Use-template\n"
            "=>[Inner] indent=1 is_branch=1 size=2 pstacksize=2\n"
            "   [0][Object-id] sort=0 indent=0 Block\n"
            "   [1][Object-id.str] sort=1 indent=1 x\n"
            " [3][Seq-interval.from] sort=3 indent=1 NULL\n");
}

TEST(PrintTemplates, FailWhenTheyCannotBeUsed) {
  const Templates templates(R"(
    { name "A" , format { asn1 "Seq-id" , form use-template "nobody" } } ,
    { name "B" , format { asn1 "No-such-type" , form null NULL } } ,
    { name "C" , format { asn1 "Seq-id" , form use-template "C" } } )");
  // Loading checks neither the types nor the names of other templates, so these faults appear only
  // in printing.
  ASSERT_TRUE(templates.loaded());
  const OwnedId id(read_as("Seq-id ::= kx 77", SeqIdAsnRead));
  // Has to exist before the prints, for it gathers what they post.
  const CollectedPosts posts;
  EXPECT_EQ(id_text(id.get(), "A"), "(failed)");
  EXPECT_EQ(id_text(id.get(), "B"), "(failed)");
  EXPECT_EQ(id_text(id.get(), "unknown"), "(failed)");
  EXPECT_EQ(id_text(id.get(), "C"), "");  // it would never end
  // The print of C counts as a success with no text, so only the message tells that something was
  // wrong.
  EXPECT_NE(posts.lines().find("Couldn't get format list [C]"), std::string::npos);
}

}  // namespace
}  // namespace quorl
