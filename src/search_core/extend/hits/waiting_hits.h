// The hits of some words are laid out in one row and then held against their diagonals. One that
// starts an extension waits, and with it all later ones on its diagonal, until there are enough to
// be extended side by side, each in a lane of its own. What makes this fast is not so much the
// vectors as that hardly a branch is left whose outcome is a guess, so it pays on any processor.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>
#include <type_traits>
#include <utility>

#include "search_core/engine/instructions.h"
#include "search_core/extend/hits/diagonal_visits.h"
#include "search_core/extend/hits/few_hits.h"
#include "search_core/extend/hits/hit_finder.h"
#include "search_core/extend/hits/side_by_side.h"
#include "search_core/lookup/offset_lists.h"

namespace quorl {

// `Offset` is the type of query offsets, and of diagonals.
template <class Finder, class Offset>
class ManyHits {
 public:
  explicit ManyHits(Finder* plain)
      : plain_(*plain),
        extender_(plain->extender),
        visits_({&plain->diagonals.hit_levels.data()->value, plain->diagonals.offset,
                 plain->reach(), 2 * plain->diagonals.window, kSomeWait}) {}
  // Whether each diagonal has a number of that type.
  bool can_find() const {
    return plain_.diagonals.length - 1 <= int64_t{std::numeric_limits<Offset>::max()};
  }

  // Adds the hits of successive subject words, the first one at s. Offsets count from `begin` on.
  void add_words(std::span<const std::span<const Offset>> words, int32_t s, Offset begin = 0);
  // The same where most words have none or few. Returns how many there were.
  int64_t add_few_hits(const QuorlAaLookupTable& table, const uint8_t* letters, int32_t s,
                       int32_t count) {
    return few_.add(table, letters, s, count, plain_.diagonals.mask, [this] { visit_few(); });
  }
  void finish() {
    visit_few();
    if (first_count_ + later_count_ != 0) extend_waiting();
  }

 private:
  using Extenders = SideBySideExtender<decltype(Finder::extender.scores)>;
  static constexpr int32_t kRow = 4096;        // hits that are laid out before they are visited
  static constexpr int32_t kEnoughWait = 128;  // hits, to be extended
  static constexpr int32_t kWaiting = kEnoughWait + DiagonalVisits::kMost;
  static constexpr int32_t kCopied = 32;  // hits at a time
  static_assert(kCopied <= OffsetLists::kSpare);

  struct Row {
    Offset diagonal[kRow];  // its entry in the table
    Offset word[kRow];      // of the subject, from the first one in the row
  };
  template <class Hits>
  void visit(const Hits& row, int32_t length, int32_t first_word);
  void visit_few() { visit(few_, std::exchange(few_.length, 0), few_.first_word); }
  template <class Hits>
  void visit_avx2(const Hits& row, int32_t length, int32_t first_word);
  void wait(int32_t diagonal, int32_t s, int32_t level);
  [[gnu::noinline]] void wait(int32_t diagonal, int32_t s);
  void extend_waiting();
  void extend(int32_t first, int32_t count);

  static constexpr int32_t kSomeWait = Finder::kSomeWait;

  Finder& plain_;
  Extenders extender_;
  DiagonalVisits visits_;

  int32_t row_length_ = 0;
  Row row_;
  HitRow<kRow> few_;

