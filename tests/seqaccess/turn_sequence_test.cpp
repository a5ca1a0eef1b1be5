/*
 * Checks the functions that reverse and complement a sequence in place, by streaming its letters
 * before and after. Plain sequences are turned in several alphabets, deltas with their gaps, and
 * contigs through the locations they consist of. Turning twice has to give back the start, and
 * what has no complement has to be refused.
 */
#include "seqaccess/records/turn_sequence.h"

#include <gtest/gtest.h>

#include "objects/general.h"
#include "objects/residue_data.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/seq_stream.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(TurnedSequences, ReadTheSameInEveryAlphabet) {
  constexpr uint8_t kSmallest = 0;  // that holds the residues
  // The lengths vary because odd ones can't fill whole bytes when two or four residues share a
  // byte. Letters such as M, R and N stand for several bases and need a complement of their own: M
  // pairs with K, R with Y.
  for (const std::string plain : {"ACGTA", "AC", "A", "ACGTACGT", "ACGTMRNAC", "ACGTKYN"}) {
    // The unary plus turns each value into an int, as the braced list needs a single type.
    for (const int alphabet : {+SEQCODE_IUPACNA, +SEQCODE_ZORV8NA, +SEQCODE_ZORV4NA, +kSmallest}) {
      SCOPED_TRACE(plain + " in " + std::to_string(alphabet));
      const OwnedEntry entry = make_sequence("lcl|a", plain);
      Bioseq* sequence = sequence_of(entry);
      const uint32_t hash = BioseqHash(sequence);
      if (alphabet != kSmallest) {
        BioseqConvert(sequence, uint8_t(alphabet));
      } else {
        BioseqPack(sequence);
      }
      EXPECT_EQ(BioseqHash(sequence), hash);
      // Copied by value, because the calls below change the stored bytes in place.
      const ByteStore before = *static_cast<ByteStore*>(sequence->seq_data);
      ASSERT_TRUE(BioseqReverse(sequence));
      EXPECT_EQ(streamed_letters(sequence, 0), std::string(plain.rbegin(), plain.rend()));
      ASSERT_TRUE(BioseqComplement(sequence));
      // Reading the minus strand undoes the two steps: ACGTA is reversed to ATGCA, complemented to
      // TACGT, and read backwards with complements is ACGTA again.
      const OwnedLocation minus(SeqLocIntNew(0, sequence->length - 1, STRAND_MINUS, sequence->id));
      EXPECT_EQ(streamed_letters(minus.get(), 0), plain);
      ASSERT_TRUE(BioseqRevComp(sequence));
      // Compares the raw bytes, so unused bits at the end of a packed sequence have to come back
      // unchanged too.
      EXPECT_EQ(static_cast<ByteStore*>(sequence->seq_data)->content, before.content);
    }
  }
}

TEST(TurnedSequences, TurnEachPieceAndTheirOrder) {
  const OwnedEntry entry = sequence_with_gap();
  Bioseq* sequence = sequence_of(entry);
  auto* first = record_of<SeqLit>(sequence_delta_parts(sequence));
  // Makes the two pieces differ in their first letter, G against A. Otherwise the result could not
  // show that the pieces had changed places.
  static_cast<ByteStore*>(first->seq_data)->content[0] = 'G';
  ASSERT_TRUE(BioseqReverse(sequence));
  EXPECT_EQ(streamed_letters(sequence, STREAM_EXPAND_GAPS), "CATGCATGCANNNNNCATGCATGCG");
  ASSERT_TRUE(BioseqComplement(sequence));
  EXPECT_EQ(streamed_letters(sequence, STREAM_EXPAND_GAPS), "GTACGTACGTNNNNNGTACGTACGC");
}

TEST(TurnedSequences, RefuseWhatHasNoComplement) {
  const OwnedEntry protein = make_sequence("lcl|p", "MKV", false);
  EXPECT_FALSE(BioseqRevComp(sequence_of(protein)));
  EXPECT_FALSE(BioseqComplement(nullptr));
  EXPECT_FALSE(ContigRevComp(sequence_of(protein)));
}

// A gap whose length nobody knows stays one.
TEST(TurnedSequences, KeepTheGapsOfContigs) {
  // The contig holds only locations on these two, so both must outlive it. Its length is 4 + 2 + 7
  // = 13.
  const OwnedEntry a = make_sequence("lcl|a", "AACC"), b = make_sequence("lcl|b", "GATTACA");
  ListBuilder<DeltaSeqSetFree> pieces;
  SeqLoc* first = interval("lcl|a", 0, 3);
  record_of<SeqInt>(first)->if_from = IntFuzzNew();
  pieces.add(DELTA_LOC, first);
  SeqLit* gap = SeqLitNew();
  gap->length = 2;
  gap->fuzz = IntFuzzNew();
  gap->fuzz->choice = FUZZ_LIM;
  pieces.add(DELTA_LITERAL, gap);
  pieces.add(DELTA_LOC, whole_location(parse_id("lcl|b").get()));
  const OwnedEntry entry = make_assembled("lcl|contig", REPR_DELTA, pieces.release(), 13);
  Bioseq* contig = sequence_of(entry);
  contig->hist = SeqHistNew();

  const std::string letters = streamed_letters(contig, STREAM_EXPAND_GAPS);
  ASSERT_EQ(letters, "AACCNNGATTACA");
  ASSERT_TRUE(ContigRevComp(contig));
  EXPECT_EQ(streamed_letters(contig, STREAM_EXPAND_GAPS), "TGTAATCNNGGTT");
  EXPECT_EQ(contig->hist, nullptr);
  EXPECT_NE(BioseqHash(contig), 0u);
  int32_t unsized_gaps = 0;
  // Counts that aren't wanted are passed as null. One gap without a known size must be left after
  // the turn, not just two Ns.
  CountGapsInDeltaSeq(contig, nullptr, nullptr, nullptr, &unsized_gaps);
  EXPECT_EQ(unsized_gaps, 1);
  ASSERT_TRUE(ContigRevComp(contig));
  EXPECT_EQ(streamed_letters(contig, STREAM_EXPAND_GAPS), letters);
}

TEST(TurnedSequences, TurnSegmentsOntoTheOtherStrand) {
  const OwnedEntry a = make_sequence("lcl|a", "AACC"), b = make_sequence("lcl|b", "GATTACA");
  // Letters 1 to 3 of AACC are ACC, and 0 to 3 of GATTACA are GATT. The null location between them
  // adds nothing, so the contig reads ACCGATT, and AATCGGT when turned.
  SeqLoc* parts = interval("lcl|a", 1, 3);
  parts->next = null_location();
  parts->next->next = interval("lcl|b", 0, 3);
  const OwnedEntry entry = make_assembled("lcl|contig", REPR_SEG, parts, 7);
  Bioseq* contig = sequence_of(entry);
  ASSERT_TRUE(ContigRevComp(contig));
  EXPECT_EQ(streamed_letters(contig, 0), "AATCGGT");
}

}  // namespace
}  // namespace quorl
