/*
 * Maps a file read-only in one piece and hands the caller a record with its address and length,
 * which Qel_MemMapFini must release.
 */
#include "runtime/files/mapped_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "runtime/record.h"

namespace quorl {

MemMap* Qel_MemMapInit(const char* path) {
  if (!path || !*path) return nullptr;
  const int file = open(path, O_RDONLY | O_CLOEXEC);
  if (file < 0) return nullptr;
  Owned<MemMap> map;
  // The length comes from the open file: the name may lead to another one by now.
  if (struct stat status; fstat(file, &status) == 0 && !S_ISDIR(status.st_mode)) {
    map.reset(new_record<MemMap>());
    map->file_size = status.st_size;
    // mmap refuses a length of 0, so an empty file gets a record without a mapping, which differs
    // from the null of a failure.
    if (map->file_size > 0) {
      void* start =
          mmap(nullptr, static_cast<size_t>(map->file_size), PROT_READ, MAP_PRIVATE, file, 0);
      if (start == MAP_FAILED) {
        map.reset();
      } else {
        map->map_start = static_cast<const char*>(start);
      }
    }
  }
  // The mapping outlives the descriptor, so nothing but the record has to be kept.
  close(file);
  return map.release();
}

MemMap* Qel_MemMapFini(MemMap* map) {
  if (map && map->map_start) {
    munmap(const_cast<char*>(map->map_start), static_cast<size_t>(map->file_size));
  }
  Qel_MemFree(map);
  return nullptr;
}

bool Qel_MemMapAvailable() { return true; }
bool Qel_MemMapAdvise(MemMap*, int) { return true; }
bool Qel_MemMapAdvisePtr(const void*, size_t, int) { return true; }

}  // namespace quorl
