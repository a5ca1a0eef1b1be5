// The system's own heap sort.
//
// It decides the order of equal entries in reports and files, so whoever must reproduce such an
// order sorts with it and with no other.
#pragma once

#include <cstddef>
#include <span>
#include <utility>

namespace quorl {

// Sorts the places 0 to count - 1 of any sequence: compare(i, j) tells the order of two entries as
// a negative number, 0 or a positive one, exchange(i, j) swaps them.
template <class Compare, class Exchange>
void heap_sort_places(size_t count, Compare compare, Exchange exchange) {
  if (count < 2) return;
  const auto sift_down = [&](size_t node, size_t size) {
    while (node < size / 2) {
      size_t child = 2 * node + 1;
      if (child + 1 < size && compare(child, child + 1) < 0) ++child;
      if (compare(node, child) >= 0) return;
      exchange(node, child);
      node = child;
    }
  };
  for (size_t node = count / 2; node-- > 0;) sift_down(node, count);
  for (size_t last = count - 1; last > 0; --last) {
    exchange(0, last);
    sift_down(0, last);
  }
}

// Sorts a vector, array or span with a comparison of two entries.
template <class Items, class Compare>
void heap_sort(Items&& items, Compare compare) {
  const std::span entries(items);
  heap_sort_places(
      entries.size(), [&](size_t i, size_t j) { return compare(entries[i], entries[j]); },
      [&](size_t i, size_t j) {
        using std::swap;
        swap(entries[i], entries[j]);
      });
}

// The same for entries of any size, with a comparison of their addresses.
void Qel_HeapSort(void* base, size_t count, size_t size, int (*compare)(const void*, const void*));

}  // namespace quorl
