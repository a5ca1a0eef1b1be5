// Memory in large pieces. To take a large block from the system page by page can cost more than to
// fill it.
#pragma once

#include <cstddef>
#include <memory>

namespace quorl {

// Asks for the parts of a new block in huge pages, where the system has them. Only a wish: without
// it all works, too.
void prefer_huge_pages(const void* block, size_t size);

// The same for what the calling thread will allocate, in programs that process_main starts. Gives
// a block that holds back the small pages before, as long as the thread keeps it.
std::unique_ptr<char[]> prefer_huge_pages_for_thread();

}  // namespace quorl
