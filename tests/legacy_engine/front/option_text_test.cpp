/*
 * Checks how a line of option letters is split into values and how such values reach the search
 * options. The splitter returns one entry for each letter of the given alphabet, in the alphabet's
 * order. The parser fills the options and puts the database name and the report sizes into the
 * extras.
 */
#include "legacy_engine/front/option_text.h"

#include <gtest/gtest.h>

#include "legacy_engine/core/options.h"

namespace quorl {
namespace {

TEST(OptionText, HasLettersWithValuesThatMayBeQuoted) {
  OptionValues values;
  // The entries follow "eFvx". The second -e replaces the first, quotes keep "m S" whole, and both
  // -v without a value and the absent x give no value.
  ASSERT_TRUE(QuorlParseInputString(" -e 1 -e0.001\n-F 'm S' -v", "eFvx", &values, nullptr));
  EXPECT_EQ(values, (OptionValues{"0.001", "m S", std::nullopt, std::nullopt}));

  const auto error = [&values](const char* text) {
    std::string error;
    EXPECT_FALSE(QuorlParseInputString(text, "eF", &values, &error));
    return error;
  };
  EXPECT_EQ(error("-e 1 -k 2"), "Character 'k' is not a valid option");
  EXPECT_EQ(error("-e 1 F 2"), "Invalid input string started from \"F 2\"");
  EXPECT_EQ(error("-e 1 -"), "Character '' is not a valid option");
}

TEST(OptionText, SetsOptions) {
  const OwnedOptions options(QUORLOptionNewEx("quorln", true, true));
  OptionTextExtras extras;
  // 99999 does not fit the 16-bit word length and ends up as 32767.
  ASSERT_TRUE(parse_quorl_options(options.get(),
                                  "-e 1e-5 -q -2 -W 99999 -d 'a b' -v 700 -b 30 -I 20 -P 1 -F 'm L'"
                                  " -t 18 -n T -p 97.5",
                                  nullptr, &extras));
  EXPECT_EQ(options->expect_value, 1e-5);
  EXPECT_EQ(options->mismatch_score, -2);
  EXPECT_EQ(options->word_length, INT16_MAX) << "the next possible value, not another one";
  EXPECT_EQ(options->max_subjects, 700);
  EXPECT_FALSE(options->two_passes);
  EXPECT_FALSE(options->two_hit_only);
  EXPECT_STREQ(options->filter_spec, "m L");
  EXPECT_EQ(options->template_length, 18);
  EXPECT_TRUE(options->greedy_dp_extension);
  EXPECT_FLOAT_EQ(options->min_identity, 97.5F);
  EXPECT_EQ(extras.database, "a b");
  EXPECT_EQ(extras.descriptions, 700);
  EXPECT_EQ(extras.alignments, 30);
}

}  // namespace
}  // namespace quorl
