/*
 * Checks how work is divided among threads and how places limit the number that work at once. The
 * counters are atomic because parts run side by side. What the parts capture by reference lives in
 * the test, which is sound only because run_workers returns after the last part and the threads
 * are joined.
 */
#include "runtime/threads/workers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <latch>
#include <stdexcept>
#include <thread>
#include <vector>

#include "runtime/threads/threads.h"

namespace quorl {
namespace {

TEST(Workers, EveryPartIsDoneOnceAndTheFirstByTheCaller) {
  for (int round = 0; round < 50; ++round) {
    std::vector<std::atomic<int>> done(8);
    std::thread::id first;
    run_workers(8, [&](int32_t part) {
      ++done[part];
      // Only the caller does part 0, so this plain variable is written by one thread.
      if (part == 0) first = std::this_thread::get_id();
    });
    for (const auto& times : done) EXPECT_EQ(times, 1);
    EXPECT_EQ(first, std::this_thread::get_id());
  }
}

TEST(Workers, PartsMayShareWorkOfTheirOwn) {
  std::atomic<int> done = 0;
  run_workers(4, [&](int32_t) { run_workers(4, [&](int32_t) { ++done; }); });
  EXPECT_EQ(done, 16);
}

TEST(Workers, AFailureReachesTheCallerAfterAllHaveEnded) {
  std::atomic<int> ended = 0;
  EXPECT_THROW(run_workers(4,
                           [&](int32_t part) {
                             // Counted before the throw, so the failed part is among the four as
                             // well.
                             ++ended;
                             if (part == 2) throw std::runtime_error("part 2");
                           }),
               std::runtime_error);
  EXPECT_EQ(ended, 4);
}

TEST(Workers, ThreadsWithPlacesAndTheirPartsAreNeverMoreThanThePlaces) {
  constexpr int kPlaces = 9;  // more than the other tests want, whose places stay
  constexpr int kThreads = 2 * kPlaces;
  std::atomic<int> working = 0, most = 0, done = 0;
  const auto work = [&] {
    const int now = ++working;
    // Raises the maximum without a lock: a failed exchange loads the newer value into seen, and
    // the loop ends once that is not smaller.
    for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
    }
    std::this_thread::sleep_for(std::chrono::microseconds(300));
    ++done;
    --working;
  };
  const std::function<void()> search = [&] {
    // Twice as many threads as places start, so half of them have to wait here.
    const WorkerPlace place(kPlaces);
    work();
    run_workers(kPlaces, [&](int32_t) {
      work();
      run_workers(2, [&](int32_t) { work(); });
    });
    work();
  };
  const auto run = [](void* search) -> void* {
    (*static_cast<const std::function<void()>*>(search))();
    return nullptr;
  };
  std::vector<QelThread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.push_back(QelThreadCreate(run, const_cast<std::function<void()>*>(&search)));
  }
  for (QelThread thread : threads) QelThreadJoin(thread, nullptr);
  // Each thread works once before, nine times in the parts, eighteen times in their parts and once
  // after: 18 * 29 = 522.
  EXPECT_EQ(done, kThreads * (1 + kPlaces + kPlaces * 2 + 1));
  EXPECT_LE(most, kPlaces);
}

TEST(Workers, WhoWaitsForAnotherThreadLeavesItsPlaceFree) {
  constexpr int kPlaces = 9;  // as above
  std::latch waiting(kPlaces), end(1);
  const std::function<void()> work = [&] {
    const WorkerPlace place(kPlaces);
    wait_for_other([&] {
      waiting.count_down();
      end.wait();
    });
  };
  const auto run = [](void* work) -> void* {
    (*static_cast<const std::function<void()>*>(work))();
    return nullptr;
  };
  std::vector<QelThread> threads;
  for (int i = 0; i < kPlaces; ++i) {
    threads.push_back(QelThreadCreate(run, const_cast<std::function<void()>*>(&work)));
  }
  // From here on all nine places are taken by threads that wait.
  waiting.wait();
  {
    // Would block for good if the waiting threads kept their places, as they are released only by
    // the next line. The block ends before the joins, so that all nine places are free for them
    // again.
    const WorkerPlace place(kPlaces);
    end.count_down();
  }
  for (QelThread thread : threads) QelThreadJoin(thread, nullptr);
}

}  // namespace
}  // namespace quorl
