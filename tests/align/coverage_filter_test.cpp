/*
 * Filters lists of alignments by whether they reach query positions not yet covered often enough,
 * with the counts held in a Coverage that passes from one call to the next. The three calls depend
 * on their order, since each starts from what the earlier ones kept.
 */
#include "align/coverage_filter.h"

#include <gtest/gtest.h>

#include "tests/align/alignments.h"

namespace quorl {
namespace {

// Covers query_start to query_start + length - 1.
SeqAlign* aligned(int32_t query_start, int32_t length) {
  return make_dense({"q", "s"}, {query_start, 0}, {length});
}

std::vector<int32_t> starts(const OwnedAlign& aligns) {
  std::vector<int32_t> starts;
  for (const SeqAlign& align : each(aligns.get())) {
    starts.push_back(static_cast<const DenseSeg*>(align.segs)->starts[0]);
  }
  return starts;
}

TEST(CoverageFilter, KeepsAlignmentsThatReachNewPositions) {
  Coverage coverage;
  const auto chain = [](std::initializer_list<SeqAlign*> aligns) {
    ListBuilder<SeqAlignSetFree, SeqAlign> builder;
    for (SeqAlign* align : aligns) builder.append(align);
    return builder.release();
  };
  SeqAlign* rejected = nullptr;
  const OwnedAlign first(
      SeqAlignFilterByCoverage(chain({aligned(100, 50), aligned(110, 20), aligned(120, 31)}),
                               nullptr, 1, &coverage, &rejected));
  const OwnedAlign others(rejected);
  // With a limit of 1, 110 to 129 lies wholly within 100 to 149 and goes, while 120 to 150 stays
  // for position 150 alone.
  EXPECT_EQ(starts(first), (std::vector<int32_t>{100, 120}));
  EXPECT_EQ(starts(others), std::vector<int32_t>{110});

  // A later list competes with what the earlier one kept, and may reach further to both sides.
  const OwnedAlign second(SeqAlignFilterByCoverage(
      chain({aligned(100, 51), aligned(99, 2), aligned(151, 1)}), nullptr, 1, &coverage));
  EXPECT_EQ(starts(second), (std::vector<int32_t>{99, 151}));
  // Counted for 100 to 149 and 99 to 100; the refused 100 to 150 adds nothing.
  EXPECT_EQ(coverage.in(100, 100).least, 2);
  EXPECT_EQ(coverage.in(98, 98).most, 0);
  EXPECT_EQ(coverage.in(98, 110).least, 0);
  EXPECT_EQ(coverage.in(98, 110).most, 2);

  // Damaged ones cost no more.
  const OwnedAlign third(SeqAlignFilterByCoverage(
      chain({aligned(0, 2'000'000'000), aligned(1'999'999'000, 1000)}), nullptr, 1, &coverage));
  EXPECT_EQ(starts(third), std::vector<int32_t>{0});
}

}  // namespace
}  // namespace quorl
