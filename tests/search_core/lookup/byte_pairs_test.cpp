// Words of two bytes in a row of them.
#include "search_core/lookup/byte_pairs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "tests/search_core/each_form.h"

namespace quorl::testing {
namespace {

// Words are drawn at random, so a pair can be drawn twice. The set keeps it once while BytePairs
// is given it again, and a place must still be reported once.
TEST(BytePairs, AreFoundAtTheirPlaces) {
  std::mt19937 random(5);
  for (const int word_count : {0, 1, 40, 300, 5000}) {
    BytePairs pairs;
    std::set<std::pair<uint8_t, uint8_t>> words;
    for (int i = 0; i < word_count; ++i) {
      const auto word = std::pair(uint8_t(random()), uint8_t(random()));
      words.insert(word);
      pairs.add(word.first, word.second);
    }
    pairs.finish();
    for (const size_t count : {1, 63, 64, 65, 1000}) {
      // A word that starts at place count - 1 takes its second byte from place count, so the row
      // needs one byte more than there are places.
      std::vector<uint8_t> bytes(count + 1);
      for (uint8_t& byte : bytes) byte = uint8_t(random());
      if (!words.empty()) {  // at both ends, and many in a row
        std::tie(bytes[0], bytes[1]) = *words.begin();
        std::tie(bytes[count - 1], bytes[count]) = *words.rbegin();
        // A run of one word at every second place from 200 makes many hits stand close together.
        for (size_t i = 200; i + 1 < std::min<size_t>(count, 300); i += 2) {
          std::tie(bytes[i], bytes[i + 1]) = *words.begin();
        }
      }
      std::vector<uint32_t> expected;
      for (uint32_t i = 0; i < count; ++i) {
        if (words.contains({bytes[i], bytes[i + 1]})) expected.push_back(i);
      }
      with_each_form([&] {
        // Beyond the largest possible number of places the buffer has kSpare more, and resize then
        // cuts it to the number that find returned.
        std::vector<uint32_t> places(count + BytePairs::kSpare);
        places.resize(pairs.find(bytes.data(), count, places.data()));
        EXPECT_EQ(places, expected) << word_count << " words, " << count << " bytes";
      });
    }
  }
}

}  // namespace
}  // namespace quorl::testing
