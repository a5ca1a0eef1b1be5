// Records that contradict themselves, as files with a flipped bit hold them.
#include <gtest/gtest.h>

#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/printed.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/product_mapping.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/codon_display.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/records/turn_sequence.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqaccess/titles/title.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Pairs six representations with four kinds of extension, 24 records in all, of which just one
// agrees with itself. The others must go through linking, gathering, packing and printing without
// harm.
TEST(DamagedRecords, MayBeBuiltOfSomethingElseThanTheySay) {
  ErrSetMessageLevel(SEV_MAX);
  const char* extensions[] = {
      "seg { whole local str \"x\" }", "ref feat local str \"x\"",
      "map { { data gene { locus \"x\" } , location whole local str \"x\" } }",
      "delta { literal { length 8 , seq-data iupacna \"ACGTACGT\" } }"};
  for (const char* repr : {"raw", "seg", "ref", "map", "delta", "other"}) {
    for (const char* extension : extensions) {
      SCOPED_TRACE(std::string(repr) + " with " + extension);
      const std::string text =
          std::string("Seq-entry ::= seq { id { local str \"y\" } , inst { repr ") + repr +
          " , mol dna , length 8 , ext " + extension + " } }";
      // The stream reads from the memory of text, so it is closed before text goes away.
      AsnIoMem* memory = AsnIoMemOpen("r", text.data(), text.size());
      const OwnedEntry entry(SeqEntryAsnRead(memory->stream, nullptr));
      AsnIoMemClose(memory);
      ASSERT_TRUE(entry);
      SeqMgrLinkSeqEntry(entry.get(), 0, nullptr);
      Bioseq* sequence = sequence_of(entry);

      int items = 0;
      // The callback cannot capture, so it counts through the user pointer. Its value is true at
      // each item, which lets the gathering go on.
      GatherObjectsInEntity(
          ObjMgrGetEntityIDForChoice(entry.get()), 0, nullptr,
          [](const VisitedItem* item) { return ++*static_cast<int*>(item->user_data) > 0; }, &items,
          nullptr);
      EXPECT_GT(items, 0);
      EXPECT_GE(BioseqGetSegLens(sequence, nullptr), 0);
      // The outcome of these two calls is left open; what matters is that the later checks still
      // work on the record afterwards.
      BioseqPack(sequence);
      SpreadGapsInDeltaSeq(sequence);
      EXPECT_NE(definition_line(sequence, {}), "");
      // The record has no sequence of this name, hence -1 for an offset that does not exist.
      const OwnedLocation elsewhere(interval("lcl|z", 3, 5));
      EXPECT_EQ(GetOffsetInBioseq(elsewhere.get(), sequence, OFFSET_LEFT_END), -1);
      const std::string fasta = printed(
          [&](std::FILE* file) { SeqEntrysToFasta(entry.get(), file, true, FASTA_EXPANDED); });
      // Letters are expected in the FASTA just when the record says delta and holds a delta. In
      // the other 23 cases they must stay out, even where a delta extension holds them.
      const bool is_whole =
          std::string(repr) == "delta" && std::string(extension).starts_with(repr);
      EXPECT_EQ(fasta.find("ACGTACGT") != fasta.npos, is_whole) << fasta;
    }
  }
}

// Reads one sequence from the text inside its inst braces. The caller owns the entry and must keep
// it while using the sequence in it.
OwnedEntry read_sequence(const std::string& instance) {
  const std::string text =
      "Seq-entry ::= seq { id { local str \"y\" } , inst { " + instance + " } }";
  AsnIoMem* memory = AsnIoMemOpen("r", text.data(), text.size());
  OwnedEntry entry(SeqEntryAsnRead(memory->stream, nullptr));
  AsnIoMemClose(memory);
  return entry;
}

// A length below zero is read as -1, for unknown. The value here is the smallest of 32 bits, whose
// negative does not fit into the type.
TEST(DamagedRecords, HaveNoLengthsBelowZero) {
  EXPECT_EQ(sequence_of(read_sequence("repr raw , mol dna , length -2147483648"))->length, -1)
      << "unknown";
  const std::string data = " , seq-data zorv2na '1B'H }";
  // The first literal has letters but a length of -1, so it must add nothing. The second gives
  // ACGT, which is its own reverse complement and therefore reads the same after the turn.
  const OwnedEntry delta =
      read_sequence("repr delta , mol dna , length 4 , ext delta { literal { length -1" + data +
                    " , literal { length 4" + data + " }");
  ASSERT_TRUE(delta);
  EXPECT_TRUE(BioseqRevComp(sequence_of(delta)));
  const OwnedLocation whole(whole_location(sequence_of(delta)->id));
  EXPECT_EQ(streamed_letters(whole.get(), 0), "ACGT");
}

// These sequences claim 8 residues but hold none, so their hash must come out as 0.
TEST(DamagedRecords, HaveNoEndlessResidues) {
  for (const char* repr : {"raw", "map", "virtual", "other"}) {
    const OwnedEntry empty = read_sequence(std::string("repr ") + repr + " , mol dna , length 8");
    EXPECT_EQ(BioseqHash(sequence_of(empty)), 0u) << repr;
  }
}

// Intervals that are longer than any sequence.
TEST(DamagedRecords, MayCodeForever) {
  AnnotatedRecord record(100);
  Bioseq* protein = record.add_sequence("lcl|protein", 20, false);
  // The second interval alone has INT32_MAX bases, and the ten of the first push the sum beyond 32
  // bits.
  const SeqFeat* coding =
      record.coding(joined(on_dna(0, 9), on_dna(0, INT32_MAX - 1)), "lcl|protein");
  const OwnedLocation on_protein(interval("lcl|protein", 2, 8));
  const OwnedLocation mapped(aaFeatLoc_to_dnaFeatLoc(coding, on_protein.get()));
  ASSERT_TRUE(mapped);
  // Residues 2 to 8 are seven codons, so 21 bases, however long the region claims to be.
  EXPECT_EQ(SeqLocLen(mapped.get()), 21);
  EXPECT_NE(record.index(), 0);
  EXPECT_EQ(SeqMgrGetCDSgivenProduct(protein, nullptr), coding);
}

// From INT32_MIN to 59 there are more bases than 32 bits can count, so no residue number can be
// trusted. Both directions must answer with nullptr instead of a location.
TEST(DamagedRecords, MayCodeFromLongBeforeTheirStart) {
  AnnotatedRecord record(100);
  record.add_sequence("lcl|protein", 20, false);
  const SeqFeat* coding = record.coding(on_dna(INT32_MIN, 59), "lcl|protein");
  const OwnedLocation codons(on_dna(3, 8));
  EXPECT_EQ(dnaLoc_to_aaLoc(coding, codons.get(), true, nullptr, false), nullptr);
  EXPECT_EQ(aa_to_dnaloc(coding, 1, 2), nullptr);
}

}  // namespace
}  // namespace quorl
