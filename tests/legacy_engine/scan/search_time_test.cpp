/*
 * Spins on the timer until the process time has moved, so the waiting itself is the work measured;
 * a null argument gives 1.
 */
#include "legacy_engine/scan/search_time.h"

#include <gtest/gtest.h>

namespace quorl {
namespace {

TEST(SearchTime, GrowsWithTheWorkOfTheProcess) {
  QuorlTimeKeeper before, now;
  EXPECT_EQ(QuorlTimeFillStructure(&before), 0);
  do {
    ASSERT_EQ(QuorlTimeFillStructure(&now), 0);
  } while (now.total == before.total);
  EXPECT_GT(now.total, before.total);
  EXPECT_FLOAT_EQ(now.total, now.user + now.system);
  EXPECT_EQ(QuorlTimeFillStructure(nullptr), 1);
}

}  // namespace
}  // namespace quorl
