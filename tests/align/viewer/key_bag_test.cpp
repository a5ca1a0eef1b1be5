/*
 * Checks a sorted bag of key and data pairs against a plain vector kept in the same order, and
 * then what it answers without a comparison, pairs or a bag.
 */
#include "align/viewer/key_bag.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace quorl {
namespace {

// Plain subtraction is enough, since the keys compared here are too small to overflow.
int32_t by_value(const void* a, const void* b) {
  return *static_cast<const int32_t*>(a) - *static_cast<const int32_t*>(b);
}

TEST(KeyBag, PutsEqualKeysInFrontOfEachOther) {
  std::mt19937 random(3);
  for (int round = 0; round < 200; ++round) {
    const KeyBag bag(B_NewGlobal(by_value, 2));
    std::vector<int32_t> keys(random() % 12);
    // Keys are even numbers from 0 to 10, so the odd ones looked up below are sure to be missing.
    for (int32_t& key : keys) key = int32_t(random() % 6) * 2;
    std::vector<int32_t*> expected;
    for (int32_t& key : keys) {
      B_Insert(bag.get(), &key, &key);
      // lower_bound puts a new key before its equals. Comparing addresses instead of values then
      // shows whether the bag does the same.
      expected.insert(std::ranges::lower_bound(expected, key, {}, [](int32_t* p) { return *p; }),
                      &key);
    }
    ASSERT_EQ(bag->pairs.size(), expected.size());
    for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(bag->pairs[i].data, expected[i]);
    for (int32_t key = -1; key < 12; ++key) {
      const auto* found = static_cast<const int32_t*>(B_GetBag(bag.get(), &key));
      ASSERT_EQ(found != nullptr, std::ranges::find(keys, key) != keys.end());
      EXPECT_EQ(found ? *found : key, key);
    }
  }
}

TEST(KeyBag, AnswersWithoutPairsAndWithoutABag) {
  EXPECT_EQ(B_NewGlobal(nullptr, 1), nullptr);
  const KeyBag bag(B_NewGlobal(by_value, 0));
  EXPECT_EQ(bag->grow_by, 64);
  const int32_t key = 1;
  bool not_found = false;
  // An empty bag answers 0 and sets not_found, while a null bag gives INT32_MIN.
  EXPECT_EQ(B_Get(bag.get(), &key, &not_found), 0);
  EXPECT_TRUE(not_found);
  EXPECT_EQ(B_Get(nullptr, &key, &not_found), INT32_MIN);
  EXPECT_EQ(B_Insert(bag.get(), nullptr, nullptr), 0);
  EXPECT_TRUE(bag->pairs.empty());
}

}  // namespace
}  // namespace quorl
