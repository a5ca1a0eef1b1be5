/*
 * Checks that type modules can be loaded while other threads load or look at them. One test lets
 * four threads load the same unit, the other adds modules while a reader keeps fetching the head
 * of the list.
 */
#include "objects/codec/unit.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "runtime/asn/module_text.h"
#include "runtime/asn/type_tree.h"

namespace quorl {
namespace {

TEST(Units, AreCompleteForEveryThreadThatLoadsThem) {
  static constexpr std::string_view kText =
      "Late-Module DEFINITIONS ::= BEGIN Late-Type ::= SEQUENCE { count INTEGER } END";
  constexpr bool (*kSlow)() = [] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return true;
  };
  // The slow need keeps the first load busy for 20 ms, so the other threads are likely to arrive
  // before the unit is complete.
  Unit unit{.tree_name = "late", .texts = {&kText, 1}, .needs = {&kSlow, 1}};
  std::atomic<int> complete = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] { complete += unit.load() && unit.type("Late-Type"); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(complete, 4);
}

TEST(Units, JoinTheOthersWhileThreadsBeginToWalkThem) {
  std::atomic<bool> done = false;
  std::thread reader([&] {
    AsnModule* first = nullptr;
    while (!done) {
      AsnModule* now = AsnAllModPtr();
      // Once seen, the head must not change, so new modules have to join behind it.
      EXPECT_TRUE(now == first || !first);
      first = now;
    }
  });
  static constexpr std::string_view kText = "Joining-Module DEFINITIONS ::= BEGIN END";
  for (int i = 0; i < 20; ++i) {
    const std::string name = "joining" + std::to_string(i);
    AsnModule* modules = AsnModulesFromText(name.c_str(), {&kText, 1});
    EXPECT_TRUE(AsnTreeLoad(name.c_str(), nullptr, nullptr, &modules));
  }
  // Without this the reader would never stop and join would wait forever.
  done = true;
  reader.join();
}

}  // namespace
}  // namespace quorl
