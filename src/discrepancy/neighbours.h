// Which features of a sequence may touch a stretch of it, without looking at all of them.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

#include "seqaccess/features/index.h"

namespace quorl {

// Holds on to features in the order of the index. Some may touch anything: those that cross the
// origin of a circle, lie on other sequences, too, or have parts beyond their own ends, as when a
// circle's exons are spliced out of order.
class NearbyFeatures {
 public:
  explicit NearbyFeatures(std::span<const FeatureIndexContext> features) : features_(features) {
    ends_.assign(2 * count_, INT32_MAX);
    for (size_t i = 0; i < features.size(); ++i) {
      if (lies_anywhere(features[i])) {
        odd_.push_back(i);
      } else {
        ends_[count_ + i] = features[i].right;
      }
    }
    for (size_t i = count_ - 1; i > 0; --i) ends_[i] = std::max(ends_[2 * i], ends_[2 * i + 1]);
  }

  const FeatureIndexContext& operator[](size_t place) const { return features_[place]; }

  // visit(place) in order, from a place on.
  template <class Visit>
  void each_near(const FeatureIndexContext& to, size_t start, Visit visit) const {
    if (lies_anywhere(to)) {
      for (size_t i = start; i < features_.size(); ++i) visit(i);
      return;
    }
    size_t place = next_reaching(start, to.left);
    while (place < features_.size() && features_[place].left <= to.right) {
      visit(place);
      place = next_reaching(place + 1, to.left);
    }
    for (auto odd = std::lower_bound(odd_.begin(), odd_.end(), place); odd != odd_.end(); ++odd) {
      visit(*odd);
    }
  }

 private:
  static bool lies_anywhere(const FeatureIndexContext& at) {
    if (at.left < 0 || at.far_location) return true;
    const std::span ends(at.intervals, size_t(2 * at.interval_count));
    return std::any_of(ends.begin(), ends.end(),
                       [&](int32_t end) { return end < at.left || end > at.right; });
  }
  // The first place from this one on whose feature ends at `left` or behind it, or is odd; the
  // number of features when there is none.
  size_t next_reaching(size_t place, int32_t left) const {
    size_t node = count_ + place;
    while (ends_[node] < left) {  // on to the next subtree
      while (node % 2 == 1) node /= 2;
      ++node;
    }
    while (node < count_) node = ends_[2 * node] < left ? 2 * node + 1 : 2 * node;
    return node - count_;
  }

  std::span<const FeatureIndexContext> features_;
  // A tree of the rightmost ends, with the root at 1 and the features from `count_` on. Behind them
  // there is at least one leaf that reaches everything.
  const size_t count_ = std::bit_ceil(features_.size() + 1);
  std::vector<int32_t> ends_;
  std::vector<size_t> odd_;
};

}  // namespace quorl
