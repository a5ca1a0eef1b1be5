// What the searches that look their words up in a subject's index have in common.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/subject_index.h"

namespace quorl {

// Calls visit(q, places) for the query's words that occur in the subject, in their order, from
// range.left on and before range.right. starts_word(q) tells where there is a word and word_at(q)
// which one. Goes through some words step by step, so that the memory works on many of them at the
// same time.
template <class StartsWord, class WordAt, class Visit>
void visit_indexed_words(const SubjectIndex& index, const SSeqRange& range,
                         const StartsWord& starts_word, const WordAt& word_at, const Visit& visit) {
  constexpr int32_t kWords = 128;  // that are looked up together
  const auto& [numbers, indexed] = index.words;
  struct Found {
    int32_t offset;
    size_t number;
  };
  for (int32_t q = range.left; q < range.right; q += kWords) {
    std::array<Found, kWords> words;
    size_t count = 0;
    for (int32_t i = q; i < std::min(q + kWords, range.right); ++i) {
      if (!starts_word(i)) continue;
      const uint32_t word = word_at(i);
      if (!numbers.contains(word)) continue;
      words[count] = {i, numbers[word]};
      __builtin_prefetch(&indexed.ends[words[count++].number]);
    }
    std::array<std::span<const IndexedWord>, kWords> lists;
    for (size_t i = 0; i < count; ++i) {
      lists[i] = indexed[words[i].number];
      __builtin_prefetch(&lists[i].front());
      __builtin_prefetch(&lists[i].back());  // mostly in the same cache line
    }
    for (size_t i = 0; i < count; ++i) visit(words[i].offset, lists[i]);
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
