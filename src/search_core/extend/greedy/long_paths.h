// Where the longest alignments of two sequences lead through. From such a place another extension
// would only find the same alignment again, and take as long.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

namespace quorl {

class LongPaths {
 public:
  // Pairs of letters without a gap between them.
  struct Run {
    int32_t query, subject;  // the first pair
    int32_t count;
  };

  // Gives all runs of an alignment, from left to right.
  void add(std::vector<Run> path) { paths_.push_back(std::move(path)); }

  bool lead_through(int32_t query, int32_t subject) const {
    return std::ranges::any_of(paths_, [=](const std::vector<Run>& path) {
      const auto next = std::ranges::upper_bound(path, query, {}, &Run::query);
      if (next == path.begin()) return false;
      const Run& run = *(next - 1);
      return query - run.query == subject - run.subject && query - run.query < run.count;
    });
  }

 private:
  std::vector<std::vector<Run>> paths_;
};

}  // namespace quorl
