// Whole files mapped into memory, for reading.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorl {

struct MemMap {
  int64_t file_size;      // bytes
  const char* map_start;  // null for an empty file
};

MemMap* Qel_MemMapInit(const char* path);  // null when the file cannot be mapped
MemMap* Qel_MemMapFini(MemMap* map);       // always null
bool Qel_MemMapAvailable();

// Hints about the coming reads; they have no effect.
bool Qel_MemMapAdvise(MemMap* map, int hint);
bool Qel_MemMapAdvisePtr(const void* address, size_t size, int hint);

}  // namespace quorl
