/*
 * Covers the layer that connects locks, log and registry to the runtime, together with its text
 * helpers. CONNECT_Init installs the three as process-wide objects, after which a message written
 * to the log arrives as a runtime error and a registry entry can be read back by section and name.
 * The remaining tests call lock handles, message composing, escaping, mask matching and the
 * checksum directly. Those that install global objects take them out again.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

#include "runtime/connect/connect_util.h"
#include "runtime/connect/runtime_adaptors.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/error_record.h"
#include "runtime/settings/config_values.h"

namespace quorl {
namespace {

// Composed messages are handed over in allocated memory, so the text is copied and then released
// with free.
std::string taken(char* text) {
  const std::string copy = text;
  std::free(text);
  return copy;
}

TEST(LockHandle, CleansUpWithItsLastReference) {
  std::string calls;
  MT_LOCK lock = MT_LOCK_Create(
      &calls,
      [](void* data, int action) {
        *static_cast<std::string*>(data) += std::to_string(action);
        return 1;
      },
      [](void* data) { *static_cast<std::string*>(data) += "x"; });
  MT_LOCK_AddRef(lock);
  // The second reference is still there, so the handle itself comes back. The next deletion drops
  // the last one, returns null and runs the cleanup, which is why "x" stands once and at the end
  // of the calls.
  EXPECT_EQ(MT_LOCK_Delete(lock), lock);
  EXPECT_EQ(MT_LOCK_DoInternal(lock, kLockRead), 1);
  EXPECT_EQ(MT_LOCK_Delete(lock), nullptr);
  EXPECT_EQ(calls, "102x");
  EXPECT_EQ(MT_LOCK_DoInternal(nullptr, kLockRead), -1);
}

TEST(LockHandle, WorksOverTheRuntimesLock) {
  MT_LOCK lock = MT_LOCK_c2c(nullptr, true);
  EXPECT_NE(MT_LOCK_DoInternal(lock, kLockRead), 0);
  // A reader holds the lock, so the attempt to write returns 0 at once. It succeeds after the
  // unlock.
  EXPECT_EQ(MT_LOCK_DoInternal(lock, kTryLockWrite), 0);
  EXPECT_NE(MT_LOCK_DoInternal(lock, kUnlock), 0);
  EXPECT_NE(MT_LOCK_DoInternal(lock, kTryLockWrite), 0);
  EXPECT_NE(MT_LOCK_DoInternal(lock, kUnlock), 0);
  MT_LOCK_Delete(lock);
}

TEST(Connect, JoinsLogAndRegistryToTheRuntime) {
  CONNECT_Init("connect_test");
  // At the highest level the warning is recorded without being shown. The old level is put back
  // below for the tests that follow.
  const int16_t shown = ErrSetMessageLevel(SEV_MAX);
  LOG_Write(CORE_GetLOG(), 3, 4, kLogWarning, "net", "dir/socket.cpp", 5, "slow", nullptr, 0);
  ErrorDescription last;
  EXPECT_TRUE(Qel_ErrFetch(&last));
  EXPECT_EQ(last.text, "slow");
  EXPECT_EQ(last.severity, SEV_WARNING);
  EXPECT_EQ(last.file, "socket.cpp");
  ErrSetMessageLevel(shown);

  char value[16];
  // The caller's default stands in as long as the entry has no value.
  EXPECT_STREQ(g_CORE_RegistryGET("CONN", "HOST", value, sizeof value, "default"), "default");
  EXPECT_TRUE(REG_Set(CORE_GetREG(), "CONN", "HOST", "here", kStoreTransient));
  EXPECT_STREQ(g_CORE_RegistryGET("CONN", "HOST", value, sizeof value, "default"), "here");

  // The host matches both domains regardless of case. Taking off the longer one leaves "db1",
  // whereas ".test" alone would leave "db1.HOME". A name that is nothing but a domain, or that has
  // no listed domain, gives null.
  REG_Set(CORE_GetREG(), "CONN", "LOCAL_DOMAINS", ".home.test .test", kStoreTransient);
  char host[] = "db1.HOME.TEST", bare[] = ".test", other[] = "db1.elsewhere";
  EXPECT_STREQ(UTIL_ZorvLocalHostName(host), "db1");
  EXPECT_EQ(UTIL_ZorvLocalHostName(bare), nullptr);
  EXPECT_EQ(UTIL_ZorvLocalHostName(other), nullptr);
  CORE_SetREG(nullptr);
  CORE_SetLOG(nullptr);
  CORE_SetLOCK(nullptr);
  Qel_FreeConfigStruct();
}

TEST(Connect, AFatalLogMessageEndsTheProgram) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Even without a log to write to, the fatal level exits with code 1.
  EXPECT_EXIT(LOG_Write(nullptr, 0, 0, kLogFatal, "", "", 0, "x", nullptr, 0),
              testing::ExitedWithCode(1), "");
}

TEST(Connect, ALineOfTheLogHasTheChosenParts) {
  LogMessage message{};
  message.message = "text";
  message.level = kLogNote;
  message.module = "net";
  message.file = "a.cpp";
  message.line = 7;
  EXPECT_EQ(taken(LOG_ComposeMessage(&message, 0)), "NOTE: text");
  EXPECT_EQ(taken(LOG_ComposeMessage(&message, kLogShowLevel | kLogOmitNoteLevel)), "text");
  EXPECT_EQ(taken(LOG_ComposeMessage(&message, kLogExactly)), "text");
  message.level = kLogTrace;
  // With the same flags of 0 the note above shows its level alone, while a trace also brings file,
  // line and module.
  EXPECT_EQ(taken(LOG_ComposeMessage(&message, 0)), "\"a.cpp\", line 7: [net] TRACE: text");
  message.raw_data = "\x01z";
  message.raw_size = 2;
  // Raw data follows the text even in the exact form. Byte 1 needs one octal digit here because
  // 'z' cannot be taken for another.
  EXPECT_EQ(taken(LOG_ComposeMessage(&message, kLogExactly)),
            "text\n#################### [BEGIN] Raw Data (2 bytes):\n\\1z\n"
            "#################### [END] Raw Data\n");
}

TEST(Connect, LogsToAFileFromALevelOn) {
  // The process number keeps test processes that run at the same time from sharing a log.
  const std::string path = testing::TempDir() + "connect_test." + std::to_string(getpid());
  ASSERT_TRUE(CORE_SetLOGFILE_NAME_Ex(path.c_str(), kLogWarning));
  LOG_Write(CORE_GetLOG(), 0, 0, kLogNote, "", "", 0, "small", nullptr, 0);
  LOG_Write(CORE_GetLOG(), 0, 0, kLogError, "", "", 0, "large", nullptr, 0);
  // The path leads through a regular file, so opening fails with ENOTDIR. The earlier log stays in
  // place and receives the complaint as its second line.
  EXPECT_FALSE(CORE_SetLOGFILE_NAME((path + "/missing").c_str()));
  CORE_SetLOG(nullptr);
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  EXPECT_EQ(text.str(), "ERROR: large\nERROR: Cannot open \"" + path + "/missing\" {error=" +
                            std::to_string(ENOTDIR) + "," + std::strerror(ENOTDIR) + "}\n");
  std::remove(path.c_str());
}

TEST(Connect, EscapesWhatDoesNotPrint) {
  auto escape = [](std::string data, bool full_octal) {
    // The first call gives room enough for the result, and the returned end tells how much of it
    // was used.
    std::string buffer(UTIL_PrintableStringSize(data.data(), data.size()), '\0');
    char* end = UTIL_PrintableString(data.data(), data.size(), buffer.data(), full_octal);
    return buffer.substr(0, static_cast<size_t>(end - buffer.data()));
  };
  // The digit '2' follows, so all three octal digits are needed: "\12a" would read as a newline
  // and an 'a'.
  EXPECT_EQ(escape("\x01"
                   "2a",
                   false),
            "\\0012a");
  EXPECT_EQ(escape("\x01"
                   "a\x0f"
                   "a",
                   false),
            "\\1a\\17a");
  EXPECT_EQ(escape("\x01"
                   "a\xff",
                   true),
            "\\001a\\377");
  // A newline becomes its escape followed by a backslash and a real line break, so the output
  // continues on a new line as a C string literal can.
  EXPECT_EQ(escape("\"'\\\t\n", false), "\\\"\\'\\\\\\t\\n\\\n");
}

TEST(Connect, AddsTheErrorToAMessage) {
  bool dynamic = false;
  // The blank, the period and the line end behind the reason are dropped before the closing brace.
  const char* text = ZorvMessagePlusError(&dynamic, "failed", 7, "Some reason. \n");
  EXPECT_STREQ(text, "failed {error=7,Some reason}");
  EXPECT_TRUE(dynamic);
  // Text and flag from the first call go back in. With neither a number nor a reason the same
  // pointer is returned, so a single free at the end is enough.
  text = ZorvMessagePlusError(&dynamic, text, 0, "more");
  EXPECT_STREQ(text, "failed {error=7,Some reason} {error=more}");
  EXPECT_EQ(ZorvMessagePlusError(&dynamic, text, 0, nullptr), text);
  std::free(const_cast<char*>(text));
}

TEST(Connect, MatchesWildCards) {
  EXPECT_TRUE(UTIL_MatchesMask("readme.txt", "*.TXT"));
  EXPECT_FALSE(UTIL_MatchesMaskEx("readme.txt", "*.TXT", false));
  EXPECT_TRUE(UTIL_MatchesMask("abc", "a?c"));
  EXPECT_FALSE(UTIL_MatchesMask("ac", "a?c"));
  // Two stars act like one. They can take the first "X", then 'b' matches, '?' takes the next "X"
  // and the last star takes "bc".
  EXPECT_TRUE(UTIL_MatchesMask("aXbXbc", "a**b?*"));
  EXPECT_FALSE(UTIL_MatchesMask("ab", "abc"));
  EXPECT_TRUE(UTIL_MatchesMask("", "*"));
}

TEST(Connect, TheChecksumIsTheKnownOne) {
  // This is the check value of CRC-32/MPEG-2, which neither reflects the bits nor inverts the
  // result. The CRC-32 used by zip gives 0xCBF43926 for the same digits.
  EXPECT_EQ(CRC32_Update(0xFFFFFFFF, "123456789", 9), 0x0376E6E7u);
}

}  // namespace
}  // namespace quorl
