/*
 * Checks starting, joining and ending threads, and what belongs to a single thread: exit handlers,
 * slots, properties and error settings. Thread functions are plain function pointers, so their
 * lambdas capture nothing and reach shared things through statics or their argument. Handlers and
 * cleanups append letters to order, which has no lock; the tests read it after joining the thread
 * that wrote it. Tests that use it clear it first, and changes to the properties or error options
 * of the test's own thread are mostly undone at the end.
 */
#include "runtime/threads/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <string>
#include <thread>

#include "runtime/errors/error_log.h"
#include "runtime/memory.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"
#include "runtime/threads/thread_slots.h"
#include "tests/runtime/single_thread_build.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

std::string order;  // what the functions below did, one letter for each

void note(void* letter) { order += *static_cast<const char*>(letter); }

TEST(Threads, JoiningGivesTheResult) {
  QelThread thread = QelThreadCreate([](void* text) -> void* { return text; }, &order);
  void* result = nullptr;
  EXPECT_EQ(QelThreadJoin(thread, &result), 0);
  EXPECT_EQ(result, &order);
  thread = QelThreadCreate(
      [](void*) -> void* {
        // Ends the thread here with its own result; the null below would show if the call came
        // back.
        QelThreadExit(&order);
        return nullptr;
      },
      nullptr);
  result = nullptr;
  EXPECT_EQ(QelThreadJoin(thread, &result), 0);
  EXPECT_EQ(result, &order);
  EXPECT_EQ(QelThreadJoin(nullptr, &result), -1);
}

TEST(Threads, JoinAllWaitsForDetachedThreads) {
  static std::atomic<int> ended = 0;
  for (int i = 0; i < 8; ++i) {
    QelThreadCreateEx(
        [](void*) -> void* {
          // The pause makes it likely that the threads still run when the joining starts; without
          // waiting, the count would fall short of 8.
          std::this_thread::sleep_for(std::chrono::milliseconds(20));
          ++ended;
          return nullptr;
        },
        nullptr, kThreadDetached, 0, nullptr, nullptr);
  }
  EXPECT_EQ(QelThreadJoinAll(), 0);
  EXPECT_EQ(ended, 8);
}

TEST(Threads, JoinAllLeavesDaemonsAlone) {
  // Static, because the daemon may still use it after the test has returned.
  static std::atomic<bool> may_end = false;
  QelThreadCreateEx(
      [](void*) -> void* {
        may_end.wait(false);
        return nullptr;
      },
      nullptr, kThreadDaemon, 0, nullptr, nullptr);
  // Would hang if it waited for the daemon, which is released only afterwards.
  EXPECT_EQ(QelThreadJoinAll(), 0);
  may_end = true;
  may_end.notify_all();
}

TEST(Threads, ExitHandlersRunFromTheLastToTheFirst) {
  static char letters[] = "ABCX";
  order.clear();
  QelThread thread = QelThreadCreateEx(
      [](void*) -> void* {
        QelThreadAddOnExit(note, &letters[0]);
        QelThreadAddOnExit(note, &letters[1]);
        QelThreadAddOnExit(note, &letters[1]);
        QelThreadAddOnExit(note, &letters[2]);
        // Removes both entries for B, as they have the same function and argument.
        QelThreadRemoveOnExit(note, &letters[1]);
        return nullptr;
      },
      nullptr, 0, 0, note, &letters[3]);
  QelThreadJoin(thread, nullptr);
  // X was given when the thread was created, before the others, and so runs last.
  EXPECT_EQ(order, "CAX");
}

TEST(Threads, StartWithTheSettingsOfTheirCreatorAndKeepTheirOwn) {
  // The call returns the former value, here a text that has to be freed.
  Qel_MemFree(Qel_SetAppProperty("ProgramName", Qel_StringSave("counter")));
  Qel_SetAppProperty("mine", &order);
  ErrorOptions before;
  ErrSaveOptions(&before);
  ErrSetOptFlags(EO_LOG_FILELINE);
  QelThread thread = QelThreadCreate(
      [](void*) -> void* {
        EXPECT_STREQ(static_cast<char*>(Qel_GetAppProperty("ProgramName")), "counter");
        // "ProgramName" is handed on to a new thread, while a property of another name stays with
        // its creator.
        EXPECT_EQ(Qel_GetAppProperty("mine"), nullptr);
        EXPECT_TRUE(ErrTestOptFlags(EO_LOG_FILELINE));
        EXPECT_STREQ(Qel_ErrGetLogfile(), "error.log");
        // Clears the flag in this thread's options alone; the creator finds its own still set
        // after the join.
        ErrClearOptFlags(EO_LOG_FILELINE);
        return nullptr;
      },
      nullptr);
  QelThreadJoin(thread, nullptr);
  EXPECT_TRUE(ErrTestOptFlags(EO_LOG_FILELINE));
  ErrRestoreOptions(&before);
  Qel_RemoveAppProperty("mine");
}

