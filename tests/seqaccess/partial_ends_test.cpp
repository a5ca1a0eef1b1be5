/*
 * Puts marks for incomplete 5' and 3' ends on locations and reads them back through the same pair
 * of flags. The first test goes through several shapes of location and switches the marks back and
 * forth on the same object. The second test looks at what clearing the two ends must leave behind,
 * and at FreeAllFuzz, which takes that away as well. Locations are held by owning wrappers, and
 * the identifiers come from the shared record helpers.
 */
#include <gtest/gtest.h>

#include "objects/general.h"
#include "seqaccess/locations/location_text.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

SeqLoc* on_a(int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
  return interval("lcl|a", from, to, strand);
}

TEST(PartialEnds, AreMarkedAsTheyAreRead) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(100, 'A'));
  const OwnedId id = parse_id("lcl|a");
  // SetSeqLocPartial changes a location in place, so this builds a fresh set for every combination
  // of five and three.
  const auto locations = [&] {
    std::vector<OwnedLocation> made;
    made.emplace_back(on_a(10, 19));
    made.emplace_back(on_a(10, 19, STRAND_MINUS));
    made.emplace_back(several(SEQLOC_MIX, on_a(10, 19), null_location(), on_a(30, 39)));
    made.emplace_back(several(SEQLOC_PACKED_INT, on_a(30, 39, STRAND_MINUS),
                              on_a(20, 25, STRAND_MINUS), on_a(10, 19, STRAND_MINUS)));
    // The last argument decides whether the point comes with a fuzz. Here the mix starts with a
    // point that has none and ends with one that has it.
    made.emplace_back(several(SEQLOC_MIX, SeqLocPntNew(5, STRAND_PLUS, id.get(), false),
                              SeqLocPntNew(9, STRAND_PLUS, id.get(), true)));
    made.emplace_back(whole_location(id.get()));
    return made;
  };
  for (const bool five : {true, false}) {
    for (const bool three : {true, false}) {
      for (const OwnedLocation& location : locations()) {
        // Three settings follow each other on one location. With five true and three false they
        // are 5' alone, 3' alone, then 5' alone again, so old marks have to go as well as new ones
        // appear.
        for (const auto& [partial5, partial3] :
             {std::pair(five, three), std::pair(three, five), std::pair(five, three)}) {
          SetSeqLocPartial(location.get(), partial5, partial3);
          bool has5, has3;
          CheckSeqLocForPartial(location.get(), &has5, &has3);
          EXPECT_EQ(has5, partial5) << location_text(location.get());
          EXPECT_EQ(has3, partial3) << location_text(location.get());
        }
      }
    }
  }
}

TEST(PartialEnds, LeaveOtherUncertaintyAlone) {
  const OwnedId id = parse_id("lcl|a");
  const OwnedLocation between(SeqLocPntNew(5, STRAND_PLUS, id.get(), true));
  // The point was made with a fuzz, so there is one to write to. With LIM_TL it must survive the
  // clearing of both ends, and FreeAllFuzz then removes it.
  record_of<SeqPnt>(between.get())->fuzz->a = LIM_TL;
  SetSeqLocPartial(between.get(), false, false);
  ASSERT_TRUE(record_of<SeqPnt>(between.get())->fuzz);
  FreeAllFuzz(between.get());
  EXPECT_FALSE(record_of<SeqPnt>(between.get())->fuzz);

  // Both exons are partial at both ends. Clearing the location takes the marks off its outer ends,
  // 6 and 20, while the inner ones at 10 and 16 stay until FreeAllFuzz.
  const OwnedLocation exons =
      several(SEQLOC_MIX, AddIntervalToLocation(nullptr, id.get(), 5, 9, true, true),
              AddIntervalToLocation(nullptr, id.get(), 15, 19, true, true));
  SetSeqLocPartial(exons.get(), false, false);
  EXPECT_EQ(location_text(exons.get()), "(lcl|a:6->10, <16-20)");
  FreeAllFuzz(exons.get());
  EXPECT_EQ(location_text(exons.get()), "(lcl|a:6-10, 16-20)");
}

TEST(Locations, TellWhetherNullPartsDivideThem) {
  const auto divided = [](OwnedLocation location) {
    return LocationHasNullsBetween(location.get());
  };
  EXPECT_TRUE(divided(several(SEQLOC_MIX, on_a(1, 2), null_location(), on_a(4, 5))));
  EXPECT_FALSE(
      divided(several(SEQLOC_MIX, null_location(), on_a(1, 2), on_a(4, 5), null_location())));
  EXPECT_FALSE(divided(OwnedLocation(on_a(1, 2))));
}

TEST(Locations, TakeAnotherIdentifier) {
  const OwnedId other = parse_id("vq|X00001.1|");
  OwnedLocation bond(new_record<SeqLoc>());
  bond->choice = SEQLOC_BOND;
  auto* points = SeqBondNew();
  bond->data.pointer_value = points;
  for (SeqPnt** point : {&points->a, &points->b}) {
    *point = SeqPntNew();
    (*point)->id = parse_id("lcl|b").release();
  }
  const OwnedLocation location =
      several(SEQLOC_MIX, on_a(1, 2), whole_location(parse_id("lcl|c").get()),
              several(SEQLOC_EQUIV, on_a(4, 5)).release(), bond.release());
  EXPECT_EQ(SeqLocReplaceID(location.get(), other.get()), location.get());
  for (const SeqLoc& part : parts_of(location.get())) {
    EXPECT_TRUE(SeqIdMatch(SeqLocId(&part), other.get())) << int(part.choice);
  }
  EXPECT_TRUE(SeqIdMatch(points->b->id, other.get()));
}

}  // namespace
}  // namespace quorl
