/*
 * Checks the reduced form of a sequence record, read from ASN.1 text into names, a title and
 * letters. The helper reads it directly, while another test goes through the type registered with
 * the object manager, which must also free the record.
 */
#include "seqaccess/records/simple_seq.h"

#include <gtest/gtest.h>

#include "objmgr/types_procs.h"
#include "runtime/asn/stream.h"
#include "runtime/files/printed.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// The text is taken by value because the memory stream gets a pointer to it that may be written
// through; it must outlive the stream. A record that cannot be reduced gives an empty result.
std::optional<SimpleSeq> read(std::string text) {
  SeqEntryLoad();
  AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
  std::optional<SimpleSeq> simple = SimpleSeqAsnRead(in->stream);
  AsnIoMemClose(in);
  return simple;
}

TEST(SimpleSequences, HaveNamesTitleAndLetters) {
  const auto simple = read(
      "Bioseq ::= { id { mardeck { name \"ABC\" , accession \"X1\" } , kxbbsq 5 , local str \"a\" "
      "} , "
      "descr { title \"first\" , title \"second\" } , "
      "inst { repr raw , mol dna , length 5 , seq-data zorv2na '1B00'H } }");
  ASSERT_TRUE(simple);
  // One id with a name and an accession gives two names, whereas the local id gives none.
  EXPECT_EQ(simple->ids, (std::vector<std::string>{"mardeck_ABC", "mardeck_X1", "kxbbsq_5"}));
  // The short form has a single header with one name and the first title. The bytes 1B 00 hold
  // room for eight bases, and the length 5 cuts them to ACGTA.
  EXPECT_EQ(printed([&](std::FILE* file) { SimpleSeqPrint(*simple, file, true); }),
            ">kxbbsq_5 first\nACGTA\n");
  EXPECT_EQ(printed([&](std::FILE* file) { SimpleSeqPrint(*simple, file, false); }),
            "mardeck_ABC\nmardeck_X1\nkxbbsq_5\nfirst\nACGTA\n");
}

TEST(SimpleSequences, AreRecordsOfTheObjectManager) {
  ASSERT_TRUE(AllAsnLoad());
  const ObjMgrType* type = ObjMgrTypeFind(nullptr, OBJ_FASTA, nullptr, nullptr);
  // The pointer is used below, so the test stops here if the type is not registered.
  ASSERT_TRUE(type);
  EXPECT_STREQ(type->name, "Simple Sequence");
  EXPECT_EQ(ObjMgrTypeFind(nullptr, 0, "Bioseq", nullptr)->datatype, OBJ_BIOSEQ)
      << "whose ASN.1 name they share";

  std::string text =
      "Bioseq ::= { id { kxbbsq 5 } , inst { repr raw , mol aa , length 3 , "
      "seq-data iupacaa \"K*-\" } }";
  AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
  void* record = type->asnread(in->stream, nullptr);
  AsnIoMemClose(in);
  ASSERT_TRUE(record);
  EXPECT_EQ(static_cast<SimpleSeq*>(record)->residues, "K*-") << "letters stay as they are";
  ObjMgrFree(OBJ_FASTA, record);
}

TEST(SimpleSequences, AreNotPutTogetherFromOthers) {
  // A segmented sequence has no letters of its own, just references to others, so reading gives no
  // value.
  EXPECT_FALSE(
      read("Bioseq ::= { id { local str \"a\" } , inst { repr seg , mol dna , length 5 , "
           "ext seg { whole local str \"b\" } } }"));
}

}  // namespace
}  // namespace quorl
