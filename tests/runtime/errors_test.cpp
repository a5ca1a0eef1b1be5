/*
 * Follows an error post through the runtime: to a handler if one is set, to the message hook if it
 * is severe enough, to the log in the chosen form, and for fatal posts to the end of the program.
 * The fixture releases the per-application state before and after a test, because levels, options,
 * log and handler are kept there. Posts that would end the program run in a child process as death
 * tests.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/error_record.h"
#include "runtime/errors/error_texts.h"
#include "runtime/errors/messages.h"
#include "runtime/memory.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// It lies outside the fixture because the hook is a lambda without captures and could not reach a
// member.
std::string shown;

// Each test starts with a fresh error state, an empty current directory and a message hook that
// keeps what it is given.
class Errors : public InTestDirectory {
 protected:
  Errors() {
    Qel_MemFree(Qel_RemoveAppProperty("ProgramName"));
    Qel_ReleaseAppContext();
    shown.clear();
    Qel_SetMessageHook([](int, int, const char*, const char* text) {
      shown += text;
      return 0;
    });
  }
  ~Errors() override { Qel_ReleaseAppContext(); }

  // The log, which is then empty again.
  static std::string take_log() {
    // Reading has to come first, since setting the log file again without the append flag empties
    // it.
    const std::string text = read("test.log");
    Qel_ErrSetLogfile("test.log", 0);
    return text;
  }
};

TEST_F(Errors, AreShownFromTheMessageLevelOn) {
  // A post below the message level returns 1 and never reaches the hook, but it is still recorded
  // and can be fetched once.
  EXPECT_EQ(post_error("CoreLib", SEV_WARNING, 1, 2, "quiet"), 1);
  EXPECT_EQ(shown, "");
  ErrorDescription last;
  EXPECT_TRUE(Qel_ErrFetch(&last));
  EXPECT_EQ(last.text, "quiet");
  EXPECT_EQ(last.file, "errors_test.cpp");
  EXPECT_FALSE(Qel_ErrFetch(&last));

  EXPECT_EQ(post_error("CoreLib", SEV_ERROR, 1, 2, "cannot read %s", "x"), 0);
  EXPECT_EQ(shown, "ERROR: cannot read x");
  // Setting returns the previous level and brings the new one into range: 0 becomes SEV_INFO and 9
  // becomes SEV_MAX.
  EXPECT_EQ(ErrSetMessageLevel(0), SEV_ERROR);
  EXPECT_EQ(ErrSetMessageLevel(9), SEV_INFO);
  EXPECT_EQ(ErrGetMessageLevel(), SEV_MAX);
}

TEST_F(Errors, AreLoggedWithTheChosenParts) {
  ErrSetOptFlags(EO_LOGTO_USRFILE);
  Qel_ErrSetLogfile("test.log", 0);
  post_error("CoreLib", SEV_WARNING, 12, 7, "bad %s", "x");
  // Codes are padded to three digits, so 12 and 7 appear as 012.007.
  EXPECT_EQ(take_log(), "WARNING: CoreLib [012.007] bad x\n");

  EXPECT_EQ(Qel_ErrUserInstall("seq1", 0), 1);
  EXPECT_EQ(Qel_ErrUserInstall("b", 0), 2);
  EXPECT_EQ(Qel_ErrUserInstall("c", 0), 3);
  EXPECT_TRUE(Qel_ErrUserDelete(2));
  // The lowest free number is given out again: 2 was released while 3 was still in use. After the
  // deletions below only "seq1" remains, and it appears in the log line.
  EXPECT_EQ(Qel_ErrUserInstall("d", 0), 2);
  EXPECT_TRUE(Qel_ErrUserDelete(2) && Qel_ErrUserDelete(3));
  ErrClearOptFlags(EO_LOG_SEVERITY | EO_LOG_CODES);
  ErrSetOptFlags(EO_LOG_FILELINE);
  // The context supplies the place for the post that follows it. Only the last part of the path is
  // printed.
  Qel_ErrSetContext("", "/a/b.cpp", 5);
  Qel_ErrPostEx(SEV_INFO, 0, 0, "text");
  EXPECT_EQ(take_log(), "{b.cpp, line 5} seq1 text\n");

  ErrSetLogLevel(SEV_ERROR);
  post_error("", SEV_WARNING, 0, 0, "unseen");
  EXPECT_EQ(take_log(), "");
}

TEST_F(Errors, ALogFileIsEmptiedOrGoesOnAndComesWithItsFirstLine) {
  write("test.log", "old\n");
  EXPECT_TRUE(Qel_ErrSetLogfile("test.log", kLogAppend | kLogBanner));
  // Appending keeps the old line, and the banner starts with an empty line of its own. Without the
  // append flag the old text is gone.
  EXPECT_TRUE(read("test.log").starts_with("old\n\n========================[ "));
  EXPECT_TRUE(Qel_ErrSetLogfile("test.log", kLogBanner));
  EXPECT_TRUE(read("test.log").starts_with("\n========================[ "));
  EXPECT_FALSE(Qel_ErrSetLogfile("missing/test.log", 0));
  // This flag puts off creating the file until something is printed to it.
  EXPECT_TRUE(Qel_ErrSetLogfile("later.log", kLogLater));
  ErrSetOptFlags(EO_LOGTO_USRFILE);
  EXPECT_FALSE(std::filesystem::exists("later.log"));
  Qel_ErrLogPrintf("%d lines\n", 1);
  EXPECT_EQ(read("later.log"), "1 lines\n");
  EXPECT_TRUE(Qel_ErrSetLogfile(nullptr, 0));
  EXPECT_EQ(Qel_ErrGetLogfile(), nullptr);
}

TEST_F(Errors, AHandlerComesFirstAndPostsFromInsideAreDropped) {
  // The counter is static because the handler captures nothing. If the post made inside were not
  // dropped, the handler would be called again and the count would exceed 1.
  static int calls = 0;
  Qel_ErrSetHandler([](const ErrorDescription* post) {
    ++calls;
    EXPECT_EQ(post->code, 3);
    post_error("", SEV_ERROR, 4, 0, "from inside");
    return 17;
  });
  // The handler's 17 becomes the result, and with a handler in charge even a fatal post returns.
  EXPECT_EQ(post_error("", SEV_FATAL, 3, 0, "handled"), 17);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(shown, "");
}

TEST_F(Errors, OlderOptionsAreSavedAndRestored) {
  int16_t first, second, none, log_option;
  Qel_ErrGetOpts(&first, &log_option);
  EXPECT_EQ(log_option, 2);
  Qel_ErrSetOpts(1, 1);
  EXPECT_EQ(ErrGetFatalLevel(), SEV_MAX);
  EXPECT_TRUE(ErrTestOptFlags(EO_LOGTO_USRFILE));
  Qel_ErrGetOpts(&second, nullptr);
  Qel_ErrGetOpts(&none, nullptr);
  EXPECT_EQ(none, 1);
  // The value from the first call brings back the state before the options were set: fatal level,
  // message level and no log file. The second value restores the later state, so the two need not
  // be used in reverse order. A third call had only the plain option 1 to give.
  Qel_ErrSetOpts(first, 0);
  EXPECT_EQ(ErrGetFatalLevel(), SEV_FATAL);
  EXPECT_EQ(ErrGetMessageLevel(), SEV_ERROR);
  EXPECT_FALSE(ErrTestOptFlags(EO_LOGTO_USRFILE));
  Qel_ErrSetOpts(second, 0);
  EXPECT_EQ(ErrGetFatalLevel(), SEV_MAX);
}

TEST_F(Errors, AMessageFileNamesAndExplainsCodes) {
  write("corelib.msg",
        "# The codes of the library. This line is longer than the others, and its end is no\n"
        "MODULE CoreLib\n"
        "$$ NoMemory, 1, SEV_REJECT\n"
        "Memory has run out.\n"
        "# a remark\n"
        "Close other programs.\n"
        "$^ Small, 2\n"
        "$$ Twice, 1\n"
        "lost\n"
        "$$ Last, 9\n"
        "no line end");
  ErrSetOptFlags(EO_LOGTO_USRFILE);
  Qel_ErrSetLogfile("test.log", 0);
  // Subcode 5 is unknown, so the text of code 1 is returned. A remark inside a text stays part of
  // it.
  const char* text = Qel_GetErrLongText("CoreLib", 1, 5);
  EXPECT_STREQ(text, "Memory has run out.\n# a remark\nClose other programs.\n");
  // The eighth line uses code 1 again. The first entry wins and the text under the second is
  // ignored.
  EXPECT_EQ(take_log(), "Code 1 duplicated, line 8\n");
  // Subcode 2 is known but has no text, and here the text of its code does not step in.
  EXPECT_EQ(Qel_GetErrLongText("CoreLib", 1, 2), nullptr);
  EXPECT_EQ(Qel_GetErrLongText("CoreLib", 7, 0), nullptr);
  EXPECT_STREQ(Qel_GetErrLongText("CoreLib", 9, 0), "no line end");

  post_error("CoreLib", SEV_INFO, 1, 2, "one");
  EXPECT_EQ(take_log(), "NOTE: CoreLib [NoMemory.Small] one\n");
  ErrSetOptFlags(EO_MSG_MSGTEXT);
  post_error("CoreLib", SEV_INFO, 1, 0, "two");
  // Without a subcode the severity from the message file replaces the SEV_INFO passed in. As a
  // REJECT the post is severe enough to be shown, and the option adds the long text.
  EXPECT_EQ(take_log(), "REJECT: CoreLib [NoMemory] two\n");
  EXPECT_EQ(shown, "REJECT: two\nMemory has run out.\n# a remark\nClose other programs.\n");

  write("other.msg", "$$ Code, 1\n");
  EXPECT_EQ(Qel_GetErrLongText("other", 1, 0), nullptr);
  EXPECT_EQ(take_log(), "Syntax error: \"MODULE\" expected, line 1\n");
}

// A post below the fatal level comes back, one at it ends the program with its code. The codes that
// the system would cut to 0 end it with 1.
TEST_F(Errors, AFatalPostNeverEndsWithSuccess) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(post_error("", SEV_FATAL, 3, 0, "x"), testing::ExitedWithCode(3), "");
  EXPECT_EXIT(post_error("", SEV_FATAL, 0, 0, "%s", ""), testing::ExitedWithCode(1), "");
  // An exit status keeps its low eight bits, and those of 256 are all zero.
  EXPECT_EXIT(post_error("", SEV_FATAL, 256, 0, "x"), testing::ExitedWithCode(1), "");
  EXPECT_EXIT(Qel_ErrPost(67, 1, "old form"), testing::ExitedWithCode(1), "");
  // A high message level hides the text only. Whether the program ends depends on the fatal level,
  // so the code is still 5.
  EXPECT_EXIT(
      {
        ErrSetMessageLevel(SEV_MAX);
        post_error("", SEV_FATAL, 5, 0, "unseen");
      },
      testing::ExitedWithCode(5), "");
  ErrSetFatalLevel(SEV_MAX);
  post_error("", SEV_FATAL, 3, 0, "survived");
  EXPECT_EQ(shown, "FATAL ERROR: survived");
}

TEST_F(Errors, AnAbnormalExitLeavesItsBannerInTheLog) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The hook is removed inside the child so that it cannot take the message away from the error
  // stream, which is what the pattern is matched against.
  EXPECT_EXIT(
      {
        Qel_SetMessageHook(nullptr);
        ErrSetOptFlags(EO_LOGTO_STDERR);
        Qel_AssertionFailed("a < b", "", "x.cpp", 7);
      },
      testing::ExitedWithCode(1),
      "Assertion Failed:  a < b\n  x.cpp, line 7\n.*File \"x.cpp\", line 7\n"
      "\n\\*\\*\\*\\*\\* ABNORMAL PROGRAM EXIT \\*\\*\\*\\*\\*\n");
}

}  // namespace
}  // namespace quorl