  int32_t first_count_ = 0, later_count_ = 0;
  QuorlWordHit first_[kWaiting];  // those that found their diagonal free
  DiagEntry levels_[kWaiting];    // what it held
  QuorlWordHit later_[kWaiting];  // those behind them on the same diagonals
};

template <class Finder, class Offset>
void ManyHits<Finder, Offset>::add_words(std::span<const std::span<const Offset>> words, int32_t s,
                                         Offset begin) {
  typedef Offset Offsets __attribute__((vector_size(16)));
  constexpr int32_t kOffsets = sizeof(Offsets) / sizeof(Offset);
  const auto mask = static_cast<Offset>(plain_.diagonals.mask);
  for (size_t word = 0; word < words.size(); ++word) {
    const auto position = static_cast<Offset>(begin + s + word);
    for (std::span<const Offset> rest = words[word]; !rest.empty();) {
      if (row_length_ + kCopied > kRow) visit(row_, std::exchange(row_length_, 0), s);
      const auto count = std::min<int32_t>(kCopied, static_cast<int32_t>(rest.size()));
#pragma GCC unroll 4
      for (int32_t i = 0; i < kCopied; i += kOffsets) {
        Offsets offsets;
        std::memcpy(&offsets, rest.data() + i, sizeof offsets);
        const Offsets diagonals = (offsets - position) & mask;
        std::memcpy(row_.diagonal + row_length_ + i, &diagonals, sizeof diagonals);
        const Offsets numbers = Offsets{} + static_cast<Offset>(word);
        std::memcpy(row_.word + row_length_ + i, &numbers, sizeof numbers);
      }
      row_length_ += count;
      rest = rest.subspan(count);
    }
  }
  visit(row_, std::exchange(row_length_, 0), s);
}

// As PlainHitFinder::add_two_hit.
template <class Finder, class Offset>
template <class Hits>
void ManyHits<Finder, Offset>::visit(const Hits& row, int32_t length, int32_t first_word) {
  if constexpr (sizeof(Offset) == sizeof(uint16_t)) {
    if (usable_instructions >= Instructions::kAvx2) return visit_avx2(row, length, first_word);
  }
  const int32_t reach = plain_.reach();
  const int32_t window = 2 * plain_.diagonals.window;
  const int32_t first_position = 2 * (first_word + plain_.diagonals.offset);
  DiagEntry* const levels = plain_.diagonals.hit_levels.data();
#pragma GCC unroll 4
  for (int32_t i = 0; i < length; ++i) {
    DiagEntry* const entry = &levels[row.diagonal[i]];
    const int32_t level = entry->value;
    const int32_t position = first_position + 2 * row.word[i];
    const uint32_t behind = static_cast<uint32_t>(position + reach) - static_cast<uint32_t>(level);
    // Rolled by a bit, what an extension left is larger than any reach.
    const bool extends = std::rotr(behind, 1) < static_cast<uint32_t>(reach) / 2;
    if (extends || level == kSomeWait) [[unlikely]] {
      wait(row.diagonal[i], first_word + row.word[i]);
    } else {
      entry->value = static_cast<int32_t>(behind) >= reach ? position + window : level;
    }
  }
}

template <class Finder, class Offset>
template <class Hits>
void ManyHits<Finder, Offset>::visit_avx2(const Hits& row, int32_t length, int32_t first_word) {
  for (int32_t start = 0; start < length; start += DiagonalVisits::kMost) {
    const uint16_t *const diagonals = row.diagonal + start, *const words = row.word + start;
    const int32_t waiting = visits_.visit_avx2(
        diagonals, words, std::min(length - start, DiagonalVisits::kMost), first_word);
    for (int32_t i = 0; i < waiting; ++i) {
      const int32_t hit = visits_.waiting(i);
      wait(diagonals[hit], first_word + words[hit], visits_.level(i));
    }
    if (std::max(first_count_, later_count_) >= kEnoughWait) extend_waiting();
  }
}

template <class Finder, class Offset>
inline void ManyHits<Finder, Offset>::wait(int32_t diagonal, int32_t s, int32_t level) {
  // Which of the two it is nobody can foretell, so it is written to both places.
  const bool is_first = level != kSomeWait;
  const QuorlWordHit hit = {(diagonal + s) & plain_.diagonals.mask, s};
  first_[first_count_] = later_[later_count_] = hit;
  levels_[first_count_].value = level;
  first_count_ += is_first;
  later_count_ += !is_first;
}

// Kept out of the loop above, which needs the registers.
template <class Finder, class Offset>
void ManyHits<Finder, Offset>::wait(int32_t diagonal, int32_t s) {
  int32_t& level = plain_.diagonals.hit_levels[diagonal].value;
  wait(diagonal, s, std::exchange(level, kSomeWait));
  if (std::max(first_count_, later_count_) == kEnoughWait) extend_waiting();
}

template <class Finder, class Offset>
void ManyHits<Finder, Offset>::extend_waiting() {
  for (int32_t i = 0; i < first_count_; i += Extenders::kMost) {
    extend(i, std::min(first_count_ - i, Extenders::kMost));
  }
  plain_.add_two_hit({later_, static_cast<size_t>(later_count_)});
  first_count_ = later_count_ = 0;
}

// As PlainHitFinder::extend_two_hit. What may be worth keeping is left to that one.
template <class Finder, class Offset>
void ManyHits<Finder, Offset>::extend(int32_t first, int32_t count) {
  QuorlDiagTable& diagonals = plain_.diagonals;
  const QuorlWordHit* const hits = first_ + first;
  const DiagEntry* const levels = levels_ + first;
  std::array<TwoWords, Extenders::kMost> words;
  std::array<int32_t, Extenders::kMost> cutoffs;
  for (int32_t i = 0; i < count; ++i) {
    const auto [q, s] = hits[i];
    const QuorlUngappedCutoffs& limits = plain_.cutoffs(q);
    words[i] = {q, s, plain_.must_reach(levels[i]), limits.xdrop};
    cutoffs[i] = limits.cutoff_score;
  }
  std::array<ExtensionResult, Extenders::kMost> results;
  extender_.template extend<Finder::kRules>(std::span(words).first(count), results.data());
  for (int32_t i = 0; i < count; ++i) {
    const QuorlWordHit& hit = hits[i];
    const auto& [score, to_the_right, last_subject] = results[i];
    DiagEntry& level = diagonals.at(hit);
    if (score >= cutoffs[i] || plain_.lies_in_hsp(hit)) [[unlikely]] {
      level = levels[i];
      plain_.add_two_hit({&hit, 1});
      continue;
    }
    plain_.count_extension(hit.query_offset);
    if constexpr (Finder::kRules == HitRules::kCore) {
      // Nobody can foretell which of the two it is, so this is no branch.
      const int32_t hit_only = plain_.after_hit(hit).value;
      const int32_t extended = plain_.after_extension(hit, last_subject).value;
      level.value = hit_only ^ ((hit_only ^ extended) & -static_cast<int32_t>(to_the_right));
    } else {
      level = to_the_right ? plain_.after_extension(hit, last_subject) : plain_.after_hit(hit);
    }
  }
}

}  // namespace quorl
