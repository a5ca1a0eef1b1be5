/*
 * Runs heap_sort_places over raw memory, turning places into addresses by multiplying with the
 * entry size, so entries of any layout can be sorted.
 */
#include "runtime/lists/heap_sort.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace quorl {

void Qel_HeapSort(void* base, size_t count, size_t size, int (*compare)(const void*, const void*)) {
  auto* const entries = static_cast<char*>(base);
  heap_sort_places(
      count, [=](size_t i, size_t j) { return compare(entries + i * size, entries + j * size); },
      [=](size_t i, size_t j) {
        char* a = entries + i * size;
        char* b = entries + j * size;
        if (size == sizeof(void*)) {  // pointers, the common case
          // memcpy lets the entries lie at any alignment; the word must be as wide as a pointer.
          uint64_t word;
          std::memcpy(&word, a, sizeof word);
          std::memcpy(a, b, sizeof word);
          std::memcpy(b, &word, sizeof word);
        } else {
          std::swap_ranges(a, a + size, b);
        }
      });
}

}  // namespace quorl
