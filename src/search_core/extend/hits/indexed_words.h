// What the searches that look their words up in a subject's index have in common.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "search_core/lookup/listed_flanks.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/subject_index.h"

namespace quorl {

// A query whose words are looked up.
struct IndexedQuery {
  const SubjectIndex& index;
  int32_t word_length;  // of the index
  PackedBases letters;
  const BasePlanes& bases;
  const BasePlanes& ambiguous;  // codes that may score better than a mismatch
};

// Calls visit(q, places) for the query's words that occur in the subject, in their order, from
// range.left on and before range.right. starts_word(q) tells where there is a word.
//
// Goes through some words step by step, so that the memory works on many of them at the same time.
// A branch for each would mostly wait for it and then be guessed wrongly.
template <class StartsWord, class Visit>
void visit_indexed_words(const IndexedQuery& query, const SSeqRange& range,
                         const StartsWord& starts_word, const Visit& visit) {
  constexpr int32_t kWords = 128;  // that are looked up together
  const auto& [numbers, lists] = query.index.words;
  struct Found {
    int32_t offset;
    size_t number;
  };
  for (int32_t first = range.left; first < range.right; first += kWords) {
    const int32_t read = std::min(kWords, range.right - first);
    std::array<uint32_t, kWords> words;
    for (int32_t i = 0; i < read; ++i) {
      words[i] =
          static_cast<uint32_t>(query.letters.from(first + i) >> (64 - 2 * query.word_length));
      numbers.prefetch(words[i]);
    }
    std::array<Found, kWords> present;
    size_t count = 0;
    for (int32_t i = 0; i < read; ++i) {
      present[count] = {first + i, numbers[words[i]]};
      count += int{starts_word(first + i)} & int{numbers.contains(words[i])};
    }
    const std::span found(present.data(), count);
    for (const Found& word : found) __builtin_prefetch(&lists.bounds[word.number]);
    for (const Found& word : found) {
      const std::span<const IndexedWord> places = lists[word.number];
      __builtin_prefetch(&places.front());
      __builtin_prefetch(&places.back());  // mostly in the same cache line
    }
    for (const Found& word : found) visit(word.offset, lists[word.number]);
  }
}

// Which bases around a word surely differ, the first one `before` it in the highest bit.
inline uint64_t sure_differences(const BasePlanes& query, const BasePlanes& ambiguous,
                                 const BasePlanes& subject, const QuorlWordHit& word,
                                 int32_t before) {
  const BasePlanes::Window a = query.from(word.query_offset - before);
  const BasePlanes::Window b = subject.from(word.subject_offset - before);
  return ((a.high ^ b.high) | (a.low ^ b.low)) & ~ambiguous.from(word.query_offset - before).high;
}

// The most that an ungapped extension can gain beside a word, by which of the bases there differ.
class FlankScores {
 public:
  // Of an extension that may go on behind the bases.
  static constexpr int16_t kOpen = 1 << 13;

  FlankScores(int32_t match, int32_t mismatch, int32_t xdrop) {
    for (uint32_t differences = 0; differences < before_.size(); ++differences) {
      uint32_t reversed = 0;
      for (int32_t i = 0; i < kFlank; ++i) reversed |= (differences >> i & 1) << (kFlank - 1 - i);
      before_[differences] = after_[reversed] = score(differences, match, mismatch, xdrop);
    }
    for (uint32_t i = 0; i < before_.size(); ++i) {
      most_before_[i] = before_[i].most_alone();
      most_after_[i] = after_[i].most_alone();
    }
  }

  // Of an indexed word's flanks.
  int32_t most(uint32_t differences) const {
    return most_before_[differences >> kFlank] + most_after_[differences & kMask];
  }
  // Of twice as many bases on each side, the first one in the highest bit.
  int32_t most(uint64_t differences, int32_t word_length) const {
    const uint64_t after = differences << (2 * kFlank + word_length);
    return before_[differences >> (64 - 2 * kFlank) & kMask].most(
               most_before_[differences >> (64 - kFlank)]) +
           after_[after >> (64 - kFlank)].most(most_after_[after >> (64 - 2 * kFlank) & kMask]);
  }
  // Of the nearest bases, the sides that may gain half of what both together have to.
  PossibleFlanks possible(int32_t needed) const {
    constexpr int32_t kFarther = kFlank - ListedFlanks::kFlank;  // bases that may match
    const int32_t half = needed - needed / 2;
    PossibleFlanks possible = {};
    for (uint32_t i = 0; i < 1 << ListedFlanks::kFlank; ++i) {
      uint32_t bases = 0;  // that differ from A
      for (int32_t k = 0; k < ListedFlanks::kFlank; ++k) bases |= (i >> k & 1) << 2 * k;
      const uint32_t pattern = PossibleFlanks::patterns(bases, 0) & 0xFF;
      possible.before[pattern / 8] |= (most_before_[i] >= half) << pattern % 8;
      possible.behind[pattern / 8] |= (most_after_[i << kFarther] >= half) << pattern % 8;
    }
    return possible;
  }
  // The terms of the first sum.
  std::span<const int32_t> most_before() const { return most_before_; }
  std::span<const int32_t> most_after() const { return most_after_; }

 private:
  static constexpr int32_t kFlank = IndexedWord::kFlank;
  static constexpr uint32_t kMask = (1 << kFlank) - 1;
  static constexpr int16_t kClosed = -2 * kOpen;
  struct Flank {
    int16_t best;  // score within these bases
    int16_t sum;   // of all, or kClosed when the extension ends before

    int32_t most(int32_t most_behind) const { return std::max<int32_t>(best, sum + most_behind); }
    int32_t most_alone() const { return sum == kClosed ? best : kOpen; }
  };

  static int16_t limited(int32_t score) {
    return static_cast<int16_t>(std::clamp<int32_t>(score, -kOpen, kOpen));
  }
  // From the lowest bit on.
  static Flank score(uint32_t differences, int32_t match, int32_t mismatch, int32_t xdrop) {
    int32_t sum = 0;
    int32_t best = 0;
    for (int32_t i = 0; i < kFlank; ++i) {
      sum += differences >> i & 1 ? mismatch : match;
      best = std::max(best, sum);
      if (sum - best < -xdrop) return {limited(best), kClosed};
    }
    return {limited(best), limited(sum)};
  }

  std::array<Flank, 1 << kFlank> before_, after_;
  std::array<int32_t, 1 << kFlank> most_before_, most_after_;  // without bases behind
};

}  // namespace quorl
