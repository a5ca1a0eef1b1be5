/*
 * Checks how sequences, their descriptors and their numberings are read, labelled and written.
 * Most tests build a text, read it into a record that frees itself, and compare members, labels or
 * the text written again. Others change a record in memory, or put options on the output stream,
 * to see what the writer leaves out or adds.
 */
#include "objects/sequence.h"

#include <cstdio>

#include "objects/annotation.h"
#include "objects/codec/selection.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "runtime/files/files.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

using Sequences = RecordTest;
using Sequence = Parsed<Bioseq, BioseqFree>;

// Wraps the instance in a complete sequence, with single blanks between tokens so that the result
// can be compared with text_of. Anything in before must end with its own comma and blank, because
// inst follows at once.
std::string bioseq(const std::string& instance, const std::string& before = "") {
  return "Bioseq ::= { id { kx 5 } , " + before + "inst { " + instance + " } }";
}
// Works only while the residues are held as a ByteStore; the untyped pointer gives no warning
// otherwise.
std::string letters(const void* residues) {
  const auto& bytes = static_cast<const ByteStore*>(residues)->content;
  return std::string(bytes.begin(), bytes.end());
}

TEST_F(Sequences, ANewSequenceIsLinearAndOfUnknownLength) {
  Owned<Bioseq, BioseqFree> bsp(BioseqNew());
  EXPECT_EQ(text_of(bsp.get(), BioseqAsnWrite),
            "Bioseq ::= { id { } , inst { repr not-set , mol not-set } }");
  // Zero length and an unset topology are values of their own, not the marks for "unknown" and
  // "linear" that a new sequence holds, so both are now written.
  bsp->topology = TOPOLOGY_NOT_SET;
  bsp->length = 0;
  EXPECT_EQ(
      text_of(bsp.get(), BioseqAsnWrite),
      "Bioseq ::= { id { } , inst { repr not-set , mol not-set , length 0 , topology not-set } }");
}

TEST_F(Sequences, TypedResiduesLoseBlanksAndLineEnds) {
  const std::string text =
      bioseq("repr raw , mol aa , length 8 , seq-data zorveaa \"MK VL*\nAC-DE\"");
  Sequence from_memory(BioseqAsnRead, text);
  // From memory only the line end is dropped, and the blank, star and hyphen stay. The same text
  // read from a file, below, keeps just its 8 letters, which agrees with the stated length.
  EXPECT_EQ(letters(from_memory->seq_data), "MK VL*AC-DE");

  const std::string path = Qel_TmpNam();
  std::FILE* file = std::fopen(path.c_str(), "w");
  std::fputs(text.c_str(), file);
  std::fclose(file);
  AsnIo* in = AsnIoOpen(path.c_str(), "r");
  const Owned<Bioseq, BioseqFree> from_file(BioseqAsnRead(in, nullptr));
  AsnIoClose(in);
  Qel_FileRemove(path.c_str());
  EXPECT_EQ(letters(from_file->seq_data), "MKVLACDE");
}

TEST_F(Sequences, XmlShowsPackedResiduesAsLetters) {
  // Each residue takes two bits: 1B is 00 01 10 11, which gives A, C, G, T, and the first two bits
  // of the next byte give the fifth letter, A. The length of 5 keeps the remaining six bits from
  // being shown as residues.
  Sequence bsp(BioseqAsnRead, bioseq("repr raw , mol dna , length 5 , seq-data zorv2na '1B00'H"));
  const std::string xml =
      written_by([&](AsnIo* out) { return BioseqAsnWrite(bsp.get(), out, nullptr); }, "wx");
  EXPECT_NE(xml.find("<IUPACna>ACGTA</IUPACna>"), std::string::npos) << xml;
  // Writing letters must not convert the record itself.
  EXPECT_EQ(bsp->seq_data_type, SEQCODE_ZORV2NA);
}

TEST_F(Sequences, AnEmptyDeltaExtensionIsRefused) {
  EXPECT_FALSE(Sequence(BioseqAsnRead, bioseq("repr delta , mol dna , length 5 , ext delta { }")));
  EXPECT_EQ(messages(), "Empty SET OF Delta-seq.  line 1\n");
}

TEST_F(Sequences, EmptyDescriptorsAreRefusedWithAWord) {
  EXPECT_FALSE(Sequence(BioseqAsnRead,
                        "Bioseq ::= { id { local str \"a\" } , descr { } , "
                        "inst { repr virtual , mol dna , length 5 } }"));
  EXPECT_EQ(messages(), "descr is an empty list. line 1\n");
}

// It could not be read again.
TEST_F(Sequences, AnExtensionThatEditsHaveEmptiedIsNotWritten) {
  Sequence bsp(BioseqAsnRead,
               bioseq("repr map , mol dna , length 5 , ext map { { data comment NULL , "
                      "location whole kx 5 } }"));
  ASSERT_TRUE(bsp);
  // Storing the result of SeqFeatFree keeps the sequence from holding on to the freed feature,
  // which the writer and BioseqFree would otherwise reach. The representation stays map; just the
  // extension disappears from the text.
  bsp->seq_ext = SeqFeatFree(static_cast<SeqFeat*>(bsp->seq_ext));
  EXPECT_EQ(text_of(bsp.get(), BioseqAsnWrite), bioseq("repr map , mol dna , length 5"));
}

