/*
 * Wraps malloc and its relatives, and decides what happens when they fail. Qel_MemGet and
 * Qel_MemMore pass their attempt as a callable to allocate(), which repeats it under a growing
 * data segment limit if Qel_SetHeapLimit has set one up, and then ends in fail() or a null result,
 * depending on kMemPost. The limit is shared by all threads and changes only under its mutex.
 */
#include "runtime/memory.h"

#include <sys/resource.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>

#include "runtime/errors/error_post.h"
#include "runtime/threads/locks.h"

namespace quorl {

namespace {

// The limit of the data segment while it is managed, in bytes.
struct HeapLimit {
  size_t current = 0;  // 0: not managed
  size_t step = 0;
  size_t maximum = 0;
} heap_limit;
QelMutex heap_limit_mutex = nullptr;

bool limit_data_segment(size_t size) {
  // Just the soft limit takes the size. The hard one is asked to be unlimited, so that later steps
  // can raise the soft one again.
  const rlimit limit = {size, RLIM_INFINITY};
  return setrlimit(RLIMIT_DATA, &limit) == 0;
}

// Callers don't look for null after this: where a fatal post does not end the program, or can't be
// made because another one is under way, the exception does.
[[noreturn]] void fail(const char* format, size_t size) {
  post_error("CoreLib", SEV_FATAL, 1, 0, format, static_cast<long>(size));
  throw std::bad_alloc();
}

// Tries again under higher limits, as long as there are any.
template <class Attempt>
void* retry_with_more_heap(size_t size, uint32_t flags, Attempt attempt) {
  // Held through the whole loop, so that threads which fail together raise the limit one after the
  // other.
  MutexGuard hold(heap_limit_mutex);
  while (heap_limit.current && heap_limit.current < heap_limit.maximum) {
    // With current 100, step 40 and maximum 150, the limits tried are 140 and then 150, where the
    // loop ends.
    const size_t next = std::min(heap_limit.maximum, heap_limit.current + heap_limit.step);
    if (flags & kMemPost) {
      post_error("CoreLib", SEV_WARNING, 1, 0,
                 "Trying to allocate %ld bytes;  adjusting max.avail. heap size from %ld to %ld",
                 static_cast<long>(size), static_cast<long>(heap_limit.current),
                 static_cast<long>(next));
    }
    // A step of 0 would leave the limit where it is and the loop without an end.
    if (next == heap_limit.current || !limit_data_segment(next)) return nullptr;
    heap_limit.current = next;
    if (void* block = attempt()) return block;
  }
  return nullptr;
}

template <class Attempt>
void* allocate(size_t size, uint32_t flags, Attempt attempt) {
  void* block = attempt();
  if (!block) block = retry_with_more_heap(size, flags, attempt);
  // Without kMemPost the caller gets null and has to check for it.
  if (!block && (flags & kMemPost)) fail("Failed to allocate %ld bytes", size);
  return block;
}

}  // namespace

void* Qel_MemGet(size_t size, uint32_t flags) {
  if (size == 0) return nullptr;
  // Small blocks come faster from malloc, which mostly does without the lock that calloc takes.
  constexpr size_t kSmall = 1024;
  if (flags & kMemClear && size <= kSmall) {
    void* block = allocate(size, flags, [=] { return std::malloc(size); });
    return block ? std::memset(block, 0, size) : nullptr;
  }
  return allocate(size, flags,
                  [=] { return flags & kMemClear ? std::calloc(1, size) : std::malloc(size); });
}

void* Qel_MemNew(size_t size) { return Qel_MemGet(size, kMemClear | kMemPost); }

void* Qel_MemMore(void* block, size_t size) {
  if (size == 0) return Qel_MemFree(block);
  if (!block) {
    post_error("CoreLib", SEV_WARNING, 999, 0, "Attempt to realloc NULL");
    return nullptr;
  }
  // A failed realloc leaves the old block as it was, so the attempt can be repeated with the same
  // pointer.
  return allocate(size, kMemPost, [=] { return std::realloc(block, size); });
}

void* Qel_MemExtend(void* block, size_t size, size_t old_size) {
  auto* bytes = static_cast<char*>(Qel_MemMore(block, size));
  // `old_size` must be the block's true former size: a smaller one wipes data, a larger one leaves
  // new bytes uncleared. A shrunk block needs no clearing.
  if (bytes && size > old_size) std::memset(bytes + old_size, 0, size - old_size);
  return bytes;
}

void* Qel_MemFree(void* block) {
  std::free(block);
  return nullptr;
}

void* Qel_CallocViaMalloc(size_t count, size_t size) { return std::calloc(count, size); }

void* Qel_MemCopy(void* to, const void* from, size_t size) {
  // With a null on either side this gives null, whereas Qel_MemMove gives back `to`.
  return to && from ? std::memcpy(to, from, size) : nullptr;
}

void* Qel_MemDup(const void* from, size_t size) {
  if (!from || size == 0) return nullptr;
  // Goes straight to malloc, so the heap limit is not raised for a copy.
  void* copy = std::malloc(size);
  if (!copy) fail("Ran out of memory", size);
  return std::memcpy(copy, from, size);
}

void* Qel_MemMove(void* to, const void* from, size_t size) {
  return to && from ? std::memmove(to, from, size) : to;
}

void* Qel_MemFill(void* block, int value, size_t size) {
  return block ? std::memset(block, value, size) : nullptr;
}

int64_t Qel_MemSearch(const void* data, size_t size, const void* pattern, size_t pattern_size) {
  // An empty pattern counts as not found, though string_view would find it at 0.
  if (!data || !pattern || pattern_size == 0) return -1;
  const std::string_view bytes(static_cast<const char*>(data), size);
  const size_t found = bytes.find({static_cast<const char*>(pattern), pattern_size});
  return found == bytes.npos ? -1 : static_cast<int64_t>(found);
}

bool Qel_SetHeapLimit(size_t current, size_t step, size_t maximum) {
  MutexGuard hold(heap_limit_mutex);
  // A `current` of 0 lifts the limit, and stored as 0 it also turns the retries off. The record
  // changes only after the system has accepted the limit.
  if (!limit_data_segment(current ? current : RLIM_INFINITY)) return false;
  heap_limit = {current, step, maximum};
  return true;
}

}  // namespace quorl
