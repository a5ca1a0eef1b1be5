/*
 * Gathers the hits of the words that occur in the queries, and notes for each stretch of the
 * profiles which of a word's hits belong to it. First the words are numbered, get their ranges in
 * one array of offsets, and are grouped into parts whose lists lie close together in the lookup
 * file. Workers then take one part after the other, read it at once where they can, and store its
 * words. Each word has its own ranges in both arrays, so the workers need no lock.
 */
#include "search_core/lookup/profile_word_hits.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>

#include "runtime/files/part_reader.h"
#include "runtime/threads/workers.h"

namespace quorl {
namespace {

constexpr size_t kGap = 512;               // between lists that are read together, in hits
constexpr size_t kPart = size_t{1} << 16;  // read at once, in hits

// A hit is the position of the last letter of a word, so two letters stand before it.
constexpr int32_t kFirstLetter = RPSLookupTable::wordsize - 1;

// Returns each word once, however many queries have it. Queries of fewer than three letters have
// none.
std::vector<int32_t> words_of(std::span<const QuorlSequenceBlk* const> queries) {
  std::vector<bool> is_word(RPSLookupTable::backbone_size);
  for (const QuorlSequenceBlk* query : queries) {
    const int32_t count = query->length - kFirstLetter;
    if (count <= 0) continue;
    for_each_profile_word(*query, 0, count, [&](int32_t word, int32_t) { is_word[word] = true; });
  }
  std::vector<int32_t> words;
  for (int32_t word = 0; word < RPSLookupTable::backbone_size; ++word) {
    if (is_word[word]) words.push_back(word);
  }
  return words;
}

constexpr size_t kBlock = 16;  // of hits that are held against a position at once

// The first hit that is not before a position. They are in order, and behind them stands a block of
// higher ones.
const int32_t* first_from(int32_t position, const int32_t* hits) {
  while (hits[kBlock - 1] < position) hits += kBlock;
  // As the hits are in order, the number of those before the position is also the index of the
  // first that is not. For position 50 and hits 40, 45 and 60 it is 2.
  int32_t before = 0;
  for (size_t i = 0; i < kBlock; ++i) before += hits[i] < position;
  return hits + before;
}

// Copies hits, or their last bits. False when they are not in order.
template <class Offset>
bool copy_hits(std::span<const int32_t> hits, Offset* to) {
  constexpr size_t kHits = 4;
  typedef int32_t Hits __attribute__((vector_size(kHits * sizeof(int32_t))));
  typedef Offset Offsets __attribute__((vector_size(kHits * sizeof(Offset))));
  Hits disorder = {};
  size_t i = 0;
  // Compares each hit with the next one while copying, so a fifth hit must exist behind the four.
  // Of 9 hits, two rounds copy 8 and compare all neighbours, and the rest is the last hit alone.
  // One to four hits are left over unless there are none at all.
  for (; i + kHits < hits.size(); i += kHits) {
    Hits some, next;
    std::memcpy(&some, &hits[i], sizeof some);
    std::memcpy(&next, &hits[i + 1], sizeof next);
    disorder |= next < some;
    const auto offsets = __builtin_convertvector(some, Offsets);
    std::memcpy(to + i, &offsets, sizeof offsets);
  }
  const std::span<const int32_t> rest = hits.subspan(i);
  for (const int32_t hit : rest) to[i++] = static_cast<Offset>(hit);
  return (disorder[0] | disorder[1] | disorder[2] | disorder[3]) == 0 &&
         std::ranges::is_sorted(rest);
}

}  // namespace

// Lists of the lookup file that lie near each other.
struct ProfileWordHits::Part {
  struct Word {
    int32_t word;
    uint32_t place;  // of its offsets
  };
  const int32_t* from;  // null: hits that stand in the words' cells
  size_t count;         // of hits, those of other words between the lists included
  std::vector<Word> words;
};

ProfileWordHits::ProfileWordHits(const RPSLookupTable& table,
                                 std::span<const QuorlSequenceBlk* const> queries,
                                 std::span<const ProfileStretch> stretches, int32_t window,
                                 int32_t thread_count)
    : are_short_(longest_of(stretches) + window <= std::numeric_limits<uint16_t>::max()),
      numbers_(RPSLookupTable::backbone_size) {
  // Has to come first, since it counts the words and hits by which the arrays below are sized.
  const std::vector<Part> parts = lay_out(table, words_of(queries));
  // One row for each stretch, with a place for each word.
  places_ = uncleared_vector<Place>(stretches.size() * word_count_);
  if (are_short_) {
    store<uint16_t>(table, parts, stretches, thread_count);
  } else {
    store<uint32_t>(table, parts, stretches, thread_count);
  }
}

std::vector<ProfileWordHits::Part> ProfileWordHits::lay_out(const RPSLookupTable& table,
                                                            std::vector<int32_t> words) {
  // Sorting by address puts the words whose hits stand in their cells first, because the cells lie
  // before the overflow area. They all go into the first part, which has no list to read, before
  // another part is opened.
  std::ranges::sort(words, {}, [&](int32_t word) { return table.later_hits(word).data(); });
  std::vector<Part> parts = {{nullptr, 0, {}}};
  for (const int32_t word : words) {
    const RPSLookupCell& cell = table.profile_cells[word];
    const std::span<const int32_t> hits = table.later_hits(word);
    if (hits.data() != cell.entries + 1) {
      const Part& last = parts.back();
      // A part that begins at hit 1000 and has 300 takes in a list that begins at 1812 or earlier;
      // one at 1813 opens a new part. A part that has reached kPart takes no more.
      const bool goes_on =
          last.from && last.count < kPart && hits.data() <= last.from + last.count + kGap;
      if (!goes_on) parts.push_back({hits.data(), 0, {}});
      Part& part = parts.back();
      const auto offset = static_cast<size_t>(hits.data() - part.from);
      // Covers the gap before the list as well. The maximum keeps the count right when a list ends
      // before an earlier one.
      part.count = std::max(part.count, offset + hits.size());
    }
    // The hits counted so far are where this word's offsets begin.
    parts.back().words.push_back({word, static_cast<uint32_t>(hit_count_)});
    numbers_[word] = static_cast<uint16_t>(word_count_++);
    hit_count_ += static_cast<size_t>(cell.num_used);
  }
  return parts;
}

template <class Offset>
void ProfileWordHits::store(const RPSLookupTable& table, std::span<const Part> parts,
                            std::span<const ProfileStretch> stretches, int32_t thread_count) {
  std::get<UnclearedVector<Offset>>(offsets_) = uncleared_vector<Offset>(hit_count_, kSpare);
  // There is always at least the first part, so the upper bound for the threads is never below
  // one.
  const auto most_threads = static_cast<int32_t>(std::min<size_t>(parts.size(), 1024));
  std::atomic<size_t> next = 0;
  run_workers(std::clamp(thread_count, 1, most_threads), [&](int32_t) {
    UnclearedVector<int32_t> read, hits;  // of a part, of one word
    for (size_t i; (i = next++) < parts.size();) {
      const Part& part = parts[i];
      bool is_read = false;
      if (part.from && table.lookup_parts) {
        if (read.size() < part.count) read.resize(part.count);
        const auto offset = (part.from - table.lookup_file.data()) * int64_t{sizeof(int32_t)};
        is_read = table.lookup_parts->read(offset, part.count * sizeof(int32_t), read.data());
      }
      for (const auto [word, place] : part.words) {
        const std::span<const int32_t> later = table.later_hits(word);
        // When the part could not be read, or its hits stand in the cells, they are taken from the
        // mapped file.
        const int32_t* const from = is_read ? &read[later.data() - part.from] : later.data();
        const auto count = static_cast<size_t>(table.profile_cells[word].num_used);
        if (hits.size() < count + kBlock) hits.resize(2 * (count + kBlock));
        hits[0] = table.profile_cells[word].entries[0];
        std::copy_n(from, later.size(), &hits[1]);
        // These stop the searches in store_word, which do not check for the end. In a word without
        // hits they also replace what was copied from its cell.
        std::fill_n(&hits[count], kBlock, std::numeric_limits<int32_t>::max());
        store_word<Offset>(word, place, std::span(hits).first(count), stretches);
      }
    }
  });
}

template <class Offset>
void ProfileWordHits::store_word(int32_t word, uint32_t place, std::span<const int32_t> hits,
                                 std::span<const ProfileStretch> stretches) {
  // Those of a damaged file may be anywhere.
  const bool are_sound =
      copy_hits(hits, std::get<UnclearedVector<Offset>>(offsets_).data() + place);
  // When the hits are out of order, begin and end both stay here, and the word has an empty range
  // in each stretch.
  const int32_t* const first = hits.data();
  const int32_t* end = first;
  Place* to = &places_[numbers_[word]];
  for (const ProfileStretch& stretch : stretches) {
    // A word must lie wholly within the run-up or behind it: with a run-up from 100 the first
    // possible hit is 102.
    const int32_t first_possible = stretch.run_up + kFirstLetter;
    // The search starts where the previous stretch ended and goes back over hits that now count
    // for the run-up. With hits 5, 40 and 90, a run-up from 30 and an end at 80, the range is from
    // index 1 to 2, which is the hit at 40.
    const int32_t* begin = end;
    if (are_sound) {
      while (begin != first && begin[-1] >= first_possible) --begin;
      while (*begin < first_possible) ++begin;
      end = first_from(stretch.end, begin);
    }
    *to = {place + static_cast<uint32_t>(begin - first),
           place + static_cast<uint32_t>(end - first)};
    // On to the same word in the next stretch's row.
    to += word_count_;
  }
}

}  // namespace quorl
