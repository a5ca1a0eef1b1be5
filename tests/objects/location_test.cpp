/*
 * Checks that identifiers, locations and definition lines pass through ASN.1 text unchanged, and
 * that bad values are refused with a message. A test typically reads a record with Parsed, which
 * frees it at the end of its scope, looks at members and compares what text_of writes with what
 * was read. The shared fixture loads the modules once per suite and collects messages separately
 * for each test.
 */
#include "objects/location.h"

#include "objects/definition_line.h"
#include "objects/general.h"
#include "tests/objects/record_streams.h"
#include "tests/runtime/asn/sample.h"

namespace quorl {
namespace {

using Locations = RecordTest;
using Id = Parsed<SeqId, SeqIdFree>;
using Location = Parsed<SeqLoc, SeqLocFree>;

// A round trip must neither add nor drop a member: chain 65 and version 0 were given and come
// back, while a missing chain or version stays missing. Absence therefore needs a mark in memory,
// a blank for the chain and kNoVersion for the version, as 0 is a version like others.
TEST_F(Locations, WhatAnIdentifierLacksIsNotWritten) {
  for (const char* text :
       {"Seq-id ::= embl { accession \"X1\" }", "Seq-id ::= pdb { mol \"1ABC\" }",
        "Seq-id ::= pdb { mol \"1ABC\" , chain 65 }",
        "Seq-id ::= embl { accession \"X1\" , version 0 }"}) {
    Id id(SeqIdAsnRead, text);
    EXPECT_EQ(text_of(id.get(), SeqIdAsnWrite), text);
  }
  Id id(SeqIdAsnRead, "Seq-id ::= pdb { mol \"1ABC\" }");
  EXPECT_EQ(record_of<PDBSeqId>(id.get())->chain, ' ');
  const Owned<TextSeqId, TextSeqIdFree> fresh(TextSeqIdNew());
  EXPECT_EQ(fresh->version, kNoVersion);
}

// Each case puts a number between before and after: version 32767 must come back unchanged, and
// 32768 must give no record and a message that names the element.
TEST_F(Locations, NumbersOfIdentifiersAreRefusedWhenTheyDoNotFit) {
  const struct {
    const char *before, *largest, *larger, *after, *element;
  } cases[] = {
      {"kx ", "2147483647", "2147483648", "", "kx"},
      {"embl { accession \"X1\" , version ", "32767", "32768", " }", "version"},
      {"pdb { mol \"1ABC\" , chain ", "255", "256", " }", "chain"},
  };
  for (const auto& c : cases) {
    const auto text = [&](const char* number) {
      return std::string("Seq-id ::= ") + c.before + number + c.after;
    };
    EXPECT_EQ(text_of(Id(SeqIdAsnRead, text(c.largest)).get(), SeqIdAsnWrite), text(c.largest));
    EXPECT_FALSE(Id(SeqIdAsnRead, text(c.larger)));
    EXPECT_NE(messages().find(std::string("Invalid value for ") + c.element), std::string::npos);
  }
  // Binary input reports the same limit in other words, so it is checked separately.
  const std::string binary = sample::converted("Seq-id ::= embl { version 32768 }", "r", "wb",
                                               AsnTypeFind(nullptr, "Seq-id"));
  EXPECT_FALSE(read(kSeqId, binary, "rb"));
  EXPECT_NE(messages().find("Number out of range for version"), std::string::npos);
}

TEST_F(Locations, CopiedIdentifiersStandAlone) {
  const char* text = "Seq-id ::= patent { seqid 3 , cit { country \"US\" , id number \"5\" } }";
  SeqId* original =
      read_from(std::string(text), [](AsnIo* in) { return SeqIdAsnRead(in, nullptr); });
  // The follower is on the stack, so SeqIdFree must leave next alone, and the copy must not take
  // it over. The original is freed before the copy is written, so the copy may not point into it.
  SeqId follower{};
  original->next = &follower;
  SeqId* copied = SeqIdDup(original);
  SeqIdFree(original);
  EXPECT_FALSE(copied->next);
  EXPECT_EQ(text_of(copied, SeqIdAsnWrite), text);
  SeqIdFree(copied);
}

TEST_F(Locations, PackedPointsFillBlocks) {
  Owned<PackSeqPnt, PackSeqPntFree> points(PackSeqPntNew());
  for (int32_t i = 0; i < 250; ++i) ASSERT_TRUE(PackSeqPntPut(points.get(), i * 2));
  // Two blocks take the first 200 points, which leaves 50 for the third; point 249 is 249 * 2 =
  // 498.
  EXPECT_EQ(points->next->next->used, 50);
  EXPECT_FALSE(points->next->next->next);
  EXPECT_EQ(PackSeqPntNum(points.get()), 250);
  EXPECT_EQ(PackSeqPntGet(points.get(), 249), 498);
  // Since -1 is the answer for an index out of range, it cannot be a point as well, and
  // PackSeqPntPut refuses it.
  EXPECT_EQ(PackSeqPntGet(points.get(), 250), -1);
  EXPECT_EQ(PackSeqPntGet(points.get(), -1), -1);
  EXPECT_FALSE(PackSeqPntPut(points.get(), -1));
}

TEST_F(Locations, PackedPointsAreNotNegative) {
  EXPECT_FALSE(Location(SeqLocAsnRead, "Seq-loc ::= packed-pnt { id kx 5 , points { 3 , -1 } }"));
  EXPECT_NE(messages().find("Invalid value for"), std::string::npos);
}

TEST_F(Locations, AMixMustHoldSomething) {
  EXPECT_FALSE(Location(SeqLocAsnRead, "Seq-loc ::= mix { }"));
  EXPECT_EQ(messages(), "Empty SET OF Seq-loc.  line 1\n");
}

// Nested input must not exhaust the stack.
TEST_F(Locations, DeepNestingIsRefused) {
  // The braces are never closed; what counts is that the reader comes back with a message.
  std::string text = "Seq-loc ::= ";
  for (int i = 0; i < 100000; ++i) text += "mix {\n";
  EXPECT_FALSE(Location(SeqLocAsnRead, text));
  EXPECT_NE(messages(), "");
}

TEST_F(Locations, PackedIntervalsAreLocations) {
  Location packed(
      SeqLocAsnRead,
      "Seq-loc ::= packed-int { { from 1 , to 2 , id kx 5 } , { from 4 , to 9 , id kx 5 } }");
  // The packed location's data is itself a chain of SeqLoc nodes, one per interval.
  const auto* second = record_of<SeqLoc>(packed.get())->next;
  EXPECT_EQ(second->choice, SEQLOC_INT);
  EXPECT_EQ(record_of<SeqInt>(second)->to, 9);
  const Owned<SeqLoc, SeqLocFree> copied(SeqLocCopy(packed.get()));
  EXPECT_EQ(text_of(copied.get(), SeqLocAsnWrite), text_of(packed.get(), SeqLocAsnWrite));
}

TEST_F(Locations, LabelsNameTypeAndContent) {
  Id id(SeqIdAsnRead, "Seq-id ::= local id 5");
  const auto label = [&](uint8_t kind) {
    return label_text(
        [&](char* buffer, int16_t size) { return SeqIdLabel(id.get(), buffer, size, kind); });
  };
  // Kind 0 gives the type, 1 the content and 2 both. The number after the slash is the count
  // returned: 5 + 2 + 5 = 12 for the last.
  EXPECT_EQ(label(0), "SeqID/5");
  EXPECT_EQ(label(1), "lcl|5/5");
  EXPECT_EQ(label(2), "SeqID: lcl|5/12");
}

TEST_F(Locations, DefinitionLinesAlwaysTellTheirTaxon) {
  const Owned<QuorlDefLine, QuorlDefLineFree> line(QuorlDefLineNew());
  EXPECT_EQ(text_of(line.get(), QuorlDefLineAsnWrite),
            "Quorl-def-line ::= { seqid { } , taxid 0 }");
  Parsed<QuorlDefLine, QuorlDefLineSetFree> set(QuorlDefLineSetAsnRead,
                                                "Quorl-def-line-set ::= { { title \"a\" , seqid { "
                                                "kx 1 , kx 2 } , memberships { 5 , 1 } } , { "
                                                "title \"b\" , seqid { } } }");
  EXPECT_EQ(set->memberships->next->data.int_value, 1);
  EXPECT_EQ(set->seqid->next->data.int_value, 2);
  EXPECT_STREQ(set->next->title, "b");
  EXPECT_FALSE(set->next->seqid);
}

}  // namespace
}  // namespace quorl
