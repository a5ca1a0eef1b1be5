/*
 * Reads a stream that mixes ASN.1 text and FASTA, one record a call, and checks what kind each
 * record is. A successful read also gives an entity number, by which the test frees the record.
 * Text that fits no known type gives a null record and a posted message, caught by a
 * CollectedPosts object that is set up before the read.
 */
#include "seqaccess/fasta/any_reader.h"

#include <gtest/gtest.h>

#include <string>

#include "objects/annotation.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

TEST(AnyReader, ReadsOneRecordAfterTheOther) {
  SeqEntryLoad();
  const std::string entry =
      "Seq-entry ::= seq { id { local str \"asn\" }, inst { repr raw, mol dna, length 4, seq-data "
      "iupacna \"ACGT\" } }\n";
  const std::string text = entry + "\n" + entry + "Seq-annot ::= { data ftable { } }\n" +
                           ">dna title\nACGTNN\nACGT\n>protein\nMKWVTFISLL\n\n";
  std::FILE* file = std::tmpfile();
  std::fputs(text.c_str(), file);
  std::rewind(file);
  std::string read;
  std::vector<long> places;
  while (true) {
    // Noted before each read, so places[4] is where the fifth record, the protein, is read from;
    // the last entry belongs to the read that finds nothing.
    places.push_back(std::ftell(file));
    const AnyRecord found = ReadAsnFastaOrFlatFile(file, {.parse_ids = true});
    if (!found.record) break;
    EXPECT_NE(found.entity, 0);
    if (found.type == OBJ_SEQENTRY) {
      const auto* sequence = record_of<Bioseq>(static_cast<SeqEntry*>(found.record));
      read += seqid_text(sequence->id, SEQID_TEXT_FASTA_SHORT) + ":" +
              std::to_string(sequence->length) + (sequence->mol == MOL_AA ? "aa " : " ");
    } else {
      read += "type " + std::to_string(found.type) + " ";
    }
    ObjMgrFreeByEntityID(found.entity);
  }
  // The dna has ten letters because its two lines, of six and four, are joined; the empty line
  // between the entries yields no record.
  EXPECT_EQ(read, "lcl|asn:4 lcl|asn:4 type 5 lcl|dna:10 lcl|protein:10aa ");

  // What was read can be found again by its place.
  std::fseek(file, places[4], SEEK_SET);
  const AnyRecord again = ReadAsnFastaOrFlatFile(file, {});
  ASSERT_TRUE(again.record);
  EXPECT_EQ(record_of<Bioseq>(static_cast<SeqEntry*>(again.record))->mol, MOL_AA);
  ObjMgrFreeByEntityID(again.entity);
  std::fclose(file);

  const CollectedPosts posts;
  std::FILE* unknown = std::tmpfile();
  std::fputs("No-such-type ::= { }", unknown);
  std::rewind(unknown);
  EXPECT_EQ(ReadAsnFastaOrFlatFile(unknown, {}).record, nullptr);
  EXPECT_EQ(CollectedPosts::lines(), "Can't read ASN.1 type [No-such-type]\n");
  std::fclose(unknown);
}

TEST_F(InTestDirectory, AFileOfOneRecordMayBeginWithAnything) {
  SeqEntryLoad();
  write("features.asn", "made by hand\nSeq-annot ::= { data ftable { } }\n");
  write("plain.txt", "nothing of ours");
  // The leading line that fits no type is passed over on the way to the Seq-annot.
  const AnyRecord found = ObjMgrGenericAsnTextFileRead("features.asn");
  EXPECT_EQ(found.type, OBJ_SEQANNOT);
  // The record is registered under the very number that came back with it.
  EXPECT_EQ(ObjMgrGetEntityIDForPointer(found.record), found.entity);
  ObjMgrFreeByEntityID(found.entity);
  const CollectedPosts posts;
  EXPECT_EQ(ObjMgrGenericAsnTextFileRead("plain.txt").record, nullptr);
  EXPECT_EQ(CollectedPosts::lines(), "Don't know how to read file [plain.txt]\n");
}

}  // namespace
}  // namespace quorl
