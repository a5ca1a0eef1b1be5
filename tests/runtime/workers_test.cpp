#include "runtime/threads/workers.h"

#include <gtest/gtest.h>

#include <atomic>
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

}  // namespace
}  // namespace quorl
