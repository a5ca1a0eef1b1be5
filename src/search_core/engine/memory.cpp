#include "search_core/engine/memory.h"

#include <sys/mman.h>

namespace quorl {

constexpr uintptr_t kHugePage = 2 << 20;

void prefer_huge_pages(void* block, size_t size) {
  const auto first = reinterpret_cast<uintptr_t>(block);
  const uintptr_t start = (first + kHugePage - 1) / kHugePage * kHugePage;
  const uintptr_t end = (first + size) / kHugePage * kHugePage;
  // Only a wish: without it all works, too.
  if (start < end) madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
}

void WorkBuffer::reserve(size_t size) {
  if (size <= size_) return;
  std::free(bytes_);
  size_ = 0;
  if (size < kHugePage) {
    bytes_ = static_cast<uint8_t*>(std::malloc(size));
  } else {
    size = (size + kHugePage - 1) / kHugePage * kHugePage;
    bytes_ = static_cast<uint8_t*>(std::aligned_alloc(kHugePage, size));
    if (bytes_) prefer_huge_pages(bytes_, size);
  }
  if (!bytes_) throw std::bad_alloc();
  size_ = size;
}

}  // namespace quorl
