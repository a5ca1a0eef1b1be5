#include "runtime/huge_pages.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <memory>

namespace quorl {

namespace {

constexpr uintptr_t kHugePage = 2 << 20;

uintptr_t next_huge_page(uintptr_t address) {
  return (address + kHugePage - 1) / kHugePage * kHugePage;
}

}  // namespace

void prefer_huge_pages(void* block, size_t size) {
  const auto first = reinterpret_cast<uintptr_t>(block);
  const uintptr_t start = next_huge_page(first);
  const uintptr_t end = (first + size) / kHugePage * kHugePage;
  if (start < end) madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
}

void prefer_huge_pages_for_thread() {
  constexpr size_t kSize = 24 << 20;
  // The block comes from the free end of the thread's heap and goes back there.
  void* volatile block = std::malloc(kSize);
  if (!block) return;
  prefer_huge_pages(block, kSize);
  const uintptr_t start = reinterpret_cast<uintptr_t>(block);
  std::free(block);
  // The heap's beginning is in use, and so in small pages up to the first whole huge page. That
  // rest is held back, or the thread's first blocks would lie there.
  thread_local std::unique_ptr<char[]> rest;
  rest = std::make_unique_for_overwrite<char[]>(next_huge_page(start) - start);
}

}  // namespace quorl
