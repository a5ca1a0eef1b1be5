/*
 * Checks the arithmetic that carries masks between coordinates: from a sequence to a stretch of it
 * on either strand, from alignments to what they cover, and between bases and codons of a frame.
 * Ranges include both ends. Where masks are moved into a stretch, they are cut to it, those
 * outside vanish, and the rest keep the order of the input.
 */
#include "legacy_engine/front/mask_locations.h"

#include <gtest/gtest.h>

#include "legacy_engine/core/edit_script.h"
#include "objects/alignment.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using Pairs = std::vector<std::pair<int, int>>;

Pairs pairs(const std::vector<SSeqRange>& ranges) {
  Pairs result;
  for (const auto [left, right] : ranges) result.emplace_back(left, right);
  return result;
}

TEST(MaskLocations, LieInTheBufferOfEitherStrand) {
  // The searched stretch is 100 to 119 of a longer sequence.
  const OwnedLocation masks =
      several(SEQLOC_MIX, interval("lcl|q", 105, 109), interval("lcl|q", 90, 100),
              interval("lcl|q", 118, 300), interval("lcl|q", 10, 20));
  // With offset 100, 90-100 is cut to position 0, 118-300 to 18-19, and 10-20 drops out.
  EXPECT_EQ(pairs(masked_ranges(masks.get(), 100, 20, false)), (Pairs{{5, 9}, {0, 0}, {18, 19}}));
  // On the other strand position p becomes 19 - p, so 5-9 turns into 10-14 and 18-19 into 0-1.
  EXPECT_EQ(pairs(masked_ranges(masks.get(), 100, 20, true)), (Pairs{{10, 14}, {19, 19}, {0, 1}}));

  // One spare residue on each side of the 20 that are passed would show a write outside the
  // buffer.
  std::vector<uint8_t> residues(22, 1);
  QuorlMaskTheResidues({residues.data() + 1, 20}, 21, masks.get(), 100, true);
  EXPECT_EQ(residues, (std::vector<uint8_t>{1,  21, 21, 1,  1,  1, 1, 1, 1, 1,  1,
                                            21, 21, 21, 21, 21, 1, 1, 1, 1, 21, 1}));
}

TEST(MaskLocations, MakeLettersSmall) {
  const OwnedLocation mask(interval("lcl|q", 101, 102));
  std::vector<uint8_t> letters = {'A', 'C', 'G', 'T'};
  QuorlLCaseMaskTheResidues(letters, mask.get(), 100, false);
  EXPECT_EQ(letters, (std::vector<uint8_t>{'A', 'c', 'g', 'T'}));
}

TEST(MaskLocations, CoverWhatAlignmentsHaveOfTheirFirstSequence) {
  ListBuilder<SeqAlignSetFree, SeqAlign> alignments;
  const OwnedId query = parse_id("lcl|q"), subject = parse_id("lcl|s");
  alignments.append(GXEMakeSeqAlign(query.get(), subject.get(), false, false, false,
                                    {{10, 70, 20, -1, 25, 80}, {10, 5, 8}, {1, 1, 1, 1, 1, 1}}));
  // The first row lies on the minus strand, so its segments descend, 60-69 and then 50-59; they
  // still give one plus-strand range, 50-69.
  alignments.append(GXEMakeSeqAlign(query.get(), subject.get(), false, false, false,
                                    {{60, 0, 50, 10}, {10, 10}, {2, 1, 2, 1}}));
  const Owned<SeqLoc, SeqLocSetFree> covered(MaskSeqLocFromSeqAlign(alignments.head()));
  EXPECT_EQ(pairs(masked_ranges(covered.get(), 0, 100, false)), (Pairs{{10, 32}, {50, 69}}));
  EXPECT_EQ(SeqLocStrand(covered->next), STRAND_PLUS);
}

TEST(MaskLocations, LeaveTheStretchesBetweenThem) {
  EXPECT_EQ(pairs(QuorlSeqLocFillDoubleInt({}, 5)), (Pairs{{0, 4}}));
  // The first three join to 10-40 and the last reaches the end at 99, which leaves 0-9 and 41-97.
  EXPECT_EQ(pairs(QuorlSeqLocFillDoubleInt({{15, 30}, {10, 20}, {31, 40}, {98, 99}}, 100)),
            (Pairs{{0, 9}, {41, 97}}));
  EXPECT_EQ(pairs(QuorlSeqLocFillDoubleInt({{0, 4}}, 5)), Pairs());
}

