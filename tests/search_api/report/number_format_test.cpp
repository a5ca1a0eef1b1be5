/*
 * Checks how bit scores and e-values turn into short texts whose decimals, width and notation
 * depend on their size.
 */
#include "search_api/report/number_format.h"

#include <gtest/gtest.h>

namespace quorl {
namespace {

TEST(NumberFormat, ScoresHaveTheDecimalsAndWidthOfTheirSize) {
  // The cases sit on both sides of each change of format: an e-value of 0.00089 gives 9e-04, but
  // 0.0009 gives 0.001. Bits of 99.95 lose their fraction and become 99, whereas kWholeBits rounds
  // 9.95 to 10.
  const struct {
    double bit_score, evalue;
    int flags;
    const char *bits, *expect;
  } cases[] = {
      {9.95, 0, 0, " 9.9", "0.0"},
      {9.95, 1e-181, kWholeBits, "  10", "0.0"},
      {99.9, 3e-120, kShortExponent, "99.9", "e-120"},
      {99.95, 3e-120, 0, "  99", "3e-120"},
      {1234.9, 2.5e-99, kShortExponent, "1234", "2e-99"},
      {10000, 0.00089, 0, "1.000e+04", "9e-04"},
      {20, 0.0009, 0, "20.0", "0.001"},
      {20, 0.0996, 0, "20.0", "0.100"},
      {20, 0.125, 0, "20.0", "0.12"},
      {20, 9.96, 0, "20.0", "10.0"},
      {20, 10, 0, "20.0", "   10"},
      {20, 123456, 0, "20.0", "123456"},
  };
  for (const auto& one : cases) {
    const ScoreTexts texts = ScoreAndEvalueToBuffers(one.bit_score, one.evalue, one.flags);
    EXPECT_EQ(texts.bit_score, one.bits) << one.bit_score;
    EXPECT_EQ(texts.evalue, one.expect) << one.evalue;
  }
}

}  // namespace
}  // namespace quorl
