#include "search_core/lookup/profile_table.h"

#include <algorithm>
#include <iterator>
#include <memory>

namespace quorl {
namespace {

// The word of the lookup file's header that says where the cells begin, in bytes. Another one
// counts the hits behind the cells, but each program that writes such files counts them
// differently.
constexpr size_t kBackboneOffset = 8;
constexpr size_t kLookupHeaderSize = 9;

// The counts and references of the mapped file will be used as indexes and sizes: all must be in
// bounds, also together.
bool is_sound(const RPSLookupTable& table) {
  size_t total = 0;
  for (const RPSLookupCell& cell : table.profile_cells) {
    if (cell.num_used < 0) return false;
    if (cell.num_used <= 3) continue;
    const size_t first = static_cast<uint32_t>(cell.entries[1]) / sizeof(int32_t);
    const size_t count = static_cast<size_t>(cell.num_used) - 1;
    total += count;
    if (first + count > table.overflow.size()) return false;
  }
  return total <= table.overflow.size();
}

bool read_lookup_file(std::span<const int32_t> file, RPSLookupTable* table) {
  table->alphabet_size = alphabet_size_of(file);
  if (table->alphabet_size == 0 || file.size() < kLookupHeaderSize) return false;
  const size_t backbone = static_cast<uint32_t>(file[kBackboneOffset]) / sizeof(int32_t);
  constexpr size_t cell_words = sizeof(RPSLookupCell) / sizeof(int32_t);
  const size_t overflow = backbone + (table->backbone_size + 1) * cell_words;
  if (overflow > file.size()) return false;
  table->profile_cells = {reinterpret_cast<const RPSLookupCell*>(&file[backbone]),
                          static_cast<size_t>(table->backbone_size)};
  table->overflow = file.subspan(overflow);
  table->lookup_file = file;
  return true;
}

}  // namespace

std::span<const int32_t> RPSLookupTable::later_hits(int32_t word) const {
  const RPSLookupCell& cell = profile_cells[static_cast<size_t>(word)];
  const auto count = static_cast<size_t>(std::max(cell.num_used, 1)) - 1;
  if (count < std::size(cell.entries)) return {cell.entries + 1, count};
  return overflow.subspan(static_cast<uint32_t>(cell.entries[1]) / sizeof(int32_t), count);
}

RPSLookupTable* RPSLookupTableNew(const QuorlProfileDbInfo* rps_info) {
  auto table = std::make_unique<RPSLookupTable>();
  if (!read_lookup_file(rps_info->lookup_file, table.get())) return nullptr;
  table->lookup_parts = rps_info->lookup_parts;
  if (!read_profile_file(*rps_info, &table->profiles)) return nullptr;
  return is_sound(*table) ? table.release() : nullptr;
}

RPSLookupTable* RPSLookupTableDestruct(RPSLookupTable* table) {
  delete table;
  return nullptr;
}

}  // namespace quorl
