// A heap of what a full container keeps: its root is the entry that comes last in the order, the
// first to go. `compare` is negative when its first argument comes first.
#pragma once

#include <cstdint>
#include <utility>

namespace quorl {

template <class T>
void sift_down(T** entries, int32_t count, int32_t at, int (*compare)(const T*, const T*)) {
  for (int32_t child; (child = 2 * at + 1) < count; at = child) {
    if (child + 1 < count && compare(entries[child + 1], entries[child]) > 0) ++child;
    if (compare(entries[at], entries[child]) >= 0) return;
    std::swap(entries[at], entries[child]);
  }
}

template <class T>
void make_worst_first_heap(T** entries, int32_t count, int (*compare)(const T*, const T*)) {
  for (int32_t at = count / 2 - 1; at >= 0; --at) sift_down(entries, count, at, compare);
}

}  // namespace quorl
