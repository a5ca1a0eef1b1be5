/*
 * Checks the numeric helpers at their edges, then the lists that assign queries to chunks.
 * Failures show in different ways: the integration gives infinity, while the chunk functions
 * return a status or null.
 */
#include "search_core/engine/numeric.h"

#include <gtest/gtest.h>

#include <cmath>

#include "search_core/engine/query_split.h"

namespace quorl {
namespace {

TEST(Numeric, FactorialsContinueFromTableToGammaFunction) {
  // A ratio is compared because 35! is about 1e40, where an absolute tolerance would mean nothing.
  EXPECT_NEAR(1.0, QUORL_Factorial(35) / (35 * QUORL_Factorial(34)), 1e-12);
  EXPECT_EQ(0.0, QUORL_Factorial(-1));
  EXPECT_TRUE(std::isinf(QUORL_LnGammaInt(0)));
  EXPECT_NEAR(0.0, QUORL_LnGammaInt(1), 1e-14);
  // The argument is one above the factorial: 5 stands for ln 4!, which is ln 24.
  EXPECT_NEAR(std::log(24.0), QUORL_LnGammaInt(5), 1e-14);
  EXPECT_NEAR(std::lgamma(41.0), QUORL_LnFactorial(40), 1e-11);
  EXPECT_TRUE(std::isinf(QUORL_Powi(0, -1)));
}

TEST(Numeric, ThreeNumbersAreDividedByTheirCommonDivisor) {
  // Each row holds three numbers, the three expected quotients and the divisor. A zero stays zero
  // and does not affect the divisor: 3, 0, 9 become 1, 0, 3.
  const int32_t cases[][7] = {
      {4, 6, 8, 2, 3, 4, 2}, {3, 0, 9, 1, 0, 3, 3}, {5, 7, 11, 5, 7, 11, 1}};
  for (const auto& c : cases) {
    int32_t a = c[0], b = c[1], d = c[2];
    EXPECT_EQ(c[6], QUORL_Gdb3(&a, &b, &d));
    EXPECT_EQ(c[3], a);
    EXPECT_EQ(c[4], b);
    EXPECT_EQ(c[5], d);
  }
  // INT32_MIN has no positive counterpart in 32 bits, so simply negating it would overflow.
  EXPECT_EQ(4, QUORL_Gcd(12, INT32_MIN));
}

TEST(Numeric, IntegratesToTheToleranceOrGivesInfinity) {
  const auto power = [](double x, void* exponent) {
    return std::pow(x, *static_cast<double*>(exponent));
  };
  double exponent = 3;
  EXPECT_NEAR(4.0, QUORL_RombergIntegrate(power, &exponent, 0, 2, 1e-10, 2, 1), 1e-9);
  // Oscillates far too fast for the allowed steps to converge.
  const auto noise = [](double x, void*) { return std::sin(1e9 * x * x); };
  EXPECT_TRUE(std::isinf(QUORL_RombergIntegrate(noise, nullptr, 0, 1, 1e-15, 3, 1)));
}

TEST(QuerySplit, ListsEndWithMinusOne) {
  SplitQueryBlk* split = SplitQueryBlkNew(2);
  SplitQueryBlk_AddQueryToChunk(split, 2, 1);
  SplitQueryBlk_AddQueryToChunk(split, 3, 1);
  uint32_t* indices = nullptr;
  ASSERT_EQ(0, SplitQueryBlk_GetQueryIndicesForChunk(split, 1, &indices));
  EXPECT_EQ(2u, indices[0]);
  EXPECT_EQ(3u, indices[1]);
  EXPECT_EQ(UINT32_MAX, indices[2]);
  std::free(indices);
  uint32_t count = 7;
  // Two chunks have the numbers 0 and 1, so 2 is refused and count keeps its 7.
  EXPECT_EQ(-1, SplitQueryBlk_GetNumQueriesForChunk(split, 2, &count));
  EXPECT_EQ(7u, count);
  SplitQueryBlkFree(split);
  EXPECT_EQ(nullptr, SplitQueryBlkNew(0));
}

}  // namespace
}  // namespace quorl
