#include "runtime/threads/workers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>
#include <vector>

namespace quorl {
namespace {

TEST(Workers, EveryPartIsDoneOnceAndTheFirstByTheCaller) {
  for (int round = 0; round < 50; ++round) {
    std::vector<std::atomic<int>> done(8);
    std::thread::id first;
    run_workers(8, [&](int32_t part) {
      ++done[part];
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
                             ++ended;
                             if (part == 2) throw std::runtime_error("part 2");
                           }),
               std::runtime_error);
  EXPECT_EQ(ended, 4);
  release_workers();
  run_workers(2, [&](int32_t) { ++ended; });  // starts new threads
  EXPECT_EQ(ended, 6);
}

TEST(Workers, ThreadsWithPlacesAndTheirPartsAreNeverMoreThanThePlaces) {
  std::atomic<int> working = 0, most = 0, done = 0;
  const auto work = [&] {
    const int now = ++working;
    for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
    }
    std::this_thread::sleep_for(std::chrono::microseconds(300));
    ++done;
    --working;
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i) {
    threads.emplace_back([&] {
      const WorkerPlace place(3);
      work();
      run_workers(3, [&](int32_t) {
        work();
        run_workers(2, [&](int32_t) { work(); });
      });
      work();
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(done, 6 * (1 + 3 + 3 * 2 + 1));
  EXPECT_EQ(most, 3);
}

}  // namespace
}  // namespace quorl
