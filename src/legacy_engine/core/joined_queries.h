// Several queries that stand behind each other in one row of letters.
#pragma once

#include <cstdint>
#include <vector>

namespace quorl {

class QuorlMultQueries {
 public:
  // Puts the next query behind the others, with a spacer that ends the row until one more follows.
  // Gives its place.
  int32_t add(int32_t length, int32_t spacer);

  int32_t start_of(int32_t query) const { return starts_[query]; }

  // The query at a position. A spacer counts with the query before it.
  int32_t GetQueryNum(int32_t position) const {
    int32_t query = nearest_[position / kStep];
    while (query + 1 < count() && starts_[query + 1] <= position) ++query;
    return query;
  }

 private:
  static constexpr int32_t kStep = 256;  // letters for each entry of `nearest_`

  int32_t count() const { return static_cast<int32_t>(starts_.size()); }

  std::vector<int32_t> starts_;
  std::vector<int32_t> nearest_;  // the query at the first letter of each step
  int32_t length_ = 0;            // with all spacers
};

}  // namespace quorl
