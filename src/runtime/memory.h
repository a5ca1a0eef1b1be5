// The allocator of all records, with helpers that accept null.
//
// A record, and every text and array that it owns, is a block of its own from here, so that
// Qel_MemFree, ValNodeFreeData and the named destructors can free each other's blocks.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorl {

inline constexpr uint32_t kMemClear = 1;  // zero the whole block
inline constexpr uint32_t kMemPost = 4;   // a failed allocation ends the program with a message

void* Qel_MemGet(size_t size, uint32_t flags);                   // null for size 0
void* Qel_MemNew(size_t size);                                   // cleared, posts on failure
void* Qel_MemMore(void* block, size_t size);                     // reallocated; size 0 frees it
void* Qel_MemExtend(void* block, size_t size, size_t old_size);  // the same, new bytes cleared
void* Qel_MemFree(void* block);                                  // always null, for assigning back
void* Qel_CallocViaMalloc(size_t count, size_t size);            // quiet on failure

void* Qel_MemCopy(void* to, const void* from, size_t size);
void* Qel_MemDup(const void* from, size_t size);
void* Qel_MemMove(void* to, const void* from, size_t size);
void* Qel_MemFill(void* block, int value, size_t size);
// Offset of the first occurrence of the pattern, or -1.
int64_t Qel_MemSearch(const void* data, size_t size, const void* pattern, size_t pattern_size);

// Lets the data segment grow from `current` to `maximum` bytes in steps, as allocations need it.
bool Qel_SetHeapLimit(size_t current, size_t step, size_t maximum);

}  // namespace quorl
