#include "seqdb/mapped_file.h"

#include <fstream>
#include <iterator>
#include <vector>

#include "runtime/mapped_file.h"

namespace quorl {

MFILE QelOpenMFILE(const std::string& path) {
  if (MemMap* map = Qel_MemMapInit(path.c_str())) {
    const auto* start = reinterpret_cast<const uint8_t*>(map->map_start);
    return {{start, static_cast<size_t>(map->file_size)},
            std::shared_ptr<const void>(map, [map](const void*) { Qel_MemMapFini(map); })};
  }
  std::ifstream in(path, std::ios::binary);
  if (!in) return {};
  auto content = std::make_shared<std::vector<uint8_t>>(std::istreambuf_iterator<char>(in),
                                                        std::istreambuf_iterator<char>());
  if (in.bad()) return {};
  return {*content, content};
}

}  // namespace quorl
