/*
 * Parses filter strings into option structures and checks what is written back, merged or
 * rejected. Writing back gives one fixed spelling, so the tests compare text instead of single
 * fields. Parsing and validation are separate steps: a string can be well formed and still not
 * suit the program. The caller frees the options, the written text and the messages.
 */
#include "search_core/engine/filter_options.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <tuple>

#include "search_core/engine/messages.h"

namespace quorl {
namespace {

TEST(FilterStrings, AreReadAndWrittenBack) {
  const struct {
    QuorlProgramNumber program;
    const char* text;
    const char* written;  // null for an error
  } cases[] = {
      {kQuorlp, nullptr, "F"},
      {kQuorlp, "f", "F"},
      {kQuorlp, "L;m;", "L;m;"},
      {kQuorlp, "m L", "L;m;"},
      {kQuorlp, "m D", "L;m;"},
      {kQuorln, "D 10 32 2", "D 10 32 2;"},
      {kQuorlp, "S 10 1.8 2.1", "S 10 1.8 2.1;"},
      {kQuorln, "D 10 32", nullptr},
      {kQuorln, "D 10 32 2 4", nullptr},
      {kQuorln, "R -d  my repeats;L", "L;R -d my repeats;"},
      {kQuorln, "W -t 9606", "W -t 9606;"},
      {kQuorln, "W -d masks more", "W -d masks;"},
      {kQuorlp, "m", "F"},
  };
  // Several spellings lead to one text: filters come out in a fixed order, each closed by a
  // semicolon, and "m" without a filter counts as no filtering, "F".
  for (const auto& [program, text, written] : cases) {
    SQuorlFilterOptions* options = nullptr;
    Quorl_Message* messages = nullptr;
    const int16_t status = QuorlFilteringOptionsFromString(program, text, &options, &messages);
    EXPECT_EQ(written ? 0 : 1, status) << text;
    if (written) {
      char* back = QuorlFilteringOptionsToString(options);
      EXPECT_STREQ(written, back);
      std::free(back);
    } else {
      // The message quotes only the arguments: text + 2 skips the letter and the blank, so "D 10
      // 32" is reported as "10 32".
      EXPECT_EQ("Error parsing filter string: " + std::string(text + 2), messages->message);
      EXPECT_EQ(nullptr, options);
    }
    SQuorlFilterOptionsFree(options);
    Quorl_MessageFree(messages);
  }
}

TEST(FilterOptions, MergeKeepsWhatWasChanged) {
  SQuorlFilterOptions *first, *second, *both;
  QuorlFilteringOptionsFromString(kQuorln, "D 30 64 1", &first, nullptr);
  QuorlFilteringOptionsFromString(kQuorln, "m D 20 32 2;R -d other", &second, nullptr);
  SQuorlFilterOptionsMerge(&both, first, second);
  // The values 20, 64 and 1 count as unchanged and give way to the other side, so 30 comes from
  // the first string and 32 and 2 from the second.
  char* text = QuorlFilteringOptionsToString(both);
  EXPECT_STREQ("D 30 32 2;R -d other;m;", text);
  std::free(text);
  for (SQuorlFilterOptions* options : {first, second, both}) SQuorlFilterOptionsFree(options);
}

TEST(FilterOptions, AreCheckedAgainstTheProgram) {
  const std::tuple<QuorlProgramNumber, const char*, int16_t> cases[] = {
      {kQuorln, "L", 0},   {kQuorlp, "L", 0},   {kQuorlp, "D", 201},
      {kQuorln, "S", 201}, {kQuorlp, "R", 201}, {kQuorln, "R -d ", 75},
  };
  for (const auto& [program, text, status] : cases) {
    SQuorlFilterOptions* options = nullptr;
    // The parser's status is left aside because the validator is under test: "R -d " with an empty
    // name gets as far as validation and fails there with 75.
    QuorlFilteringOptionsFromString(program, text, &options, nullptr);
    EXPECT_EQ(status, SQuorlFilterOptionsValidate(program, options, nullptr)) << text;
    SQuorlFilterOptionsFree(options);
  }
}

}  // namespace
}  // namespace quorl
