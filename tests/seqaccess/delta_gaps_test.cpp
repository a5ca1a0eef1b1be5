/*
 * Checks how the parts of a delta sequence are counted, listed and resized. literal makes one part
 * and delta_sequence chains the parts in the order given, with a total length that need not match
 * their sum. The counting test reads the parts as they are; the spreading test changes their
 * lengths in place.
 */
#include "seqaccess/records/delta_gaps.h"

#include <gtest/gtest.h>

#include "objects/general.h"
#include "objects/residue_data.h"
#include "seqaccess/locations/location_parts.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// A part counts as a contig if it has sequence data and as a gap if it has none. The fuzz marks a
// gap whose length is not known.
DeltaSeq* literal(int32_t length, bool letters, bool unsized = false) {
  SeqLit* record = SeqLitNew();
  record->length = length;
  if (unsized) record->fuzz = new_limit(LIM_UNK);
  if (letters) {
    record->seq_data_type = SEQCODE_IUPACNA;
    // An empty store will do, as the tests look at lengths and never read the letters.
    record->seq_data = Qel_BSNew(0);
  }
  auto* part = new_record<DeltaSeq>();
  part->choice = DELTA_LITERAL;
  part->data.pointer_value = record;
  return part;
}

template <class... Parts>
OwnedEntry delta_sequence(int32_t length, Parts... parts) {
  OwnedEntry entry = make_sequence("lcl|delta", "");
  Bioseq* sequence = sequence_of(entry);
  sequence->repr = REPR_DELTA;
  sequence->length = length;
  ListBuilder<DeltaSeqSetFree> chain;
  (chain.append(parts), ...);
  sequence->seq_ext_type = SEQEXT_DELTA;
  sequence->seq_ext = chain.release();
  return entry;
}

TEST(DeltaGaps, AreCountedAndListed) {
  const OwnedEntry entry =
      delta_sequence(1000, literal(300, true), literal(50, true), literal(100, false),
                     literal(50, true), literal(0, false, true), literal(20, true));
  int32_t segments, gaps, known, unsized;
  char text[400];
  EXPECT_TRUE(CountGapsInDeltaSeq(sequence_of(entry), &segments, &gaps, &known, &unsized, text,
                                  sizeof text));
  // Six literals give five segments, because the first two touch and join into one contig of 350.
  // The known bases are 300 + 50 + 50 + 20 = 420.
  EXPECT_EQ(segments, 5);
  EXPECT_EQ(gaps, 2);
  EXPECT_EQ(known, 420);
  EXPECT_EQ(unsized, 1);
  EXPECT_STREQ(text,
               "*        1      350: contig of 350 bp in length~"
               "*      351      450: gap of 100 bp~"
               "*      451      500: contig of 50 bp in length~"
               "*                    gap of unknown length~"
               "*      501      520: contig of 20 bp in length~");
  char little[10];
  EXPECT_TRUE(CountGapsInDeltaSeq(sequence_of(entry), &segments, &gaps, nullptr, nullptr, little,
                                  sizeof little));
  // A text that does not fit is cut to nine characters and its end mark, the last character being
  // > as a sign of the cut.
  EXPECT_STREQ(little, "*       >");
  EXPECT_FALSE(CountGapsInDeltaSeq(sequence_of(make_sequence("lcl|raw", "A")), &segments, &gaps));
}

TEST(DeltaGaps, ShareWhatTheKnownPartsLeave) {
  const OwnedEntry entry = delta_sequence(1000, literal(300, true), literal(0, false),
                                          literal(399, true), literal(7, false, true));
  EXPECT_TRUE(SpreadGapsInDeltaSeq(sequence_of(entry)));
  const auto* parts = static_cast<DeltaSeq*>(sequence_of(entry)->seq_ext);
  // The contigs take 699 of 1000 bases and leave 301 for two gaps, so the first gets the odd one.
  // The 7 of the unsized gap is a placeholder and does not count.
  EXPECT_EQ(record_of<SeqLit>(parts->next)->length, 151);
  EXPECT_EQ(record_of<SeqLit>(parts->next->next->next)->length, 150);
}

}  // namespace
}  // namespace quorl
