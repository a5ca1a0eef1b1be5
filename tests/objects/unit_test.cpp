#include "objects/codec/unit.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

namespace quorl {
namespace {

TEST(Units, AreCompleteForEveryThreadThatLoadsThem) {
  static constexpr std::string_view kText =
      "Late-Module DEFINITIONS ::= BEGIN Late-Type ::= SEQUENCE { count INTEGER } END";
  constexpr bool (*kSlow)() = [] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return true;
  };
  Unit unit{.tree_name = "late", .texts = {&kText, 1}, .needs = {&kSlow, 1}};
  std::atomic<int> complete = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] { complete += unit.load() && unit.type("Late-Type"); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(complete, 4);
}

}  // namespace
}  // namespace quorl
