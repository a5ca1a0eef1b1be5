/*
 * Checks how typed text is read: numbers, gaps between letters, and the place where a pattern fits
 * best.
 */
#include "align/typed_text.h"

#include <gtest/gtest.h>

namespace quorl {
namespace {

TEST(TypedNumbers, HaveDigitsAndNothingElse) {
  // A blank ends the number, so "12 13" gives 12 and "- 5" gives 0, but "+ -" has no digit at all
  // and gives nothing. 32768 is one more than an int16_t can hold.
  const std::pair<const char*, std::optional<int16_t>> cases[] = {
      {" -12", -12}, {"+7", 7},     {"12a", {}}, {"+ -", {}},
      {"", {}},      {"12 13", 12}, {"- 5", 0},  {"32768", {}},
  };
  for (const auto& [text, number] : cases) EXPECT_EQ(CCStrToInt(text), number) << text;
  EXPECT_EQ(CCStrToLong("32768"), 32768);
}

TEST(TypedLetters, TellTheirGaps) {
  const TextGaps gaps = getgapsfromstring("AC-GT");
  EXPECT_EQ(gaps.kind, TextGaps::kSomeGaps);
  EXPECT_EQ(gaps.is_gap, (std::vector<bool>{0, 0, 1, 0, 0}));
  EXPECT_EQ(getgapsfromstring("AC-GT", 3, 99).kind, TextGaps::kNoGap);
  EXPECT_EQ(getgapsfromstring("--").kind, TextGaps::kNoLetter);
  // The end isn't included: positions 1 and 2 are gaps, and the b at 3 counts only when no end is
  // given.
  EXPECT_TRUE(stringhasnochar("a--b", 1, 3));
  EXPECT_FALSE(stringhasnochar("a--b", 1));
  EXPECT_FALSE(stringhasnocharplus(" -"));
  EXPECT_FALSE(not_empty_string("  x", 2));
  EXPECT_TRUE(not_empty_string("  x", 3));
  // Only the small letters change here, and their order stays.
  EXPECT_EQ(complement_string("acgtNA"), "tgcaNA");
}

TEST(Patterns, StandWhereMostOfThemIsEqual) {
  const auto place = [](const char* text, const char* pattern) {
    const TextMatch place = compare_string(text, pattern);
    return std::pair(place.offset, place.percent);
  };
  EXPECT_EQ(place("xxACGT", "ACG"), std::pair(2, 100));
  EXPECT_EQ(place("ACxACG", "ACG"), std::pair(3, 100));  // "G" at the end alone is shorter
  // With no equal letter the place is 0 at 0 percent; an empty pattern has no place, which is -1.
  EXPECT_EQ(place("xxx", "ACG"), std::pair(0, 0));
  EXPECT_EQ(place("ACG", ""), std::pair(-1, 0));
}

}  // namespace
}  // namespace quorl
