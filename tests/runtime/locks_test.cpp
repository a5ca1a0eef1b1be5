/*
 * Checks mutexes, semaphores and read-write locks by what a second thread can do while the first
 * holds them. A thread may take a lock again that it already holds, so asking from the holder
 * would prove nothing; the probes therefore run in a fresh thread that is joined before its answer
 * is used. Counters shared between threads are mostly plain integers, so that a failure to exclude
 * shows up as a wrong total.
 */
#include "runtime/threads/locks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "runtime/memory.h"
#include "tests/runtime/single_thread_build.h"

namespace quorl {
namespace {

// Joining before the return makes the write to result visible here and keeps the captured
// references alive. The function's result type must be default constructible.
template <class Function>
auto in_another_thread(Function function) {
  decltype(function()) result;
  std::thread([&] { result = function(); }).join();
  return result;
}

TEST(Locks, FirstUsersOfAMutexAgreeOnOneThatExcludes) {
  // The race to create the mutex happens just once for each null handle, hence the many rounds.
  // Four threads adding 100 each must reach 400.
  for (int round = 0; round < 50; ++round) {
    QelMutex mutex = nullptr;
    int count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        for (int j = 0; j < 100; ++j) {
          MutexGuard hold(mutex);
          ++count;
        }
      });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(count, 400);
    EXPECT_EQ(QelMutexDestroy(mutex), 0);
  }
}

TEST(Locks, AMutexIsFreeAfterAsManyUnlocksAsLocks) {
  QelMutex mutex = nullptr;
  // Gives back what it took, so asking does not change the state under test.
  auto can_lock = [&] {
    return in_another_thread([&] {
      if (QelMutexTryLock(mutex) != 0) return false;
      QelMutexUnlock(mutex);
      return true;
    });
  };
  QelMutexLockEx(&mutex);
  QelMutexLock(mutex);
  // This is the third hold by the same thread. Two unlocks leave one, which neither another
  // thread's unlock nor a destroy may end.
  EXPECT_EQ(QelMutexTryLockEx(&mutex), 0);
  QelMutexUnlock(mutex);
  QelMutexUnlock(mutex);
  EXPECT_FALSE(can_lock());
  EXPECT_EQ(in_another_thread([&] { return QelMutexUnlock(mutex); }), -1);
  EXPECT_EQ(QelMutexDestroy(mutex), -1);
  EXPECT_EQ(QelMutexUnlock(mutex), 0);
  EXPECT_TRUE(can_lock());
  EXPECT_EQ(QelMutexUnlock(mutex), -1);
  EXPECT_EQ(QelMutexDestroy(mutex), 0);
}

TEST(Locks, ASemaphoreHandsOverOneItemForEachPost) {
  // The consumer reads box after a post to items, and the producer writes it again after a post to
  // taken, so box needs no lock. The sum is 1000 * 1001 / 2 = 500500.
  QelSema items = QelSemaInit(0), room = QelSemaInit(2);
  EXPECT_EQ(QelSemaTryWait(items), -1);
  int box = 0, sum = 0;
  QelSema taken = QelSemaInit(0);
  std::thread consumer([&] {
    for (int i = 0; i < 1000; ++i) {
      QelSemaWait(items);
      sum += box;
      QelSemaPost(taken);
    }
  });
  for (int i = 1; i <= 1000; ++i) {
    box = i;
    QelSemaPost(items);
    QelSemaWait(taken);
  }
  consumer.join();
  EXPECT_EQ(sum, 500500);
  EXPECT_EQ(QelSemaTryWait(room), 0);
  EXPECT_EQ(QelSemaTryWait(room), 0);
  EXPECT_EQ(QelSemaTryWait(room), -1);
  for (QelSema semaphore : {items, room, taken}) QelSemaDestroy(semaphore);
}

class ReadWriteLock : public testing::Test {
 protected:
  ~ReadWriteLock() override { QelRWdestroy(lock_); }

