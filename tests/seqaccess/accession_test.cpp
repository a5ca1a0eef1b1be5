/*
 * Checks how an accession is recognised from its letters and digits and turned into a sequence id.
 * A table pairs texts with the class and the id expected; later tests ask whether a text names a
 * nucleotide or a protein, and follow the version after the dot. Where the shape leaves doubt, the
 * options decide, and with fetching on, a sequence made by the test itself settles the matter.
 * Those sequences are found by id, so how long each OwnedEntry lives is part of the test.
 */
#include <gtest/gtest.h>

#include "seqaccess/ids/accession_class.h"
#include "seqaccess/ids/accession_ids.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Class 0 means the text was not recognised, yet an id is still made for it. The id keeps the
// text's own case, as in u12345, but a structure's chain is raised: 1ABC|b gives chain B. N and
// five digits go by number, so N00060, N18624 and N25000 fall in three classes and N00071 in none.
TEST(Accessions, AreToldByTheirShapeAndPrefix) {
  struct {
    const char* text;
    uint32_t accession_class;
    const char* id;  // that SeqIdFromAccessionDotVersion makes
  } const cases[] = {
      {"X12345", 20, "emb|X12345|"},
      {"u12345", 9, "vq|u12345|"},
      {"E12345", 29, "dbj|E12345|"},
      {"AB123456", 27, "dbj|AB123456|"},
      {"GU123456", 10, "vq|GU123456|"},
      {"AAA12345", 4, "vq|AAA12345|"},
      {"CAB12345", 5, "emb|CAB12345|"},
      {"HAB12345", 49, "tpv|HAB12345|"},
      {"IAB12345", 41, "vq|IAB12345|"},
      {"NM_000001", 34, "tvl|NM_000001|"},
      {"NP_000001", 33, "tvl|NP_000001|"},
      {"XP_000001234", 38, "tvl|XP_000001234|"},
      {"ZP_12345678", 38, "tvl|ZP_12345678|"},
      {"QQ_123456", 43 | ACCN_UNASSIGNED, "tvl|QQ_123456|"},
      {"AAAA01000001", 54, "vq|AAAA01000001|"},
      {"CAAA0100000123", 56, "emb|CAAA0100000123|"},
      {"NZ_AAAA01000001", 69, "tvl|NZ_AAAA01000001|"},
      {"1ABC", ACCN_STRUCTURE, "pdb|1ABC| "},
      {"1ABC|b", ACCN_STRUCTURE, "pdb|1ABC|B"},
      {"P12345", 3, "sp|P12345|"},
      {"A1BCD2", 3, "sp|A1BCD2|"},
      {"N00060", 25, "emb|N00060|"},
      {"N18624", 18, "vq|N18624|"},
      {"N25000", 9, "vq|N25000|"},
      {"QQ12345X", 42, "vq|QQ12345X|"},  // no known prefix: the rest isn't looked at
      {"AH123456", 17 | ACCN_UNASSIGNED, "vq|AH123456|"},
      // No accessions: a guess.
      {"AF12345X", 0, "vq|AF12345X|"},
      {"N00071", 0, "vq|N00071|"},
      {"N00000", 0, "vq|N00000|"},
      {"O1234X", 0, "vq|O1234X|"},
      {"NM_00001", 0, "vq|NM_00001|"},
      {"EAAA01000001", 0, "vq|EAAA01000001|"},
      {"X1234567890123456789", 0, "vq|X1234567890123456789|"},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.text);
    EXPECT_EQ(WHICH_db_accession(one.text), one.accession_class);
    const OwnedId id(SeqIdFromAccessionDotVersion(one.text));
    EXPECT_EQ(seqid_text(id.get(), SEQID_TEXT_FASTA_SHORT), one.id);
  }
  EXPECT_EQ(WHICH_db_accession(nullptr), 0u);
}

