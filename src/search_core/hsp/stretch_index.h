// Finds those of many stretches that reach into another one, without a look at the rest.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace quorl {

// Keep the object: it keeps its memory.
class StretchIndex {
 public:
  struct Stretch {
    int32_t group;  // stretches of different groups don't meet
    int32_t begin, end;
    int32_t number;
    int32_t furthest_end = 0;  // of the group's stretches up to this one
  };

  void clear() { stretches_.clear(); }
  void add(const Stretch& stretch) { stretches_.push_back(stretch); }

  // Call it when all are added. Those with the same begin stay in their order.
  void sort() {
    std::ranges::stable_sort(stretches_, [](const Stretch& a, const Stretch& b) {
      return a.group != b.group ? a.group < b.group : a.begin < b.begin;
    });
    for (size_t i = 0; i < stretches_.size(); ++i) {
      Stretch& stretch = stretches_[i];
      const bool same_group = i > 0 && stretches_[i - 1].group == stretch.group;
      stretch.furthest_end =
          same_group ? std::max(stretch.end, stretches_[i - 1].furthest_end) : stretch.end;
    }
  }

  // All that begin before `before` and end at `from` or behind it, and perhaps some that don't.
  std::span<const Stretch> reaching(int32_t group, int64_t from, int64_t before) const {
    const auto first = std::ranges::partition_point(stretches_, [=](const Stretch& stretch) {
      return stretch.group < group || (stretch.group == group && stretch.furthest_end < from);
    });
    const auto last = std::partition_point(first, stretches_.end(), [=](const Stretch& stretch) {
      return stretch.group == group && stretch.begin < before;
    });
    return {first, last};
  }

 private:
  std::vector<Stretch> stretches_;
};

}  // namespace quorl