  bool others_can(int (*try_lock)(QelRW, const char*, int32_t)) {
    return in_another_thread([&] {
      // A function pointer carries no default arguments, so the last two are passed explicitly.
      if (try_lock(lock_, nullptr, 0) != 0) return false;
      QelRWunlockEx(lock_);
      return true;
    });
  }
  bool others_can_read() { return others_can(QelRWtryrdlockEx); }
  bool others_can_write() { return others_can(QelRWtrywrlockEx); }

  QelRW lock_ = QelRWinit();
};

TEST_F(ReadWriteLock, ReadersShareAndWritersDoNot) {
  QelRWrdlockEx(lock_);
  EXPECT_TRUE(others_can_read());
  EXPECT_FALSE(others_can_write());
  // Trying to write fails even for the reader itself, as it does for others.
  EXPECT_EQ(QelRWtrywrlockEx(lock_), -1);
  QelRWunlockEx(lock_);

  QelRWwrlockEx(lock_);
  EXPECT_FALSE(others_can_read());
  EXPECT_EQ(in_another_thread([&] { return QelRWunlockEx(lock_); }), -1);
  // The writer may nest both kinds of hold. That makes three, so others stay out until the third
  // unlock.
  EXPECT_EQ(QelRWrdlockEx(lock_), 0);
  EXPECT_EQ(QelRWtrywrlockEx(lock_), 0);
  QelRWunlockEx(lock_);
  QelRWunlockEx(lock_);
  EXPECT_FALSE(others_can_read());
  QelRWunlockEx(lock_);
  EXPECT_TRUE(others_can_write());
  EXPECT_EQ(QelRWunlockEx(lock_), -1);
  EXPECT_TRUE(others_can_write());
}

TEST_F(ReadWriteLock, AReaderThatWritesGoesBackToReading) {
  QelRWrdlockEx(lock_);
  QelRWwrlockEx(lock_);
  EXPECT_FALSE(others_can_read());
  // The first unlock ends the writing and leaves the earlier hold for reading, so other readers
  // get in but writers do not.
  QelRWunlockEx(lock_);
  EXPECT_TRUE(others_can_read());
  EXPECT_FALSE(others_can_write());
  QelRWunlockEx(lock_);
  EXPECT_TRUE(others_can_write());
}

TEST_F(ReadWriteLock, AHoldForReadingMayBeReleasedByAnotherThread) {
  QelRWrdlockEx(lock_);
  EXPECT_EQ(in_another_thread([&] { return QelRWunlockEx(lock_); }), 0);
  EXPECT_TRUE(others_can_write());
}

// Every thread reads and then writes while it still reads. The writers exclude each other and the
// readers, and none waits for ever.
TEST_F(ReadWriteLock, ReadersThatWantToWriteTakeTurns) {
  int value = 0;
  std::atomic<int> writers = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int j = 0; j < 300; ++j) {
        QelRWrdlockEx(lock_);
        EXPECT_EQ(writers, 0);
        // Several threads can stand here as readers at once. If each waited for the others to stop
        // reading, none would go on, so a waiting reader must let another one write.
        QelRWwrlockEx(lock_);
        EXPECT_EQ(++writers, 1);
        ++value;
        --writers;
        QelRWunlockEx(lock_);
        QelRWunlockEx(lock_);
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(value, 1200);
}

TEST(SingleThreadLocks, SucceedWithoutEffect) {
  SingleThreadBuild single;
  QelMutex mutex = nullptr;
  EXPECT_EQ(QelMutexLockEx(&mutex), 0);
  // Locking creates nothing in this mode, so the handle stays null; explicit initialization still
  // returns a handle.
  EXPECT_EQ(mutex, nullptr);
  EXPECT_NE(QelMutexInit(&mutex), nullptr);
  EXPECT_EQ(QelMutexLock(mutex), 0);
  EXPECT_EQ(QelMutexDestroy(mutex), 0);
  EXPECT_EQ(QelRWinit(), nullptr);
  EXPECT_EQ(QelRWwrlockEx(nullptr), 0);
  EXPECT_EQ(QelRWunlockEx(nullptr), 0);
  EXPECT_EQ(QelSemaInit(1), nullptr);
  EXPECT_EQ(QelSemaWait(nullptr), 0);
}

}  // namespace
}  // namespace quorl
