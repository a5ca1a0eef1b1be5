/*
 * Checks how SeqLocMerge combines two locations on one sequence and how AddIntervalToLocation
 * extends one step by step. By default, parts are sorted along the strand but kept apart; the
 * options fuse neighbours, merge overlaps or reduce all to a single interval. Results are compared
 * as printed text, which counts from 1.
 */
#include "seqaccess/locations/merge.h"

#include <gtest/gtest.h>

#include <string>

#include "seqaccess/locations/location_text.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

SeqLoc* on_a(int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
  return interval("lcl|a", from, to, strand);
}
template <class... Parts>
SeqLoc* joined(Parts... parts) {
  return several(SEQLOC_MIX, parts...).release();
}

TEST(MergedLocations, KeepTheirPartsInOrder) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(1000, 'A'));
  struct Case {
    // Plain pointers, because the table is const; the loop takes ownership of each pair when its
    // turn comes.
    SeqLoc *a, *b;
    LocationMerge how;
    const char* merged;
  };
  const auto minus = [](int32_t from, int32_t to) { return on_a(from, to, STRAND_MINUS); };
  // Fusing needs parts that touch without sharing bases: 10..19 and 20..29 become 11-30, but
  // 10..24 and 20..29 stay apart until merge_overlaps is set. Minus parts are ordered from high to
  // low, so 49..40, 39..20 and 19..10 fuse into c50-11. A location on a different sequence gives
  // null.
  const Case cases[] = {
      {on_a(10, 19), nullptr, {}, "lcl|a:11-20"},
      {interval("lcl|elsewhere", 10, 19), nullptr, {}, nullptr},
      {whole_location(parse_id("lcl|a").get()), nullptr, {}, "lcl|a:b1-1000"},
      {joined(on_a(10, 19), on_a(40, 49)), on_a(20, 29), {}, "(lcl|a:11-20, 21-30, 41-50)"},
      {joined(on_a(10, 19), on_a(40, 49)), on_a(20, 29), {.fuse = true}, "(lcl|a:11-30, 41-50)"},
      {on_a(10, 24), on_a(20, 29), {.fuse = true}, "(lcl|a:11-25, 21-30)"},
      {on_a(10, 24), on_a(20, 29), {.merge_overlaps = true}, "lcl|a:11-30"},
      {on_a(10, 19), on_a(40, 49), {.single = true}, "lcl|a:11-50"},
      {joined(minus(40, 49), minus(10, 19)), minus(20, 39), {.fuse = true}, "lcl|a:c50-11"},
      // Over the origin, and on both strands: parts stay where they are.
      {joined(on_a(900, 999), on_a(0, 49)),
       on_a(50, 59),
       {.fuse = true},
       "(lcl|a:901-1000, 1-50, 51-60)"},
      {joined(on_a(900, 999), on_a(0, 49)),
       on_a(50, 59),
       {.fuse = true, .any_order = true},
       "(lcl|a:901-1000, 1-60)"},
      {joined(on_a(10, 19), minus(5, 9)),
       on_a(20, 29),
       {.fuse = true, .mixed_strands = true},
       "(lcl|a:11-20, c10-6, 21-30)"},
  };
  for (const Case& test : cases) {
    const OwnedLocation a(test.a), b(test.b);
    const OwnedLocation merged(SeqLocMerge(sequence_of(entry), a.get(), b.get(), test.how));
    const Owned<char> text(SeqLocPrint(merged.get()));
    // A null text equals only an expected null, which is how the case without a result is checked.
    EXPECT_STREQ(text.get(), test.merged) << "case " << &test - cases;
  }
  const OwnedLocation with_nulls(SeqLocMerge(sequence_of(entry),
                                             OwnedLocation(joined(on_a(1, 2), on_a(4, 5))).get(),
                                             nullptr, {.nulls = true}));
  // The part behind the first interval is the separator that the nulls option puts in.
  EXPECT_EQ(SeqLocFindNext(with_nulls.get(), nullptr)->next->choice, SEQLOC_NULL);
}

TEST(MergedLocations, GrowByIntervals) {
  const OwnedId id = parse_id("lcl|a");
  OwnedLocation location(AddIntervalToLocation(nullptr, id.get(), 10, 19, true, false));
  EXPECT_EQ(location->choice, SEQLOC_INT);
  bool partial5, partial3;
  CheckSeqLocForPartial(location.get(), &partial5, &partial3);
  EXPECT_TRUE(partial5);
  EXPECT_FALSE(partial3);
  // A start above its end means the minus strand: 39 to 30 prints as c40-31. The second interval
  // is also partial at its 3' end, which is the low one here.
  for (const int32_t from : {39, 59}) {
    location.reset(
        AddIntervalToLocation(location.release(), id.get(), from, from - 9, false, from == 59));
  }
  const Owned<char> text(SeqLocPrint(location.get()));
  EXPECT_STREQ(text.get(), "(lcl|a:<11-20, c40-31, c60-<51)");
}

}  // namespace
}  // namespace quorl
