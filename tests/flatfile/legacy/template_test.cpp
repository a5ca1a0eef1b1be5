#include "flatfile/legacy/template_print.h"

#include <gtest/gtest.h>

#include <cstring>

#include "objects/citation/bibliography.h"
#include "objects/database_blocks.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/print_template.h"
#include "runtime/asn/stream.h"
#include "runtime/record.h"
#include "tests/collected_posts.h"

namespace quorl {
namespace {

template <class T>
T* read_as(const char* text, T* (*reader)(AsnIo*, AsnType*)) {
  SeqEntryLoad();
  AsnIoMem* in = AsnIoMemOpen("r", text, std::strlen(text));
  T* record = reader(in->stream, nullptr);
  AsnIoMemClose(in);
  return record;
}

using OwnedId = Owned<SeqId, SeqIdFree>;

std::string printed(const SeqId* id, const char* name, const StdPrintOptions& options = {}) {
  return StdFormatPrint(id, SeqIdAsnWrite, name, options).value_or("(failed)");
}

// Templates that only one test has.
class Templates {
 public:
  explicit Templates(const std::string& text) {
    SeqEntryLoad();
    loaded_ =
        PrintTemplateSetLoadEx("no such file", ("PrintTemplateSet ::= {" + text + "}").c_str());
  }
  ~Templates() {
    while (PrintTemplateInMem().size() > before_) PrintTemplateFree(PrintTemplateInMem().back());
  }
  bool loaded() const { return loaded_; }

 private:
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
    EXPECT_EQ(printed(id.get(), one.name), one.text);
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
  options.newline = "~";
  EXPECT_EQ(StdFormatPrint(block.get(), PirBlockAsnWrite, "StdPirBlock", options),
            "host:cat;~PIR dates: 1990;~punctuation in sequence;~xrefs: embl X1, kx: 5");
}

TEST(PrintTemplates, PrintEachOccurrenceOfABlockWithItsOwnComponents) {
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
  options.line_length = 12;
  EXPECT_EQ(printed(id.get(), "Text", options), "Name:\none two\nthree four\nfive");
}

TEST(PrintTemplates, FailWhenTheyCannotBeUsed) {
  const Templates templates(R"(
    { name "A" , format { asn1 "Seq-id" , form use-template "nobody" } } ,
    { name "B" , format { asn1 "No-such-type" , form null NULL } } ,
    { name "C" , format { asn1 "Seq-id" , form use-template "C" } } )");
  ASSERT_TRUE(templates.loaded());
  const OwnedId id(read_as("Seq-id ::= kx 77", SeqIdAsnRead));
  const CollectedPosts posts;
  EXPECT_EQ(printed(id.get(), "A"), "(failed)");
  EXPECT_EQ(printed(id.get(), "B"), "(failed)");
  EXPECT_EQ(printed(id.get(), "unknown"), "(failed)");
  EXPECT_EQ(printed(id.get(), "C"), "");  // it would never end
  EXPECT_NE(posts.lines().find("Couldn't get format list [C]"), std::string::npos);
}

}  // namespace
}  // namespace quorl
