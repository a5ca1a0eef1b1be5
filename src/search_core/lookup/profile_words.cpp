#include "search_core/lookup/profile_words.h"

#include <algorithm>
#include <memory>

#include "search_core/engine/sequence_block.h"

namespace quorl {
namespace {

// Letters of the database by the magic number of its files; 0 for any other number.
int32_t alphabet_size_of(std::span<const int32_t> file) {
  if (file.empty()) return 0;
  return file[0] == 7702 ? 26 : file[0] == 7703 ? 28 : 0;
}

// The word of the lookup file's header that says where the cells begin, in bytes. Another one
// counts the hits behind the cells, but each program that writes such files counts them
// differently.
constexpr size_t kBackboneOffset = 8;
constexpr size_t kLookupHeaderSize = 9;

constexpr int32_t kMostHitsPerScan = 4'000'000;

// A hit is the position of the last letter of a word, so two letters stand before it.
constexpr int32_t kFirstLetter = RPSLookupTable::wordsize - 1;

// The hits of a cell that stand in the overflow area, without the first one.
std::span<const int32_t> overflow_hits(const RPSLookupTable& table, const RPSLookupCell& cell) {
  return table.overflow.subspan(static_cast<uint32_t>(cell.entries[1]) / sizeof(int32_t),
                                cell.num_used - 1);
}

// The counts, references and hits of the mapped file will be used as indexes: all must be in
// bounds.
bool is_sound(const RPSLookupTable& table) {
  const int32_t total_length = table.profile_starts.back();
  const auto is_hit = [&](int32_t hit) { return hit >= kFirstLetter && hit < total_length; };
  return std::all_of(table.profile_cells.begin(), table.profile_cells.end(), [&](const auto& cell) {
    if (cell.num_used < 0) return false;
    if (cell.num_used <= 3) return std::all_of(cell.entries, cell.entries + cell.num_used, is_hit);
    const size_t first = static_cast<uint32_t>(cell.entries[1]) / sizeof(int32_t);
    if (first + cell.num_used - 1 > table.overflow.size()) return false;
    const std::span<const int32_t> hits = overflow_hits(table, cell);
    return is_hit(cell.entries[0]) && std::all_of(hits.begin(), hits.end(), is_hit);
  });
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
  return true;
}

}  // namespace

bool read_profile_file(std::span<const int32_t> file, ProfileFileView* view) {
  constexpr size_t first_start = 2;
  view->alphabet_size = alphabet_size_of(file);
  if (view->alphabet_size == 0 || file.size() <= first_start || file[1] < 0) return false;
  const size_t start_count = static_cast<size_t>(file[1]) + 1;
  if (file.size() < first_start + start_count) return false;
  view->starts = file.subspan(first_start, start_count);
  const size_t rows = first_start + start_count;
  if (view->starts.front() < 0 || !std::is_sorted(view->starts.begin(), view->starts.end()) ||
      rows + static_cast<size_t>(view->total_length()) * view->alphabet_size > file.size()) {
    return false;
  }
  view->rows = ScoreRows(file.data() + rows, view->alphabet_size);
  return true;
}

RPSLookupTable* RPSLookupTableNew(const QuorlProfileDbInfo* rps_info) {
  auto table = std::make_unique<RPSLookupTable>();
  if (!read_lookup_file(rps_info->lookup_file, table.get())) return nullptr;
  ProfileFileView profiles;
  if (!read_profile_file(rps_info->profile_file, &profiles)) return nullptr;
  table->profile_rows = profiles.rows;
  table->profile_starts = profiles.starts;
  table->num_profiles = profiles.profile_count();
  if (!is_sound(*table)) return nullptr;

  table->presence_bits.resize(table->backbone_size / 32);
  for (int32_t i = 0; i < table->backbone_size; ++i) {
    if (table->profile_cells[i].num_used > 0) table->presence_bits[i / 32] |= 1u << i % 32;
  }
  table->bucket_array.resize((profiles.total_length() >> ProfileHitBucket::kPositionBits) + 1);
  return table.release();
}

RPSLookupTable* RPSLookupTableDestruct(RPSLookupTable* table) {
  delete table;
  return nullptr;
}

int32_t QuorlRPSScanSubject(RPSLookupTable* table, const QuorlSequenceBlk* sequence,
                            int32_t* offset) {
  for (ProfileHitBucket& bucket : table->bucket_array) bucket.offset_pairs.clear();
  const uint8_t* const letters = sequence->sequence;
  const int32_t last = sequence->length - table->wordsize;
  int32_t s = *offset;
  if (s > last) return 0;

  int32_t total = 0;
  int32_t index = letters[s] << table->charsize | letters[s + 1];
  for (; s <= last; ++s) {
    index = (index << table->charsize | letters[s + 2]) & table->mask;
    if (!(table->presence_bits[index / 32] >> index % 32 & 1)) continue;
    const RPSLookupCell& cell = table->profile_cells[index];
    if (total > 0 && cell.num_used > kMostHitsPerScan - total) break;
    total += cell.num_used;

    const auto add = [&](int32_t hit) {
      const int32_t p = hit - kFirstLetter;
      table->bucket_array[p >> ProfileHitBucket::kPositionBits].offset_pairs.push_back({p, s});
    };
    if (cell.num_used <= 3) {
      std::for_each(cell.entries, cell.entries + cell.num_used, add);
    } else {
      add(cell.entries[0]);
      const std::span<const int32_t> hits = overflow_hits(*table, cell);
      std::for_each(hits.begin(), hits.end(), add);
    }
  }
  *offset = s;
  return total;
}

}  // namespace quorl
