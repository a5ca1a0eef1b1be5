#include "seqdb/mapped_file.h"

#include <sys/stat.h>

#include <map>
#include <mutex>
#include <tuple>

#include "runtime/files/mapped_file.h"
#include "runtime/files/owned_file.h"
#include "runtime/files/part_reader.h"
#include "seqdb/file_places.h"

namespace quorl {

namespace {

MFILE open_file(const std::string& path) {
  if (MemMap* map = Qel_MemMapInit(path.c_str())) {
    const auto* start = reinterpret_cast<const uint8_t*>(map->map_start);
    return {{start, static_cast<size_t>(map->file_size)},
            std::shared_ptr<const void>(map, [map](const void*) { Qel_MemMapFini(map); }),
            nullptr};
  }
  const OwnedFile file(std::fopen(path.c_str(), "rb"));
  const auto content = file ? read_stream(file.get()) : nullptr;
  if (!content) return {};
  return {{reinterpret_cast<const uint8_t*>(content->data()), content->size()}, content, nullptr};
}

// Null when it isn't that file any more, and when too many are open: a database can have hundreds
// of volumes.
std::shared_ptr<const PartReader> open_parts(const std::string& path, size_t size) {
  constexpr int kHighestNumber = 512;  // others need files, too
  auto parts = std::make_shared<const PartReader>(path);
  const bool is_right = parts->size() == static_cast<int64_t>(size);
  return is_right && parts->number() < kHighestNumber ? parts : nullptr;
}

// Tells a file from another one that has taken its name, and from its earlier content.
using Identity = std::tuple<dev_t, ino_t, off_t, time_t, long>;

Identity identity_of(const struct stat& status) {
  return {status.st_dev, status.st_ino, status.st_size, status.st_mtim.tv_sec,
          status.st_mtim.tv_nsec};
}

struct OpenFile {
  Identity identity;
  std::span<const uint8_t> bytes;
  std::weak_ptr<const void> content;
  std::weak_ptr<const PartReader> parts;
};

}  // namespace

std::shared_ptr<const std::string> read_stream(std::FILE* stream) {
  auto text = std::make_shared<std::string>();
  char block[4096];
  while (const size_t size = std::fread(block, 1, sizeof block, stream)) text->append(block, size);
  return std::ferror(stream) ? nullptr : text;
}

namespace {

MFILE open_shared(const std::string& path, const PlacedFile& placed, bool in_parts) {
  static std::mutex lock;
  // Never destroyed: other threads may still open files while the program ends.
  static auto& open_files = *new std::map<std::string, OpenFile>;
  const Identity identity = identity_of(placed.status);
  if (identity == Identity()) return {};
  const std::lock_guard hold(lock);
  OpenFile& known = open_files[path];
  MFILE file;
  if (known.identity == identity) file = {known.bytes, known.content.lock(), known.parts.lock()};
  if (!file) {
    file = open_file(placed.place);
    known = {identity, file.bytes, file.content, {}};
  }
  if (in_parts && file && !file.parts) {
    known.parts = file.parts = open_parts(placed.place, file.bytes.size());
  }
  file.identity = {std::get<0>(identity), std::get<1>(identity)};
  return file;
}

}  // namespace

// Programs open a database again and again, for each batch of queries and for each report. As long
// as one reader has it, the others share its pages.
MFILE QelOpenMFILE(const std::string& path, bool in_parts) {
  return read_at_place(path,
                       [&](const PlacedFile& file) { return open_shared(path, file, in_parts); });
}

}  // namespace quorl
