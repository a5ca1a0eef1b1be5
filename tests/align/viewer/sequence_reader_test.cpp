/*
 * Checks that stretches read through an open port come out right for both strands, in whatever
 * order they are asked for.
 */
#include "align/viewer/sequence_reader.h"

#include <gtest/gtest.h>

#include "objects/location.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(SequenceReader, ReadsStretchesOfEitherStrand) {
  const OwnedEntry dna = make_sequence("lcl|dna", "AACCGGTTAC"),
                   protein = make_sequence("lcl|protein", "MKV", false);
  const auto letters = [](SeqPort* port, int32_t from, int32_t to) {
    const std::vector<uint8_t> residues = OVR_ReadSeqGivenSpp(port, from, to);
    return std::string(residues.begin(), residues.end());
  };
  const OwnedSeqPort plus(OVR_OpenBspFullSeqPort(sequence_of(dna), STRAND_PLUS)),
      minus(OVR_OpenBspFullSeqPort(sequence_of(dna), STRAND_MINUS)),
      codes(OVR_OpenBspFullSeqPort(sequence_of(protein), STRAND_MINUS));
  EXPECT_EQ(letters(plus.get(), 6, 9), "TTAC");
  EXPECT_EQ(letters(plus.get(), 1, 2), "AC");
  // Positions are those of the plus strand on a minus port too: 6 to 9 is TTAC, which reads GTAA.
  EXPECT_EQ(letters(minus.get(), 6, 9), "GTAA");
  EXPECT_EQ(letters(minus.get(), 0, 2), "GTT");
  // The last position is 9, so a stretch up to 10 gives nothing at all instead of being cut short.
  EXPECT_EQ(letters(minus.get(), 8, 10), "");
  // Proteins come as residue codes and in forward order, even when the minus strand was asked for.
  EXPECT_EQ(OVR_ReadSeqGivenSpp(codes.get(), 0, 2), (std::vector<uint8_t>{12, 10, 19}));
  EXPECT_EQ(OVR_OpenBspFullSeqPort(nullptr, STRAND_PLUS), nullptr);
}

}  // namespace
}  // namespace quorl
