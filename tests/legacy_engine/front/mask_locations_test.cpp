#include "legacy_engine/front/mask_locations.h"

#include <gtest/gtest.h>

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
  EXPECT_EQ(pairs(masked_ranges(masks.get(), 100, 20, false)), (Pairs{{5, 9}, {0, 0}, {18, 19}}));
  EXPECT_EQ(pairs(masked_ranges(masks.get(), 100, 20, true)), (Pairs{{10, 14}, {19, 19}, {0, 1}}));

  std::vector<uint8_t> residues(22, 1);
  QuorlMaskTheResidues({residues.data() + 1, 20}, 21, masks.get(), 100, true);
  EXPECT_EQ(residues, (std::vector<uint8_t>{1,  21, 21, 1,  1,  1, 1, 1, 1, 1,  1,
                                            21, 21, 21, 21, 21, 1, 1, 1, 1, 21, 1}));
}

TEST(MaskLocations, LeaveTheStretchesBetweenThem) {
  EXPECT_EQ(pairs(unmasked_ranges({}, 5)), (Pairs{{0, 4}}));
  EXPECT_EQ(pairs(unmasked_ranges({{15, 30}, {10, 20}, {31, 40}, {98, 99}}, 100)),
            (Pairs{{0, 9}, {41, 97}}));
  EXPECT_EQ(pairs(unmasked_ranges({{0, 4}}, 5)), Pairs());
}

TEST(MaskLocations, MoveBetweenFramesAndBasesInWholeCodons) {
  const auto converted = [](auto convert, int from, int to, int16_t frame) {
    const OwnedLocation mask = several(SEQLOC_PACKED_INT, interval("lcl|q", from, to));
    EXPECT_TRUE(convert(mask.get(), frame, 30));
    const auto* interval = record_of<SeqInt>(record_of<SeqLoc>(mask.get()));
    EXPECT_EQ(interval->strand, frame > 0 ? STRAND_PLUS : STRAND_MINUS);
    return std::pair(interval->from, interval->to);
  };
  EXPECT_EQ(converted(QuorlConvertDNASeqLoc, 4, 12, 2), std::pair(1, 3));
  EXPECT_EQ(converted(QuorlConvertProteinSeqLoc, 1, 3, 2), std::pair(4, 12));
  EXPECT_EQ(converted(QuorlConvertProteinSeqLoc, 0, 0, -1), std::pair(27, 29));
  EXPECT_EQ(converted(QuorlConvertDNASeqLoc, 27, 29, -1), std::pair(0, 0));
  const OwnedLocation point(SeqLocPntNew(4, 0, parse_id("lcl|q").get(), false));
  EXPECT_FALSE(QuorlConvertProteinSeqLoc(point.get(), 1, 30));
}

}  // namespace
}  // namespace quorl
