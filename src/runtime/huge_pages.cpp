#include "runtime/huge_pages.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

namespace quorl {

constexpr uintptr_t kHugePage = 2 << 20;

void prefer_huge_pages(void* block, size_t size) {
  const auto first = reinterpret_cast<uintptr_t>(block);
  const uintptr_t start = (first + kHugePage - 1) / kHugePage * kHugePage;
  const uintptr_t end = (first + size) / kHugePage * kHugePage;
  if (start < end) madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
}

void prefer_huge_pages_for_thread() {
  constexpr size_t kSize = 24 << 20;
  // The block comes from the free end of the thread's heap and goes back there.
  void* volatile block = std::malloc(kSize);
  if (block) prefer_huge_pages(block, kSize);
  std::free(block);
}

}  // namespace quorl
