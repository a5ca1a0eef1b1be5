/*
 * Tests the list of error messages and the note on masked repeats by capturing what is posted or
 * printed. One list goes through three ways of output, which treat the levels differently. The
 * printer is a global function pointer, so the test that replaces it must also put it back.
 */
#include "legacy_engine/core/messages.h"

#include <gtest/gtest.h>

#include "runtime/files/printed.h"
#include "tests/collected_posts.h"

namespace quorl {
namespace {

TEST(OlderMessages, ArePostedInTheirOrder) {
  QuorlErrorList list;
  QuorlConstructErrorMessage("SetUp", "no letters", kQuorlInfo, &list);
  // The percent sign must come out unchanged, which shows that the text is not used as a format.
  QuorlConstructErrorMessage(nullptr, "100%s wrong", kQuorlFatal, &list);
  // Level 7 is unknown: posting replaces the message with a complaint, the string form leaves it
  // out, and the extra print labels it UNKNOWN. The next call has no list, so its message is
  // dropped.
  QuorlConstructErrorMessage(nullptr, "odd", 7, &list);
  QuorlConstructErrorMessage("SetUp", "lost", kQuorlFatal, nullptr);
  const CollectedPosts posts;
  QuorlErrorPrint(list);
  EXPECT_EQ(posts.lines(), "SetUp: no letters\n100%s wrong\nUnknown QUORL error level\n");
  EXPECT_EQ(QuorlErrorToString(list), "INFO: SetUp: no letters\nFATAL: 100%s wrong\n");
  EXPECT_EQ(printed([&](FILE* file) { QuorlErrorPrintExtra(&list, false, file); }),
            "UNKNOWN: SetUp: no letters\nERROR: 100%s wrong\nUNKNOWN: odd\n");
  QuorlErrorPrinter = [](const char* line, FILE* file) { return std::fputc(*line, file); };
  EXPECT_EQ(printed([&](FILE* file) { QuorlErrorPrintExtra(&list, false, file); }), "UEU");
  // Without this, later tests in the same process would print only the first character of each
  // line.
  QuorlErrorPrinter = std::fputs;
}

TEST(OlderMessages, TellOfMaskedRepeats) {
  const auto note = [](const char* filter) {
    return printed([filter](FILE* file) { QuorlPrintFilterWarning(filter, false, file, false); });
  };
  // Here R is an argument within the S filter, so no note is due. It counts when it begins a part
  // of its own after a semicolon, as in the next case.
  EXPECT_EQ(note("S 10 1.8 R;D"), "");
  EXPECT_EQ(note("m S;R -d lines"),
            "NOTE: This query has been filtered for human repeats.\n"
            "This filtering is effective for 70-90% of all repeats.\n\n");
  EXPECT_FALSE(QuorlPrintFilterWarning(nullptr, false, stdout, false));
}

}  // namespace
}  // namespace quorl