TEST(Threads, ThatOthersStartReleaseTheirErrorStateToo) {
  const TestDirectory directory;
  const auto open_files = [] {
    using std::filesystem::directory_iterator;
    // Listing the directory opens a descriptor too, but it is in every count and so drops out of
    // the comparison.
    return std::distance(directory_iterator("/proc/self/fd"), directory_iterator());
  };
  const auto before = open_files();
  // A std::thread does not go through QelThreadCreate, so the log file has to be closed when the
  // thread itself ends.
  std::thread([&] {
    Qel_ErrSetLogfile("thread.log", 0);
    ErrSetOptFlags(EO_LOGTO_USRFILE);
    Qel_ErrLogPrintStr("something");
    EXPECT_EQ(open_files(), before + 1);
  }).join();
  EXPECT_EQ(open_files(), before);
}

TEST(Threads, NoneStartsInASingleThreadProgram) {
  SingleThreadBuild single;
  static char letter = 'A';
  order.clear();
  EXPECT_EQ(QelThreadCreate([](void*) -> void* { return nullptr; }, nullptr), nullptr);
  EXPECT_FALSE(QelThreadsAvailable());
  EXPECT_TRUE(QelThreadCompare(QelThreadSelf(), nullptr));
  EXPECT_EQ(QelThreadJoin(nullptr, nullptr), -1);
  QelThreadAddOnExit(note, &letter);
  // With a single thread this runs the handlers and returns, otherwise the check below would not
  // be reached.
  QelThreadExit(nullptr);
  EXPECT_EQ(order, "A");
}

TEST(ThreadSlots, CleanUpWhatIsReplacedAndWhatIsLeftAtTheEnd) {
  static QelTls first = 0, second = 0;
  static char letters[] = "ABC";
  order.clear();
  auto cleanup = [](QelTls, void* value) { note(value); };
  QelTlsSetValue(&first, &letters[0], cleanup);
  QelThread thread = QelThreadCreate(
      [](void* own_cleanup) -> void* {
        const auto clean = reinterpret_cast<TlsCleanup>(own_cleanup);
        // Starts as something other than null, to show that an empty slot writes null.
        void* value = &letters;
        EXPECT_TRUE(QelTlsGetValue(first, &value));
        EXPECT_EQ(value, nullptr);
        QelTlsSetValue(&first, &letters[0], clean);
        // Setting the value that is already there must not clean it up, as it stays in use.
        QelTlsSetValue(&first, &letters[0], clean);
        EXPECT_EQ(order, "");
        QelTlsSetValue(&first, &letters[1], clean);
        EXPECT_EQ(order, "A");
        QelTlsSetValue(&second, &letters[2], clean);
        return nullptr;
      },
      reinterpret_cast<void*>(+cleanup));
  QelThreadJoin(thread, nullptr);
  // A was replaced while the thread ran. At its end the second slot is cleaned before the first, C
  // and then B.
  EXPECT_EQ(order, "ACB");
  void* value = nullptr;
  QelTlsGetValue(first, &value);
  EXPECT_EQ(value, &letters[0]);
  // Removing the value calls its cleanup, which adds the last A.
  QelTlsSetValue(&first, nullptr, tls_clear);
  EXPECT_EQ(order, "ACBA");
}

TEST(ThreadContext, PropertiesAreWalkedInOrderAndKeepTheirShape) {
  static std::string names;
  int value = 0, other = 0;
  for (const char* name : {"b", "a", "c"}) EXPECT_EQ(Qel_SetAppProperty(name, &value), nullptr);
  EXPECT_EQ(Qel_SetAppProperty("a", &other), &value);
  auto walk = [](const char* name, void* own) {
    names += name;
    // During a walk the set of properties is locked: both calls return null and change nothing, as
    // the checks after the walk show.
    EXPECT_EQ(Qel_SetAppProperty("new", own), nullptr);
    EXPECT_EQ(Qel_RemoveAppProperty("a"), nullptr);
    return *name != 'b';
  };
  // The count includes the property at which the walk was stopped.
  EXPECT_EQ(Qel_EnumAppProperties([](const char*, void*) { return false; }), 1);
  names.clear();
  Qel_EnumAppProperties(walk);
  // Looks for "ab" instead of comparing the whole, since properties set by other tests may be
  // walked too.
  EXPECT_NE(names.find("ab"), names.npos);
  EXPECT_EQ(names.find('c'), names.npos);
  EXPECT_EQ(Qel_GetAppProperty("new"), nullptr);
  EXPECT_EQ(Qel_RemoveAppProperty("a"), &other);
  for (const char* name : {"b", "c"}) EXPECT_EQ(Qel_RemoveAppProperty(name), &value);
}

TEST(ThreadContext, TheScratchBufferGrowsByWholeSteps) {
  auto* buffer = static_cast<char*>(Qel_GetScratchBuffer(10));
  // Fifteen letters and the zero need 16 bytes, although 10 were asked for; this relies on the
  // rounding up.
  Qel_StringCpy(buffer, "fifteen letters");
  EXPECT_EQ(Qel_GetScratchBuffer(16), buffer);
  EXPECT_STREQ(buffer, "fifteen letters");
  EXPECT_NE(Qel_GetScratchBuffer(17), nullptr);
  EXPECT_EQ(Qel_GetScratchBuffer(0), nullptr);
}

}  // namespace
}  // namespace quorl
