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

// Rows that are read at once. They stay in the cache until they are shortened.
constexpr int32_t kRowsRead = 4096;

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

}  // namespace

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

void StretchRows::read(const ProfileFileView& profiles, const ProfileStretch& stretch) {
  const auto count = static_cast<size_t>(stretch.length());
  if (rows_.capacity() < count + 2 * kMargin) {
    rows_ = large_vector<Row>(count + 2 * kMargin, count / 4);
  }
  rows_.resize(count + 2 * kMargin);
  const std::span<Row> rows = std::span(rows_).subspan(kMargin, count);
  cells_.resize(profiles.cells_of(kRowsRead));
  highest_ = 0;
  for (size_t first = 0; first < count; first += kRowsRead) {
    const size_t some = std::min<size_t>(kRowsRead, count - first);
    const ScoreRows from = profiles.read_rows(stretch.run_up + static_cast<int32_t>(first),
                                              static_cast<int32_t>(some), cells_.data());
#ifdef __x86_64__
    if (usable_instructions >= Instructions::kAvx512) {
      shorten_avx512(from, rows.subspan(first, some));
      continue;
    }
#endif
    shorten(from, rows.subspan(first, some));
  }
  profiles_ = &profiles;
  first_position_ = stretch.run_up;
  first_profile_ = stretch.first_profile;
  whole_cells_.assign(1, 0);
  whole_cells_of_.assign(static_cast<size_t>(stretch.profile_count), 0);
}

[[gnu::always_inline]] inline void StretchRows::shorten(const ScoreRows& from, std::span<Row> to) {
  constexpr size_t kHalf = kStride / 2;
  using Scores = int32_t __attribute__((vector_size(kHalf * sizeof(int32_t))));
  using ShortScores = int16_t __attribute__((vector_size(kHalf * sizeof(int16_t))));
  Scores lowest = {}, highest = {};
  const int32_t* row = from.first;
  for (Row& short_row : to) {
    // The halves overlap.
    for (const size_t first : {size_t{0}, from.stride - kHalf}) {
      Scores scores;
      std::memcpy(&scores, row + first, sizeof scores);
      const auto short_scores = __builtin_convertvector(scores, ShortScores);
      std::memcpy(short_row.scores + first, &short_scores, sizeof short_scores);
      lowest = scores < lowest ? scores : lowest;
      highest = scores > highest ? scores : highest;
    }
    row += from.stride;
  }
  for (size_t i = 0; i < kHalf; ++i) {
    highest_ = std::max(highest_, lowest[i] < kScoreMin ? INT32_MAX : highest[i]);
  }
}

#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) void StretchRows::shorten_avx512(
    const ScoreRows& from, std::span<Row> to) {
  shorten(from, to);
}
#endif

ScoreRows StretchRows::whole_rows(int32_t profile) {
  const int32_t* const start = &profiles_->starts[first_profile_ + profile];
  const int32_t count = start[1] - start[0];
  const size_t stride = are_valid() ? kStride : static_cast<size_t>(profiles_->alphabet_size);
  size_t& begin = whole_cells_of_[static_cast<size_t>(profile)];
  if (begin == 0) {
    begin = whole_cells_.size();
    whole_cells_.resize(begin + static_cast<size_t>(count) * stride);
    int32_t* const cells = &whole_cells_[begin];
    if (are_valid()) {
      const int16_t* const from = data() + (start[0] - first_position_) * kStride;
      std::copy_n(from, count * kStride, cells);
    } else {
      profiles_->read_rows(start[0], count, cells);
    }
  }
  return {&whole_cells_[begin], stride};
}

thread_local ProfileWords::Memory ProfileWords::spare_memory;

ProfileWords::ProfileWords(const RPSLookupTable& table, const ProfileWordHits& hits)
    : table_(table), all_hits_(hits), memory_(std::exchange(spare_memory, {})) {
  memory_.found.assign(static_cast<size_t>(table.backbone_size), {});
}

ProfileWords::~ProfileWords() { spare_memory = std::move(memory_); }

void ProfileWords::select(const ProfileStretch& stretch) {
  if (stretch.begin < stretch_.begin) std::ranges::fill(memory_.found, FoundHits{});  // starts anew
  stretch_ = stretch;
  ++stretch_number_;
  memory_.rows.read(table_.profiles, stretch);
  hit_count_ = 0;
}

int64_t ProfileWords::count_hits(const QuorlSequenceBlk& query) const {
  int64_t count = 0;
  if (query.length < table_.wordsize) return 0;
  for_each_profile_word(query, 0, query.length - kFirstLetter, [&](int32_t word, int32_t) {
    count += table_.profile_cells[word].num_used;
  });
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
    for_each_profile_word(query, first, seen, [&](int32_t word, int32_t s) {
      found[static_cast<size_t>(s - first)] = &memory_.found[static_cast<size_t>(word)];
      __builtin_prefetch(&memory_.found[static_cast<size_t>(word)]);
    });
  }
  for (int32_t i = 0; i < count; ++i) {
    if (i + kAhead < seen) {
      FoundHits* const later = found[i + kAhead];
      if (later->stretch == 0) guess_first_hit(later);
      const int32_t* const hits = all_hits_.data() + later->next;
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
  const int32_t word = word_of(*found);
  const std::span<const int32_t> hits = all_hits_.of(word);
  // They are spread evenly.
  const double share = static_cast<double>(stretch_.run_up) / table_.profiles.total_length();
  const auto place = static_cast<uint32_t>(share * static_cast<double>(hits.size()));
  const auto begin = static_cast<uint32_t>(hits.data() - all_hits_.data());
  found->next = begin + place;
  found->list_end = begin + static_cast<uint32_t>(hits.size());
  found->is_past_first = table_.profile_cells[word].num_used == 0;
}

template <class Offset>
void ProfileWords::find_hits(FoundHits* found) {
  const int32_t word = word_of(*found);
  const int32_t* const all_hits = all_hits_.data();
  const int32_t first_hit = stretch_.run_up + kFirstLetter;
  const int32_t first_of_next = stretch_.next_run_up + kFirstLetter;
  if (found->stretch == 0) guess_first_hit(found);
  const int32_t* const list_end = all_hits + found->list_end;
  const int32_t* begin = all_hits + found->next;
  if (found->stretch == 0 || (begin != list_end && *begin < first_hit)) {
    begin = first_from(first_hit, all_hits_.of(word), begin);
  }

  std::vector<Offset>& hits = std::get<std::vector<Offset>>(memory_.hits);
  const auto most = static_cast<size_t>(std::min<ptrdiff_t>(list_end - begin, stretch_.length()));
  const size_t room = hit_count_ + 1 + most + kHitsToSpare;
  if (hits.size() < room) hits.resize(2 * room);
  found->begin = static_cast<uint32_t>(hit_count_);
  if (!found->is_past_first) {
    const int32_t hit = table_.profile_cells[word].entries[0];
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
  found->next = static_cast<uint32_t>(next - all_hits);
  found->stretch = stretch_number_;
}

}  // namespace quorl
