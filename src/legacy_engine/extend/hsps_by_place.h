// Finds the HSPs of a list that lie over a place of the subject. A short query may have thousands
// in one chromosome, too many to hold each against all others.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "legacy_engine/core/hsp.h"

namespace quorl {

class HspsByPlace {
 public:
  // HSPs that are dropped from the list count no longer.
  explicit HspsByPlace(const std::vector<QUORL_HSP*>& hsps)
      : hsps_(hsps), stretches_(hsps.size() / kHspsEach + 1) {}

  // Each in its turn, when its extent is final.
  void add(size_t number) {
    const QUORL_Seg& subject = hsps_[number]->subject;
    const uint32_t first = number_of(subject.offset);
    const uint32_t count = number_of(subject.end) - first + 1;
    for (uint32_t i = 0; i < std::min<size_t>(count, stretches_.size()); ++i) {
      stretches_[(first + i) % stretches_.size()].push_back(number);
    }
  }

  // Whether test(hsp) holds for one that was added and touches the place. Others are tested, too.
  template <class Test>
  bool any_over(int32_t place, const Test& test) const {
    return std::ranges::any_of(
        over(place), [&](size_t number) { return hsps_[number] && test(*hsps_[number]); });
  }
  // The numbers of these HSPs, in the order of the list.
  std::span<const size_t> over(int32_t place) const {
    return stretches_[number_of(place) % stretches_.size()];
  }

 private:
  static constexpr size_t kHspsEach = 16;  // few HSPs are all in one stretch
  static constexpr int32_t kStretchBits = 10;

  static uint32_t number_of(int32_t place) { return static_cast<uint32_t>(place >> kStretchBits); }

  const std::vector<QUORL_HSP*>& hsps_;
  std::vector<std::vector<size_t>> stretches_;  // of the subject; distant ones share a list
};

}  // namespace quorl
