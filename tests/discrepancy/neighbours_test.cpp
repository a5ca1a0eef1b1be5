/*
 * Checks NearbyFeatures against a plain scan of random but repeatable feature lists, where
 * each_near must hand its callback the same indices in the same order.
 */
#include "discrepancy/neighbours.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace quorl {
namespace {

// Held against a look at all features: some are long, some lie on other sequences, too.
TEST(Neighbours, AreAllThatTouchAStretchInTheirOrder) {
  std::minstd_rand random(3);
  for (const size_t count : {0, 1, 2, 7, 8, 100}) {
    std::vector<FeatureIndexContext> features(count);
    for (FeatureIndexContext& at : features) {
      at.left = int32_t(random() % 1000);
      at.right = at.left + int32_t(random() % (random() % 10 == 0 ? 900 : 20));
      at.far_location = random() % 20 == 0;
    }
    std::ranges::sort(features, {}, &FeatureIndexContext::left);
    const NearbyFeatures neighbours(features);
    for (size_t i = 0; i < count; ++i) {
      const FeatureIndexContext& to = features[i];
      // The second start leaves out the feature itself and those before it. For the last feature
      // it equals count, and nothing may be found.
      for (const size_t start : {size_t{0}, i + 1}) {
        std::vector<size_t> expected, found;
        for (size_t j = start; j < count; ++j) {
          const FeatureIndexContext& at = features[j];
          // Both ends belong to a feature, so 5 to 10 touches 10 to 12. A far location on either
          // side counts as near wherever it lies.
          const bool touches = at.left <= to.right && at.right >= to.left;
          if (touches || at.far_location || to.far_location) expected.push_back(j);
        }
        neighbours.each_near(to, start, [&](size_t j) { found.push_back(j); });
        EXPECT_EQ(found, expected) << i << " of " << count;
      }
    }
  }
}

}  // namespace
}  // namespace quorl
