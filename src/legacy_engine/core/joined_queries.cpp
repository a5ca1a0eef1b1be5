/*
 * Lays queries end to end and notes a query for every 256 positions, where lookups start.
 */
#include "legacy_engine/core/joined_queries.h"

namespace quorl {

int32_t QuorlMultQueries::add(int32_t length, int32_t spacer) {
  const int32_t start = length_;
  starts_.push_back(start);
  length_ += length + spacer;
  while (std::ssize(nearest_) * kStep < length_) nearest_.push_back(count() - 1);
  return start;
}

}  // namespace quorl
