#include "search_core/lookup/profile_words.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <memory>
#include <utility>

#include "search_core/engine/instructions.h"
#include "search_core/engine/memory.h"

namespace quorl {
namespace {

// The word of the lookup file's header that says where the cells begin, in bytes. Another one
// counts the hits behind the cells, but each program that writes such files counts them
// differently.
constexpr size_t kBackboneOffset = 8;
constexpr size_t kLookupHeaderSize = 9;

// A hit is the position of the last letter of a word, so two letters stand before it.
constexpr int32_t kFirstLetter = RPSLookupTable::wordsize - 1;

// While the hits of one word are looked up, those of a later one are on their way from memory.
constexpr int32_t kAhead = 16;          // words
constexpr ptrdiff_t kHitsFetched = 64;  // of each
constexpr ptrdiff_t kHitsInLine = 16;   // of the cache

// So many can be read behind those of a word.
constexpr size_t kHitsToSpare = 64;

// Positions in a stretch. Shorter ones cost more time for each than the cache saves.
constexpr int32_t kStretch = 32768;

// The hits of a word without the first one, which stands alone when there are many.
std::span<const int32_t> later_hits(const RPSLookupTable& table, const RPSLookupCell& cell) {
  const auto count = static_cast<size_t>(std::max(cell.num_used, 1)) - 1;
  if (count < std::size(cell.entries)) return {cell.entries + 1, count};
  return table.overflow.subspan(static_cast<uint32_t>(cell.entries[1]) / sizeof(int32_t), count);
}

// The counts and references of the mapped file will be used as indexes: all must be in bounds.
bool is_sound(const RPSLookupTable& table) {
  return std::ranges::all_of(table.profile_cells, [&](const RPSLookupCell& cell) {
    if (cell.num_used < 0) return false;
    const size_t first = static_cast<uint32_t>(cell.entries[1]) / sizeof(int32_t);
    return cell.num_used <= 3 || first + cell.num_used - 1 <= table.overflow.size();
  });
}

// The first of some ordered hits that is not before a position and should be near `at`.
const int32_t* first_from(int32_t position, std::span<const int32_t> hits, const int32_t* at) {
  const int32_t* low = hits.data();
  const int32_t* high = low + hits.size();
  for (ptrdiff_t step = kHitsInLine; at >= low && at < high; step *= 2) {
    if (*at < position) {
      low = at + 1;
      at += std::min(step, high - at);
    } else {
      high = at;
      at -= std::min(step, at - low + 1);
    }
  }
  return std::lower_bound(low, high, position);
}

// Copies hits as offsets from the first possible one, up to the first that lies behind the last
// possible one. Returns how many they are.
template <class Offset>
size_t copy_hits(std::span<const int32_t> hits, int32_t first, int32_t length, Offset* to) {
  constexpr size_t kHits = 4;
  typedef uint32_t Hits __attribute__((vector_size(kHits * sizeof(uint32_t))));
  typedef Offset Offsets __attribute__((vector_size(kHits * sizeof(Offset))));
  const auto start = static_cast<uint32_t>(first), end = static_cast<uint32_t>(length);
  const auto offset = [&](size_t i) { return static_cast<uint32_t>(hits[i]) - start; };
  size_t i = 0;
  Hits outside = {};
  for (; i + kHits <= hits.size() && offset(i + kHits - 1) < end; i += kHits) {
    Hits some;
    std::memcpy(&some, hits.data() + i, sizeof some);
    some -= start;
    outside |= some >= end ? ~Hits{} : Hits{};
    const auto offsets = __builtin_convertvector(some, Offsets);
    std::memcpy(to + i, &offsets, sizeof offsets);
  }
  for (; i < hits.size() && offset(i) < end; ++i) to[i] = static_cast<Offset>(offset(i));
  // Those of a damaged file may be anywhere.
  return (outside[0] | outside[1] | outside[2] | outside[3]) == 0 ? i : 0;
}

// Calls visit(word, s) for the words that begin at `first` and up to `count` places behind it.
template <class Visit>
void for_each_word(const QuorlSequenceBlk& query, int32_t first, int32_t count, Visit visit) {
  const uint8_t* const last_letters = query.sequence + kFirstLetter;
  int32_t word = query.sequence[first] << RPSLookupTable::charsize | query.sequence[first + 1];
  for (int32_t s = first; s < first + count; ++s) {
    word = (word << RPSLookupTable::charsize | last_letters[s]) & RPSLookupTable::mask;
    visit(word, s);
  }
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

RPSLookupTable* RPSLookupTableNew(const QuorlProfileDbInfo* rps_info) {
  auto table = std::make_unique<RPSLookupTable>();
  if (!read_lookup_file(rps_info->lookup_file, table.get())) return nullptr;
  if (!read_profile_file(*rps_info, &table->profiles)) return nullptr;
  return is_sound(*table) ? table.release() : nullptr;
}

RPSLookupTable* RPSLookupTableDestruct(RPSLookupTable* table) {
  delete table;
  return nullptr;
}

std::vector<ProfileStretch> cut_profiles(std::span<const int32_t> starts, int32_t window,
                                         int32_t threads) {
  const int32_t share = starts.back() / threads;
  const int32_t length = share / (share / kStretch + 1) + 1;
  std::vector<ProfileStretch> stretches;
  size_t run_up = 0;
  for (size_t first = 0; first + 1 < starts.size();) {
    size_t last = first + 1;
    while (last + 1 < starts.size() && starts[last] - starts[first] < length) ++last;
    while (run_up < first && starts[run_up + 1] <= starts[first] - window) ++run_up;
    if (!stretches.empty()) stretches.back().next_run_up = starts[run_up];
    stretches.push_back({starts[run_up], starts[first], starts[last], starts[last],
                         static_cast<int32_t>(run_up), static_cast<int32_t>(last - run_up)});
    first = last;
  }
  return stretches;
}

void StretchRows::fill(const RPSLookupTable& table, const ProfileStretch& stretch) {
  const size_t count = static_cast<size_t>(stretch.length()) + 2 * kMargin;
  if (rows_.capacity() < count) rows_ = large_vector<Row>(count, count / 4);
  rows_.resize(count);
  const size_t cell_count = table.profiles.cells_of(stretch.length());
  if (cells_.capacity() < cell_count) {
    cells_ = uncleared_vector<int32_t>(cell_count, cell_count / 4);
  }
  cells_.resize(cell_count);
  all_ = table.profiles.read_rows(stretch.run_up, stretch.length(), cells_.data());
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) return shorten_avx512();
#endif
  shorten();
}

[[gnu::always_inline]] inline void StretchRows::shorten() {
  constexpr size_t kHalf = kStride / 2;
  using Scores = int32_t __attribute__((vector_size(kHalf * sizeof(int32_t))));
  using ShortScores = int16_t __attribute__((vector_size(kHalf * sizeof(int16_t))));
  Scores lowest = {}, highest = {};
  const int32_t* row = all_.first;
  for (Row& to : std::span(rows_).subspan(kMargin, rows_.size() - 2 * kMargin)) {
    // The halves overlap.
    for (const size_t first : {size_t{0}, all_.stride - kHalf}) {
      Scores scores;
      std::memcpy(&scores, row + first, sizeof scores);
      const auto short_scores = __builtin_convertvector(scores, ShortScores);
      std::memcpy(to.scores + first, &short_scores, sizeof short_scores);
      lowest = scores < lowest ? scores : lowest;
      highest = scores > highest ? scores : highest;
    }
    row += all_.stride;
  }
  highest_ = 0;
  for (size_t i = 0; i < kHalf; ++i) {
    highest_ = std::max(highest_, lowest[i] < kScoreMin ? INT32_MAX : highest[i]);
  }
}

#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) void StretchRows::shorten_avx512() {
  shorten();
}
#endif

thread_local ProfileWords::Memory ProfileWords::spare_memory;

ProfileWords::ProfileWords(const RPSLookupTable& table)
    : table_(table), memory_(std::exchange(spare_memory, {})) {
  memory_.found.assign(static_cast<size_t>(table.backbone_size), {});
}

ProfileWords::~ProfileWords() { spare_memory = std::move(memory_); }

void ProfileWords::select(const ProfileStretch& stretch) {
  if (stretch.begin < stretch_.begin) std::ranges::fill(memory_.found, FoundHits{});  // starts anew
  stretch_ = stretch;
  ++stretch_number_;
  memory_.rows.fill(table_, stretch);
  hit_count_ = 0;
}

int64_t ProfileWords::count_hits(const QuorlSequenceBlk& query) const {
  int64_t count = 0;
  if (query.length < table_.wordsize) return 0;
  for_each_word(query, 0, query.length - kFirstLetter,
                [&](int32_t word, int32_t) { count += table_.profile_cells[word].num_used; });
  return count;
}

template <class Offset>
size_t ProfileWords::QuorlRPSScanSubject(const QuorlSequenceBlk& query, int32_t* offset,
                                         Lists<Offset>* words) {
  const int32_t first = *offset;
  const int32_t rest = std::max(query.length - kFirstLetter - first, 0);
  const auto count = std::min(rest, static_cast<int32_t>(kMostWords));
  const int32_t seen = std::min(rest, count + kAhead);
  std::array<FoundHits*, kMostWords + kAhead> found;
  if (count > 0) {
    for_each_word(query, first, seen, [&](int32_t word, int32_t s) {
      found[static_cast<size_t>(s - first)] = &memory_.found[static_cast<size_t>(word)];
      __builtin_prefetch(&memory_.found[static_cast<size_t>(word)]);
    });
  }
  for (int32_t i = 0; i < count; ++i) {
    if (i + kAhead < seen) {
      FoundHits* const later = found[i + kAhead];
      if (later->stretch == 0) guess_first_hit(later);
      const int32_t* const hits = table_.lookup_file.data() + later->next;
      for (ptrdiff_t k = 0; k < kHitsFetched; k += kHitsInLine) __builtin_prefetch(hits + k);
    }
    if (found[i]->stretch != stretch_number_) find_hits<Offset>(found[i]);
  }
  const Offset* const hits = std::get<std::vector<Offset>>(memory_.hits).data();
  for (int32_t i = 0; i < count; ++i) {
    (*words)[i] = {hits + found[i]->begin, hits + found[i]->end};
  }
  *offset = first + count;
  return static_cast<size_t>(count);
}
template size_t ProfileWords::QuorlRPSScanSubject(const QuorlSequenceBlk&, int32_t*,
                                                  Lists<uint16_t>*);
template size_t ProfileWords::QuorlRPSScanSubject(const QuorlSequenceBlk&, int32_t*,
                                                  Lists<uint32_t>*);

void ProfileWords::guess_first_hit(FoundHits* found) {
  const RPSLookupCell& cell = cell_of(*found);
  const std::span<const int32_t> hits = later_hits(table_, cell);
  // They are spread evenly.
  const double share = static_cast<double>(stretch_.run_up) / table_.profiles.total_length();
  const auto place = static_cast<uint32_t>(share * static_cast<double>(hits.size()));
  const auto begin = static_cast<uint32_t>(hits.data() - table_.lookup_file.data());
  found->next = begin + place;
  found->list_end = begin + static_cast<uint32_t>(hits.size());
  found->is_past_first = cell.num_used == 0;
}

template <class Offset>
void ProfileWords::find_hits(FoundHits* found) {
  const RPSLookupCell& cell = cell_of(*found);
  const int32_t* const file = table_.lookup_file.data();
  const int32_t first_hit = stretch_.run_up + kFirstLetter;
  const int32_t first_of_next = stretch_.next_run_up + kFirstLetter;
  if (found->stretch == 0) guess_first_hit(found);
  const int32_t* const list_end = file + found->list_end;
  const int32_t* begin = file + found->next;
  if (found->stretch == 0 || (begin != list_end && *begin < first_hit)) {
    begin = first_from(first_hit, later_hits(table_, cell), begin);
  }

  std::vector<Offset>& hits = std::get<std::vector<Offset>>(memory_.hits);
  const auto most = static_cast<size_t>(std::min<ptrdiff_t>(list_end - begin, stretch_.length()));
  const size_t room = hit_count_ + 1 + most + kHitsToSpare;
  if (hits.size() < room) hits.resize(2 * room);
  found->begin = static_cast<uint32_t>(hit_count_);
  if (!found->is_past_first) {
    const int32_t hit = cell.entries[0];
    if (hit >= first_hit && hit < stretch_.end) {
      hits[hit_count_++] = static_cast<Offset>(hit - first_hit);
    }
    found->is_past_first = hit < first_of_next;
  }
  const size_t count =
      copy_hits({begin, most}, first_hit, stretch_.end - first_hit, hits.data() + hit_count_);
  hit_count_ += count;
  found->end = static_cast<uint32_t>(hit_count_);
  const int32_t* next = begin + count;
  while (next != begin && next[-1] >= first_of_next) --next;
  found->next = static_cast<uint32_t>(next - file);
  found->stretch = stretch_number_;
}

}  // namespace quorl
