/*
 * Writes small sequences as FASTA and compares the bytes with text spelled out by hand. The
 * records are built in memory, and the output goes either through printed(), which hands the
 * writer an open file and gives back what was written, or into a byte store. Line breaking, failed
 * writes, coding regions with their translations, and the choice and naming of the members of an
 * entry are covered in turn.
 */
#include "seqaccess/fasta/fasta_stream.h"

#include <gtest/gtest.h>

#include "objects/descriptor.h"
#include "runtime/files/printed.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

TEST(FastaStream, BreaksResiduesAsItIsTold) {
  const std::string letters = "AACCGGTTACGTACGTACGTACGTA";
  const OwnedEntry entry = make_sequence("lcl|a", letters);
  // Blocks start afresh on each line, so 10 residues in blocks of 4 give "AACC GGTT AC". A blank
  // line stands between groups of lines but not after the last one, and a line length of 0 keeps
  // all 25 residues on one line.
  struct {
    FastaLayout layout;
    const char* text;
  } const cases[] = {
      {{.line_length = 10, .definition_line = false}, "AACCGGTTAC\nGTACGTACGT\nACGTA\n"},
      {{.line_length = 10, .block_length = 4, .definition_line = false},
       "AACC GGTT AC\nGTAC GTAC GT\nACGT A\n"},
      {{.line_length = 5, .group_length = 2, .definition_line = false},
       "AACCG\nGTTAC\n\nGTACG\nTACGT\n\nACGTA\n"},
      {{.line_length = 0, .block_length = 20, .definition_line = false},
       "AACCGGTTACGTACGTACGT ACGTA\n"},
  };
  for (const auto& one : cases) {
    int32_t count = 0;
    EXPECT_EQ(printed([&](std::FILE* file) {
                count = BioseqFastaStream(sequence_of(entry), file, one.layout);
              }),
              one.text);
    // Only residues are counted: 25 in each case, whatever spaces and line ends go between them.
    EXPECT_EQ(count, int32_t(letters.size()));
    const Owned<ByteStore, Qel_BSFree> store(Qel_BSNew(0));
    BioseqFastaMemStream(sequence_of(entry), store.get(), one.layout);
    EXPECT_EQ(std::string(store->content.begin(), store->content.end()), one.text);
  }
  // Places 0 to 5 hold AACCGG, which the minus strand reads as CCGGTT. No definition line comes
  // with a location, though the layout is the default one.
  const OwnedLocation part(interval("lcl|a", 0, 5, STRAND_MINUS));
  EXPECT_EQ(printed([&](std::FILE* file) { SeqLocFastaStream(part.get(), file, {}); }), "CCGGTT\n");
}

TEST(FastaStream, TakesPlainResiduesAndLeavesOutTheFirst) {
  const Owned<ByteStore, Qel_BSFree> store(Qel_BSNew(0));
  // The last argument leaves out the M, so the store starts with K, yet the returned count of 5
  // still includes it.
  const int32_t count = BioseqFastaStreamInternal({.text = "MKVLA"}, {.store = store.get()},
                                                  {.line_length = 3}, FastaIds::own, 1);
  EXPECT_EQ(count, 5);
  EXPECT_EQ(std::string(store->content.begin(), store->content.end()), "KVL\nA\n");
}

TEST(FastaStream, AFullDiskIsAFailure) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(100000, 'A'));
  // Writes to /dev/full fail for want of space. The 100000 residues are more than a usual stdio
  // buffer holds, so the failure shows before the file is closed.
  std::FILE* full = std::fopen("/dev/full", "w");
  ASSERT_TRUE(full);
  EXPECT_LT(BioseqFastaStream(sequence_of(entry), full, {}), 0);
  fclose(full);
}

TEST(FastaStream, WritesCodingRegionsAndWhatTheyCodeFor) {
  AnnotatedRecord record(40);
  auto* data = static_cast<ByteStore*>(record.dna->seq_data);
  const std::string letters = "GGATGAAACTTTAA";
  std::ranges::copy(letters, data->content.begin());
  record.gene(interval("lcl|dna", 0, 20), "catA");
  auto* region = CdRegionNew();
  // Frame 3 skips the two bases GG and leaves ATG AAA CTT TAA, which translates to MKL with the
  // stop left off.
  region->frame = 3;
  SeqFeat* coding =
      AnnotatedRecord::add(record.dna, SEQFEAT_CDREGION, region, interval("lcl|dna", 0, 13));
  SetSeqLocPartial(coding->location, true, false);
  const std::string title = "[gene=catA] [protein=CDS] [frame=3] [partial=5'] [location=<1..14]\n";
  const std::string cds = printed([&](std::FILE* file) { CdRegionFastaStream(coding, file, {}); });
  EXPECT_EQ(cds, ">lcl|dna_cds_2 " + title + "ATGAAACTTTAA\n");
  const std::string protein =
      printed([&](std::FILE* file) { TranslationFastaStream(coding, file, {}); });
  EXPECT_EQ(protein, ">lcl|dna_prt_2 " + title + "MKL\n");
}

TEST(FastaStream, WritesTheSequencesOfAnEntryThatAreWanted) {
  AnnotatedRecord record(4);
  Bioseq* protein = record.add_sequence("lcl|prot", 3, false);
  SeqDescrAddPointer(&protein->descr, DESCR_TITLE, Qel_StringSave("a > b"));
  SeqEntry* top = record.top();
  // The residues are those of the protein, but the name is taken from the nucleotide of its set.
  // The ">" within the title becomes "_", so that it can't be taken for the start of a record.
  EXPECT_EQ(printed([&](std::FILE* file) {
              BioseqFastaStreamEx(protein, file, {}, FastaIds::of_nucleotide);
            }),
            ">lcl|dna a _ b\nAAA\n");
  EXPECT_EQ(printed([&](std::FILE* file) { SeqEntryFastaStream(top, file, {}, {}); }),
            ">lcl|dna No definition line found\nAAAA\n>lcl|prot a _ b\nAAA\n");
  EXPECT_EQ(printed([&](std::FILE* file) {
              SeqEntryFastaStreamEx(top, file, {}, {.nucleotides = false}, FastaIds::of_nucleotide);
            }),
            ">lcl|dna a _ b\nAAA\n");

  // With a second protein, the name is no longer the one of a single product.
  record.add_sequence("lcl|more", 2, false);
  // With two proteins in the set, of_nucleotide falls back to the protein's own name, while
  // of_nucleotide_in_any_set still takes lcl|dna.
  for (const FastaIds ids : {FastaIds::of_nucleotide, FastaIds::of_nucleotide_in_any_set}) {
    const std::string text = printed([&](std::FILE* file) {
      SeqEntryFastaStreamEx(top, file, {}, {.nucleotides = false}, ids);
    });
    const bool in_any_set = ids == FastaIds::of_nucleotide_in_any_set;
    EXPECT_TRUE(text.starts_with(in_any_set ? ">lcl|dna a _ b" : ">lcl|prot a _ b")) << text;
  }
}

}  // namespace
}  // namespace quorl