TEST(Accessions, NameNucleotidesOrProteinsOrNobodyKnows) {
  for (const char* text : {"X12345", "NM_000001", "1ABC", "QQ123456"}) {
    EXPECT_TRUE(IS_ntdb_accession(text) && !IS_protdb_accession(text)) << text;
  }
  for (const char* text : {"P12345", "AAA12345", "NP_000001", "ZP_12345678", "GAA12345"}) {
    EXPECT_TRUE(!IS_ntdb_accession(text) && IS_protdb_accession(text)) << text;
  }
  // Both questions answer no here, so a no to one is not a yes to the other. QQ_123456 and
  // AH123456 are the two whose class carries ACCN_UNASSIGNED in the table above.
  for (const char* text : {"QQ_123456", "AH123456", "", "hello"}) {
    EXPECT_TRUE(!IS_ntdb_accession(text) && !IS_protdb_accession(text)) << text;
  }
}

TEST(Accessions, KeepTheirVersions) {
  OwnedId id(SeqIdFromAccessionDotVersion("X12345.2"));
  EXPECT_EQ(text_id(id.get())->version, 2);
  id.reset(SeqIdFromAccessionDotVersion("X12345"));
  EXPECT_EQ(text_id(id.get())->version, kNoVersion);
  // A version of eight nines is not taken and reads like a missing one.
  id.reset(SeqIdFromAccessionDotVersion("X12345.99999999"));
  EXPECT_EQ(text_id(id.get())->version, kNoVersion);
  const AccessionParts parts = ExtractAccession("(X12345.1)");
  EXPECT_EQ(parts.accession, "X12345");
  // The opening bracket is dropped, but the closing one stays with the version.
  EXPECT_EQ(parts.version, "1)");
}

// "S1234" may be anything; the sequence knows.
TEST(Accessions, OfDoubtfulShapeAreSettledByTheSequence) {
  const auto text_of = [](const AccessionOptions& options, const char* text = "S1234") {
    const OwnedId id(SeqIdFromAccessionEx(text, kNoVersion, options));
    return id ? seqid_text(id.get(), SEQID_TEXT_FASTA_SHORT) : "none";
  };
  EXPECT_EQ(text_of({.guess = false}), "none");
  EXPECT_EQ(text_of({.pir_check = true}), "vq|S1234|");
  // S1234 goes into the name field here, and X12345 below into the accession field.
  EXPECT_EQ(text_of({.pir_check = true, .pir_default = false}), "pir||S1234");
  EXPECT_EQ(text_of({.pir_check = true, .pir_default = false}, "X12345"), "pir|X12345|");
  const AccessionOptions look = {.pir_check = true, .fetch = true};
  EXPECT_EQ(text_of(look), "vq|S1234|");
  EXPECT_EQ(text_of(look, "X12345"), "emb|X12345|");
  {
    // Lives only in this block, so that the nucleotide below is the one S1234 left to find.
    const OwnedEntry protein = make_sequence("pir||S1234", "MKV", false);
    EXPECT_EQ(text_of(look), "pir||S1234");
  }
  const OwnedEntry nucleotide = make_sequence("emb|S1234|", "ACGT");
  EXPECT_EQ(text_of({.fetch = true}), "emb|S1234|");
}

TEST(IdentifierLists, ComeFromLocationsAndTheirSequences) {
  const OwnedEntry entry = make_sequence("lcl|a|vq|X1.1|", "ACGT");
  const OwnedLocation mix = several(SEQLOC_MIX, interval("lcl|a", 0, 1), interval("lcl|b", 0, 1));
  mix->next = interval("lcl|a", 2, 3);
  const OwnedId a = parse_id("lcl|a"), b = parse_id("lcl|b"), c = parse_id("lcl|c");
  EXPECT_TRUE(SeqIdInSeqLocList(b.get(), mix.get()));
  EXPECT_FALSE(SeqIdInSeqLocList(c.get(), mix.get()));
  OwnedId list(SeqIdListfromSeqLoc(mix.get()));
  EXPECT_EQ(seqid_text(list.get(), SEQID_TEXT_FASTA_ALL), "lcl|a");
  SeqId* more = list.release();
  list.reset(AddSeqId(&more, b.get()));
  const OwnedId best(SeqIdDupBestList(list.get()));
  // lcl|a is replaced by vq|X1.1, the other id of its sequence; lcl|b has no sequence and stays as
  // it is.
  EXPECT_EQ(seqid_text(best.get(), SEQID_TEXT_FASTA_ALL), "vq|X1.1||lcl|b");
  // The second location hangs on `next`, outside the mix, and is detached and freed apart from it.
  SeqLocFree(std::exchange(mix->next, nullptr));
}

}  // namespace
}  // namespace quorl