TEST(MaskLocations, BecomeOneInTheCoordinatesOfAStretch) {
  const OwnedLocation a = several(SEQLOC_MIX, interval("lcl|a", 105, 109),
                                  interval("lcl|a", 90, 100), interval("lcl|a", 130, 140));
  const OwnedLocation b(interval("lcl|b", 119, 300));
  const OwnedId id = parse_id("lcl|q");
  const auto merged = [&](int32_t shortest) {
    const auto mask =
        quorlMergeFilterLocs(id.get(), {0, 19}, {a.get(), nullptr, b.get()}, -100, shortest);
    Pairs found;
    for (const SeqLoc& part : parts_of(mask.get())) {
      EXPECT_EQ(SeqIdComp(SeqLocId(&part), id.get()), SEQID_COMP_SAME);
      found.emplace_back(SeqLocStart(&part), SeqLocStop(&part));
    }
    return found;
  };
  // The offset of -100 turns 90-100 into -10 to 0, of which only 0 is within 0-19; 130-140 falls
  // outside, and the null mask adds nothing.
  EXPECT_EQ(merged(1), (Pairs{{5, 9}, {0, 0}, {19, 19}}));
  EXPECT_EQ(merged(2), (Pairs{{5, 9}}));
  EXPECT_EQ(quorlMergeFilterLocs(id.get(), {0, 19}, {a.get(), b.get()}, 500), nullptr);
}

TEST(MaskLocations, JoinNeighboursUpToADistance) {
  const std::vector<SSeqRange> ranges = {{40, 50}, {10, 20}, {12, 15}, {21, 22}, {27, 30}};
  EXPECT_EQ(pairs(QuorlIntervalSort(ranges, 0)), (Pairs{{10, 20}, {21, 22}, {27, 30}, {40, 50}}));
  // The distance is the next start minus the last end: 21 - 20 is 1, and 27 - 22 is 5. Distance 0
  // therefore keeps direct neighbours apart.
  EXPECT_EQ(pairs(QuorlIntervalSort(ranges, 1)), (Pairs{{10, 22}, {27, 30}, {40, 50}}));
  EXPECT_EQ(pairs(QuorlIntervalSort(ranges, 5)), (Pairs{{10, 30}, {40, 50}}));
}

TEST(MaskLocations, MoveBetweenFramesAndBasesInWholeCodons) {
  const auto converted = [](auto convert, int from, int to, int16_t frame) {
    const OwnedLocation mask = several(SEQLOC_PACKED_INT, interval("lcl|q", from, to));
    EXPECT_TRUE(convert(mask.get(), frame, 30));
    const auto* interval = record_of<SeqInt>(record_of<SeqLoc>(mask.get()));
    EXPECT_EQ(interval->strand, frame > 0 ? STRAND_PLUS : STRAND_MINUS);
    return std::pair(interval->from, interval->to);
  };
  // Frame 2 starts at base 1, so base 4 is in codon (4 - 1) / 3 = 1 and base 12 in codon 3.
  EXPECT_EQ(converted(QuorlConvertDNASeqLoc, 4, 12, 2), std::pair(1, 3));
  EXPECT_EQ(converted(QuorlConvertProteinSeqLoc, 1, 3, 2), std::pair(4, 12));
  // Frame -1 counts from the end of the 30 bases, so codon 0 is 27-29.
  EXPECT_EQ(converted(QuorlConvertProteinSeqLoc, 0, 0, -1), std::pair(27, 29));
  EXPECT_EQ(converted(QuorlConvertDNASeqLoc, 27, 29, -1), std::pair(0, 0));
  const OwnedLocation point(SeqLocPntNew(4, 0, parse_id("lcl|q").get(), false));
  EXPECT_FALSE(QuorlConvertProteinSeqLoc(point.get(), 1, 30));
}

}  // namespace
}  // namespace quorl
