#include "runtime/huge_pages.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <new>

namespace quorl {

namespace {

constexpr uintptr_t kHugePage = 2 << 20;

uintptr_t next_huge_page(uintptr_t address) {
  return (address + kHugePage - 1) / kHugePage * kHugePage;
}

// The first thread's heap is the data segment; others have aligned ones of a fixed size.
uintptr_t end_of_heap(uintptr_t address) {
  constexpr uintptr_t kThreadHeap = 64 << 20;
  const auto data_end = reinterpret_cast<uintptr_t>(sbrk(0));
  return address < data_end ? data_end : (address / kThreadHeap + 1) * kThreadHeap;
}

}  // namespace

void prefer_huge_pages(const void* block, size_t size) {
  const auto first = reinterpret_cast<uintptr_t>(block);
  const uintptr_t start = next_huge_page(first);
  const uintptr_t end = (first + size) / kHugePage * kHugePage;
  if (start < end) madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
}

std::unique_ptr<char[]> prefer_huge_pages_for_thread() {
  // Comes from the free end of the thread's heap, which has to grow for it, and goes back there.
  // The heap notes where it ends, so a large one would leave small pages in the middle.
  constexpr size_t kBlock = 256 << 10;
  void* volatile block = std::malloc(kBlock);
  if (!block) return nullptr;
  const uintptr_t start = reinterpret_cast<uintptr_t>(block);
  prefer_huge_pages(block, end_of_heap(start) - start);
  std::free(block);
  // What lies around the block is in use, and so in small pages up to the next whole huge page.
  // That rest is held back, or the thread's first blocks would lie there.
  return std::unique_ptr<char[]>(new (std::nothrow) char[next_huge_page(start + kBlock) - start]);
}

}  // namespace quorl
