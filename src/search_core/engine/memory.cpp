/*
 * Grows a reusable buffer by freeing the old block before requesting a larger one.
 */
#include "search_core/engine/memory.h"

namespace quorl {

void WorkBuffer::reserve(size_t size) {
  constexpr size_t kHugePage = 2 << 20;
  if (size <= size_) return;
  std::free(bytes_);
  // After a failed allocation, the next call must not take the null block for a large enough one.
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
