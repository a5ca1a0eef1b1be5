/*
 * Shortens the score rows of one stretch at a time to 16 bits and hands out, for up to 64 query
 * words at once, where they hit in that stretch. A stretch has to be selected first: that fills
 * the rows, and those of single profiles are found by the positions noted then. The scan goes
 * through the query by an offset that it moves on itself. The row buffers outlive a search, as the
 * constructor takes them from a thread-local spare and the destructor puts them back.
 */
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

// Rows that are read at once. They stay in the cache until they are shortened.
constexpr int32_t kRowsRead = 4096;

}  // namespace

void StretchRows::read(const ProfileFileView& profiles, const ProfileStretch& stretch) {
  const auto count = static_cast<size_t>(stretch.length());
  if (rows_.capacity() < count + 2 * kMargin) {
    rows_ = large_vector<Row>(count + 2 * kMargin, count / 4);
  }
  rows_.resize(count + 2 * kMargin);
  const std::span<Row> rows = std::span(rows_).subspan(kMargin, count);
  cells_.resize(profiles.cells_of(kRowsRead));
  // shorten() raises this from piece to piece, so it starts anew for each stretch. As it starts at
  // 0, rows with negative scores alone give 0.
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
}

// Inlined by force, so that shorten_avx512 compiles the body for its own target. The file's rows
// need at least kHalf scores and fewer than kStride: columns behind them are not written and keep
// what Row's constructor put there, kScoreMin in the last.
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
      // Scores beyond 16 bits are cut here, so the extremes are taken from the 32-bit values.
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

// The same source in wider registers saves searches in profile databases (qdomain) 5 % of their
// time.
#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) void StretchRows::shorten_avx512(
    const ScoreRows& from, std::span<Row> to) {
  shorten(from, to);
}
#endif

ShortScoreRows StretchRows::of_profile(int32_t profile) const {
  // Starts count through the whole database, rows from the run-up on: with a run-up at 1000, a
  // profile that starts at 1200 has its first row at 200 * kStride.
  return {data() + (profiles_->starts[first_profile_ + profile] - first_position_) * kStride};
}

ScoreRows StretchRows::read_whole(int32_t profile) {
  const int32_t* const start = &profiles_->starts[first_profile_ + profile];
  const int32_t count = start[1] - start[0];
  // Profiles can be longer than the kRowsRead rows that read() makes room for. Both use this
  // buffer, so the next call of either may overwrite the result.
  cells_.resize(std::max(cells_.size(), profiles_->cells_of(count)));
  return profiles_->read_rows(start[0], count, cells_.data());
}

thread_local StretchRows ProfileWords::spare_rows;

ProfileWords::ProfileWords(const RPSLookupTable& table, std::span<const ProfileStretch> stretches,
                           const ProfileWordHits& hits)
    : table_(table), stretches_(stretches), hits_(hits), rows_(std::exchange(spare_rows, {})) {}

ProfileWords::~ProfileWords() { spare_rows = std::move(rows_); }

void ProfileWords::select(size_t stretch) {
  selected_ = stretch;
  rows_.read(table_.profiles, stretches_[stretch]);
}

int64_t ProfileWords::count_hits(const QuorlSequenceBlk& query) const {
  int64_t count = 0;
  // The loop below reads the first letters before it looks at the count.
  if (query.length < table_.wordsize) return 0;
  for_each_profile_word(query, 0, query.length - table_.wordsize + 1, [&](int32_t word, int32_t) {
    count += table_.profile_cells[word].num_used;
  });
  return count;
}

template <class Offset>
size_t ProfileWords::QuorlRPSScanSubject(const QuorlSequenceBlk& query, int32_t* offset,
                                         Lists<Offset>* words) const {
  const int32_t first = *offset;
  const int32_t rest = std::max(query.length - table_.wordsize + 1 - first, 0);
  // With 200 words left, 64 are returned and the next 64 prefetched; with 100 left, 64 and 36.
  // Entries of `words` behind the returned count are not written.
  const auto count = std::min(rest, static_cast<int32_t>(kMostWords));
  if (count == 0) return 0;
  // The hits of the next words are on their way while those of these are extended.
  for_each_profile_word(query, first, std::min(rest, 2 * count), [&](int32_t word, int32_t s) {
    const std::span<const Offset> hits = hits_.of<Offset>(selected_, word);
    if (s < first + count) {
      (*words)[static_cast<size_t>(s - first)] = hits;
    } else {
      __builtin_prefetch(hits.data());
      __builtin_prefetch(hits.data() + hits.size());
    }
  });
  *offset = first + count;
  return static_cast<size_t>(count);
}
template size_t ProfileWords::QuorlRPSScanSubject(const QuorlSequenceBlk&, int32_t*,
                                                  Lists<uint16_t>*) const;
template size_t ProfileWords::QuorlRPSScanSubject(const QuorlSequenceBlk&, int32_t*,
                                                  Lists<uint32_t>*) const;

}  // namespace quorl
