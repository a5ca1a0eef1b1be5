// Which features of a sequence may touch a stretch of it, without looking at all of them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "objmgr/features/index.h"

namespace quorl {

// Holds on to features in the order of the index. Some may touch anything: those that cross the
// origin of a circle, lie on other sequences, too, or have parts beyond their own ends, as when a
// circle's exons are spliced out of order.
class NearbyFeatures {
 public:
  explicit NearbyFeatures(std::span<const FeatureIndexContext> features) : features_(features) {
    int32_t reach = INT32_MIN;
    for (size_t i = 0; i < features.size(); ++i) {
      is_odd_.push_back(lies_anywhere(features[i]));
      if (is_odd_[i]) odd_.push_back(i);
      reaches_.push_back(reach = std::max(reach, features[i].right));
    }
  }

  const FeatureIndexContext& operator[](size_t place) const { return features_[place]; }

  // visit(place) in order, from a place on.
  template <class Visit>
  void each_near(const FeatureIndexContext& to, size_t start, Visit visit) const {
    if (lies_anywhere(to)) {
      for (size_t i = start; i < features_.size(); ++i) visit(i);
      return;
    }
    const size_t first =
        size_t(std::lower_bound(reaches_.begin(), reaches_.end(), to.left) - reaches_.begin());
    size_t place = std::max(start, first);
    auto odd = std::lower_bound(odd_.begin(), odd_.end(), start);
    for (; odd != odd_.end() && *odd < place; ++odd) visit(*odd);
    for (; place < features_.size() && features_[place].left <= to.right; ++place) {
      if (features_[place].right >= to.left || is_odd_[place]) visit(place);
    }
    for (odd = std::lower_bound(odd, odd_.end(), place); odd != odd_.end(); ++odd) visit(*odd);
  }

 private:
  static bool lies_anywhere(const FeatureIndexContext& at) {
    if (at.left < 0 || at.far_location) return true;
    const std::span ends(at.intervals, size_t(2 * at.interval_count));
    return std::any_of(ends.begin(), ends.end(),
                       [&](int32_t end) { return end < at.left || end > at.right; });
  }
  std::span<const FeatureIndexContext> features_;
  std::vector<int32_t> reaches_;  // the rightmost end up to here
  std::vector<bool> is_odd_;
  std::vector<size_t> odd_;
};

}  // namespace quorl
