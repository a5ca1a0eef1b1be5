// Residues through nested locations and sequences made of sequences, beside plain string
// operations.
#include <gtest/gtest.h>

#include "seqaccess/locations/offsets.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/seq_port.h"
#include "seqaccess/residues/seq_stream.h"
#include "tests/seqaccess/random_records.h"

namespace quorl {
namespace {

std::string read_all(SeqPort* port, int16_t at_once) {
  std::string text;
  std::vector<uint8_t> block(at_once);
  // An error ends the loop just as the end does; the text is then too short and the caller's
  // comparison fails.
  for (int16_t read; (read = SeqPortRead(port, block.data(), at_once)) > 0;) {
    text.append(block.begin(), block.begin() + read);
  }
  return text;
}

// Letters as the values of another alphabet.
std::string converted(const std::string& letters, uint8_t code) {
  // The target alphabet comes first, the source second.
  const SeqMapTable* map = SeqMapTableFind(code, SEQCODE_IUPACNA);
  std::string values;
  for (char letter : letters) values += char(SeqMapTableConvert(map, uint8_t(letter)));
  return values;
}

TEST(NestedLocations, GiveTheLettersThatStringsGive) {
  // A fixed seed gives the same records each time. Every location comes with the letters that it
  // should yield, worked out as strings, and each reader is held against them.
  RandomRecords records(11);
  records.add(3000, SEQCODE_ZORV2NA);
  records.add(2500, SEQCODE_ZORV4NA);
  records.add(100, SEQCODE_IUPACNA);
  records.add(9001, SEQCODE_ZORV2NA);
  records.add_segmented(4);
  records.add_segmented(5);
  for (int i = 0; i < 400; ++i) {
    const auto [made, letters] = records.location(3);
    const OwnedLocation location(made);
    ASSERT_EQ(SeqLocLen(made), int32_t(letters.size()));
    ASSERT_EQ(streamed_letters(made, STREAM_EXPAND_GAPS), letters);
    const OwnedSeqPort port(SeqPortNewByLoc(made, SEQCODE_IUPACNA));
    // A random block size moves the borders between reads, so that they fall within parts as well
    // as between them.
    ASSERT_EQ(read_all(port.get(), int16_t(1 + records.below(1500))), letters);
    const OwnedSeqPort values(SeqPortNewByLoc(made, SEQCODE_ZORV4NA));
    ASSERT_EQ(read_all(values.get(), 4096), converted(letters, SEQCODE_ZORV4NA));

    // From any place on.
    const int32_t start = records.below(int32_t(letters.size()));
    // The port has been read to its end, so this also shows that it can go back.
    EXPECT_EQ(SeqPortSeek(port.get(), start, 0), 0);
    EXPECT_EQ(SeqPortGetResidue(port.get()), uint8_t(letters[start]));
    // Origin 1 counts from the current place. Reading one residue moved it to start + 1, so this
    // step leads back to 0.
    EXPECT_EQ(SeqPortSeek(port.get(), -(start + 1), 1), 0);
    EXPECT_EQ(SeqPortGetResidue(port.get()), uint8_t(letters[0]));
    StreamCache cache;
    ASSERT_TRUE(StreamCacheSetup(nullptr, made, STREAM_EXPAND_GAPS, &cache));
    EXPECT_TRUE(StreamCacheSetPosition(&cache, start));
    std::string rest;
    while (char letter = StreamCacheGetResidue(&cache)) rest += letter;
    ASSERT_EQ(rest, letters.substr(start));
  }
}

TEST(NestedLocations, TurnWholeComponentsRound) {
  const OwnedEntry part = make_sequence("lcl|part", "AACGTTTG");
  // The whole part gives AACGTTTG and its first three bases, turned round, give GTT. Together
  // these are the 11 bases AACGTTTGGTT, whose reverse complement is expected below.
  SeqLoc* segments = whole_location(parse_id("lcl|part").get());
  segments->next = interval("lcl|part", 0, 2, STRAND_MINUS);
  const OwnedEntry whole = make_assembled("lcl|s", REPR_SEG, segments, 11);
  const OwnedLocation minus(interval("lcl|s", 0, 10, STRAND_MINUS));
  EXPECT_EQ(streamed_letters(minus.get(), STREAM_EXPAND_GAPS), "AACCAAACGTT");
  const OwnedSeqPort port(SeqPortNewByLoc(minus.get(), SEQCODE_IUPACNA));
  EXPECT_EQ(read_all(port.get(), 100), "AACCAAACGTT");
}

TEST(NestedLocations, EndWhenASequenceNamesItself) {
  SeqLoc* parts = interval("lcl|itself", 0, 9);
  parts->next = interval("lcl|itself", 0, 9);
  const OwnedEntry entry = make_assembled("lcl|itself", REPR_SEG, parts, 20);
  Bioseq* sequence = sequence_of(entry);
  // Following the parts would never reach any letters, so opening a port must give up with null
  // and streaming with -1 instead of recursing without end.
  EXPECT_EQ(SeqPortNew(sequence, 0, -1, 0, SEQCODE_IUPACNA), nullptr);
  char text[100];
  EXPECT_EQ(SeqPortStream(sequence, STREAM_EXPAND_GAPS, text, nullptr), -1);
  // Every further part would triple the steps of a search through all of them.
  parts->next->next = interval("lcl|itself", 0, 9);
  // This sequence occurs nowhere among the parts, so the search can't stop early at a match.
  const OwnedLocation elsewhere(interval("lcl|elsewhere", 3, 5));
  EXPECT_EQ(GetOffsetInBioseq(elsewhere.get(), sequence, OFFSET_LEFT_END), -1);
}

TEST(NestedLocations, CircularPortsGoOnAtTheStart) {
  const OwnedEntry entry = make_sequence("lcl|ring", "ACGTT");
  const OwnedSeqPort port(SeqPortNew(sequence_of(entry), 0, -1, 0, SEQCODE_IUPACNA));
  SeqPortSet_is_circle(port.get(), true);
  uint8_t letters[12];
  // Twelve letters from a ring of five are two full rounds and two more.
  EXPECT_EQ(SeqPortRead(port.get(), letters, 12), 12);
  EXPECT_EQ(std::string(letters, letters + 12), "ACGTTACGTTAC");
  // The port stands at 12, which is place 2 in the ring; four steps back cross the start and reach
  // place 3, a T.
  EXPECT_EQ(SeqPortSeek(port.get(), -4, 1), 0);
  EXPECT_EQ(SeqPortGetResidue(port.get()), 'T');
}

}  // namespace
}  // namespace quorl
