#include "search_api/query_setup.h"

#include <gtest/gtest.h>

#include "objects/location.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "search_api/mask_locations.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Both strands of a chromosome may have more letters than the engine's offsets can count.
TEST(QuerySetUp, RefusesQueriesThatAreTooLongTogether) {
  const OwnedLocation query(interval("lcl|long", 0, 1'199'999'999, STRAND_BOTH));
  for (QuorlProgramNumber program : {kQuorln, kQuorlx}) {
    QuorlQueryInfo* info = nullptr;
    QuorlSequenceBlk* residues = nullptr;
    EXPECT_NE(QUORL_SetUpQuery(program, query.get(), nullptr, &info, &residues), 0);
    EXPECT_EQ(info, nullptr);
    EXPECT_EQ(residues, nullptr);
  }
}

// A soft-masked chromosome has so many stretches that no step may walk the list for each of them.
TEST(QueryMasks, KeepTheirOrderHoweverManyThereAre) {
  constexpr int32_t kStretches = 300'000;
  const OwnedLocation query(interval("lcl|masked", 0, 10 * kStretches - 1, STRAND_BOTH));
  ListBuilder<SeqLocSetFree> stretches;
  for (int32_t i = 0; i < kStretches; ++i) {
    stretches.append(interval("lcl|masked", 10 * i, 10 * i + 4, STRAND_UNKNOWN));
  }
  const Owned<ValNode, Quorl_ValNodeMaskListFree> masks(ValNodeAddPointer(
      nullptr, 0, ValNodeAddPointer(nullptr, SEQLOC_PACKED_INT, stretches.release())));
  const Owned<QuorlMaskLoc, QuorlMaskLocFree> mask(
      QuorlMaskLocFromSeqLoc(masks.get(), query.get(), kQuorln));
  for (int32_t context = 0; context < 2; ++context) {
    int32_t count = 0;
    for (const QuorlSeqLoc& stretch : each(mask->context_locs[context])) {
      ASSERT_EQ(stretch.range.left, 10 * count++);
    }
    EXPECT_EQ(count, kStretches);
  }
}

}  // namespace
}  // namespace quorl