TEST_F(Sequences, LabelsSummariseTheSequence) {
  Sequence bsp(BioseqAsnRead,
               "Bioseq ::= { id { local str \"a\" } , inst { repr raw , mol dna , length 1200 } }");
  const auto label = [&](uint8_t kind, int16_t size = 200) {
    return label_text(
        [&](char* buffer, int16_t room) { return BioseqLabel(bsp.get(), buffer, room, kind); },
        size);
  };
  // The number after the slash is the count returned. With room for 6, the label is cut to 5
  // characters and the end of the string, and ">" marks the cut. Kind 2 joins the other two: 5 + 2
  // + 18 = 25.
  EXPECT_EQ(label(0), "raw, dna len= 1200/18");
  EXPECT_EQ(label(0, 6), "raw,>/5");
  EXPECT_EQ(label(1), "lcl|a/5");
  EXPECT_EQ(label(2), "lcl|a: raw, dna len= 1200/25");
}

// Descriptors and features that wait on the stream go into the first record that can take them.
TEST_F(Sequences, WaitingDescriptorsAndFeaturesAreWrittenOnce) {
  Sequence bsp(BioseqAsnRead, bioseq("repr raw , mol dna"));
  Parsed<SeqDescr, SeqDescFree> title(SeqDescAsnRead, "Seqdesc ::= title \"extra\"");
  Parsed<SeqFeat, SeqFeatFree> feature(SeqFeatAsnRead,
                                       "Seq-feat ::= { data comment NULL , location null NULL }");
  // These nodes are on the stack and borrow records that title and feature own, so the writer must
  // free neither.
  ValNode titles{.choice = 0, .extended = 0, .data = {title.get()}, .next = nullptr};
  ValNode features{.choice = 0, .extended = 0, .data = {feature.get()}, .next = nullptr};

  const std::string twice = written_by([&](AsnIo* out) {
    AsnIoOptionNew(out, kSequenceOptions, kExtraDescriptors, {&titles}, nullptr);
    AsnIoOptionNew(out, kSequenceOptions, kExtraFeatures, {&features}, nullptr);
    // Both records go to one stream and the options are set only once. The first record takes the
    // title into descr and the feature into a new annot; the second must come out without them.
    const bool first = BioseqAsnWrite(bsp.get(), out, nullptr);
    AsnIoReset(out);
    return first && BioseqAsnWrite(bsp.get(), out, nullptr);
  });
  EXPECT_EQ(one_line(twice),
            "Bioseq ::= { id { kx 5 } , descr { title \"extra\" } , inst { repr raw , mol dna } , "
            "annot { { data ftable { { data comment NULL , location null NULL } } } } } "
            "Bioseq ::= { id { kx 5 } , inst { repr raw , mol dna } }");
}

TEST_F(Sequences, ReferencesWithoutAlignmentAreNumberings) {
  // A reference may lack its alignment even when its type is aligns. The last text has one with an
  // empty dendiag list, which must come back as empty braces.
  for (const char* text :
       {"Numbering ::= ref { type sources }", "Numbering ::= ref { type aligns }",
        "Numbering ::= ref { type not-set }",
        "Numbering ::= ref { type not-set , aligns { type diags , segs dendiag { } } }"}) {
    Parsed<Numbering, NumberingFree> numbering(NumberingAsnRead, text);
    EXPECT_EQ(text_of(numbering.get(), NumberingAsnWrite), text);
  }
}

TEST_F(Sequences, RawCitationTextsAreStrings) {
  const char* text =
      "Pubdesc ::= { pub { phuid 5 } , seq-raw \"as \"\"typed\"\"\" , align-group 3 }";
  Parsed<Pubdesc, PubdescFree> description(PubdescAsnRead, text);
  // A doubled quote in the text is a single one in memory, and is doubled again on writing.
  EXPECT_STREQ(description->seq_raw, "as \"typed\"");
  EXPECT_EQ(text_of(description.get(), PubdescAsnWrite), text);
}

TEST_F(Sequences, DescriptorsAreLabelledByContent) {
  const struct {
    const char *descriptor, *label;
  } kCases[] = {
      {"title \"a protein\"", "Title: a protein"},
      {"modif { dna , complete }", "Modifier: dna,complete"},
      {"molinfo { biomol mRNA , tech est , techexp \"x\" }", "MolInfo: mRNA, est, x"},
      {"dbxref { db \"taxon\" , tag id 9606 }", "DbXref: taxon: 9606"},
      {"create-date std { year 2009 , month 1 , day 5 }", "CreateDate: Jan 5, 2009"},
      {"source { org { common \"man\" } }", "BioSrc: man"},
      {"pub { pub { phuid 12 } }", "Pub: QEL12"},
      {"user { type str \"Kind\" , data { } }", "UserObj: Kind"},
  };
  for (const auto& c : kCases) {
    Parsed<SeqDescr, SeqDescFree> descriptor(SeqDescAsnRead,
                                             std::string("Seqdesc ::= ") + c.descriptor);
    // Kind 2 asks for type and content together. The count must equal the label's length, so
    // "Title: a protein" is expected with "/16".
    EXPECT_TRUE(index_of(descriptor.get()));
    EXPECT_EQ(label_text([&](char* buffer, int16_t size) {
                return SeqDescLabel(descriptor.get(), buffer, size, 2);
              }),
              std::string(c.label) + "/" + std::to_string(std::string(c.label).size()));
  }
}

}  // namespace
}  // namespace quorl
