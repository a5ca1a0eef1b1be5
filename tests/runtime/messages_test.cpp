/*
 * Checks text formatting, message boxes and progress monitors, replacing the user's side with
 * hooks or captured standard error. Hooks, application properties and the progress callback are
 * global, so each test that sets a hook or callback removes it again; the console test relies on
 * no message hook being set. Messages pass through the formatter first, then to the hook or the
 * console.
 */
#include "runtime/errors/messages.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdint>
#include <string>

#include "runtime/errors/error_post.h"
#include "runtime/errors/progress_monitor.h"
#include "runtime/memory.h"
#include "runtime/text/format.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

extern const char* no_text;
const char* no_text = nullptr;  // visible outside, so that the compiler cannot know it

namespace {

// A null text for %s ends the output at that point, dropping whatever follows, such as the c or
// the last bar. A result without any characters comes back as null instead of an empty string.
TEST(Format, EndsBeforeANullText) {
  EXPECT_STREQ(Qel_TSPrintf("ab%sc", no_text), "ab");
  EXPECT_STREQ(Qel_TSPrintf("%*d %5.2f%% %lld %c %Lg %zu %s|%s|", 4, 7, 1.5, 1LL << 40, 'x', 2.5L,
                            sizeof(int), "text", no_text),
               "   7  1.50% 1099511627776 x 2.5 4 text|");
  EXPECT_EQ(Qel_TSPrintf("%s", no_text), nullptr);
  EXPECT_EQ(Qel_TSPrintf("%s", ""), nullptr);
  EXPECT_EQ(Qel_TSPrintf("%g", 1234567.0), std::string("1.23457e+06"));
}

// Global because the hooks capture nothing. It records the beep and the message in the order they
// happen.
std::string calls;

TEST(Messages, EachKindChoosesQuestionSeverityAndBeep) {
  Qel_SetMessageHook([](int key, int severity, const char* caption, const char* text) {
    calls += std::to_string(key) + "," + std::to_string(severity) + " " + caption + ":" + text;
    return 5;
  });
  Qel_SetBeepHook([] { calls += "beep "; });
  // Setting a property hands back the previous value, which the caller must free.
  Qel_MemFree(Qel_SetAppProperty("ProgramName", Qel_StringSave("demo")));
  const struct {
    int kind;
    const char* calls;
  } cases[] = {
      {kKeyYesNo, "5,1 demo:7 hits"},
      {kMessageOk, "1,1 demo:7 hits"},
      {kMessageAlert, "beep 1,3 demo:7 hits"},
      {kMessageNotice, "0,1 demo:7 hits"},
      {kMessageErrorNotice, "beep 0,3 demo:7 hits"},
      {12, "1,1 demo:7 hits"},
  };
  for (const auto& each : cases) {
    calls.clear();
    EXPECT_EQ(Qel_Message(each.kind, "%d hits", 7), 5);
    EXPECT_EQ(calls, each.calls);
  }
  // Each setter returns the hook it replaces, so the third call finds null.
  EXPECT_NE(Qel_SetMessageHook(nullptr), nullptr);
  EXPECT_NE(Qel_SetBeepHook(nullptr), nullptr);
  EXPECT_EQ(Qel_SetMessageHook(nullptr), nullptr);
}

TEST(Messages, TheConsoleNamesTheProgram) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(Qel_MsgAlert(kKeyNone, SEV_INFO, "demo", "%d hits", 7), kAnswerNone);
  EXPECT_EQ(Qel_MsgAlertStr(kKeyNone, SEV_INFO, nullptr, nullptr), kAnswerNone);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "[demo] 7 hits\n[NULL_Caption] NULL_Message\n");
}

TEST(Messages, AFatalOneEndsTheProgram) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(Qel_Message(kMessageAbort, "%s", ""), testing::ExitedWithCode(1), "");
}

// Returns an empty string if the new value did not cause any drawing.
std::string drawn(Monitor* monitor, int32_t value) {
  testing::internal::CaptureStderr();
  EXPECT_TRUE(Qel_MonitorIntValue(monitor, value));
  return testing::internal::GetCapturedStderr();
}

TEST(Monitors, DrawABarOfWhatIsDone) {
  auto line = [](int blanks_before, int cells, int blanks) {
    return "\r" + std::string(static_cast<size_t>(blanks_before), ' ') +
           std::string(static_cast<size_t>(cells), '#') +
           std::string(static_cast<size_t>(blanks), ' ');
  };
  testing::internal::CaptureStderr();
  Monitor* monitor = Qel_MonitorIntNewEx("Scan", 0, 100, false);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "\n\n<<< Scan >>>\n<-0       --------------------     100->\n");
  EXPECT_EQ(drawn(monitor, 0), "");
  // The bar has 40 cells for 100 steps, so 50 fills 20. 51 comes to 20.4, still 20 cells, and
  // nothing is redrawn.
  EXPECT_EQ(drawn(monitor, 50), line(0, 20, 20));
  EXPECT_EQ(drawn(monitor, 51), "");
  EXPECT_EQ(drawn(monitor, 100), line(0, 40, 0));
  // A value of the wrong kind is ignored and does not count as a cancellation.
  EXPECT_TRUE(Qel_MonitorStrValue(monitor, "wrong kind"));
  Qel_MonitorFree(monitor);

  monitor = Qel_MonitorIntNewEx("Down", 100, 0, false);
  EXPECT_EQ(drawn(monitor, 75), line(10, 30, 0));
  EXPECT_EQ(drawn(monitor, 0), line(0, 40, 0));
  Qel_MonitorFree(monitor);

  // The range is 2^32 - 1, more than an int can hold, so the difference must be formed in a wider
  // type. Zero lies in the middle and fills 20 cells.
  monitor = Qel_MonitorIntNewEx("Wide", INT_MIN, INT_MAX, false);
  EXPECT_EQ(drawn(monitor, 0), line(0, 20, 20));
  Qel_MonitorFree(monitor);
  EXPECT_FALSE(Qel_MonitorIntValue(nullptr, 1));
}

TEST(Monitors, AStringMonitorServesAsProgressCallback) {
  EXPECT_TRUE(Qel_ProgMon("nobody listens"));
  Monitor* monitor = Qel_MonitorStrNewEx("Load", 10, false);
  Qel_SetProgMon(Qel_StdProgMon, monitor);
  testing::internal::CaptureStderr();
  EXPECT_TRUE(Qel_ProgMon("tree"));
  EXPECT_TRUE(Qel_ProgMon("longer than ten"));
  // Texts are centred in ten columns, so tree gets three blanks on each side, and longer ones are
  // cut.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "\r<<<    tree    >>>\r<<< longer tha >>>");
  // Cancelling shows up as false from the next progress call, which is how the working code learns
  // of it.
  monitor->cancelled = true;
  EXPECT_FALSE(Qel_ProgMon(""));
  // The callback holds the monitor's address, so it is removed before the monitor is freed.
  Qel_SetProgMon(nullptr, nullptr);
  Qel_MonitorFree(monitor);

  monitor = Qel_MonitorStrNewEx(nullptr, 100, false);
  // For a string monitor this field holds the width, limited here from 100 to 72.
  EXPECT_EQ(monitor->first, 72);
  Qel_MonitorFree(monitor);
}

}  // namespace
}  // namespace quorl
