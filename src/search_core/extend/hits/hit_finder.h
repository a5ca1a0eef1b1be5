// Which word hits of a protein subject are extended without gaps, and what becomes of them.
#pragma once

#include <algorithm>
#include <span>

#include "search_core/extend/hits/context_cutoffs.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/extend/hits/protein_extender.h"
#include "search_core/stats/parameters.h"

namespace quorl {

struct WordHitCounts {
  int64_t found;
  int64_t extended;
  int32_t stretches;  // between the subject's ranges that have hits, where many are found at once
};

// `Cutoffs` gives the ungapped cutoffs for a query offset.
template <class Scores, class Cutoffs, HitRules kHitRules = HitRules::kCore>
class HitFinder {
 public:
  HitFinder(const Extender<Scores>& extender, const Cutoffs& cutoffs, QuorlDiagTable* diagonals,
            QuorlInitHitList* init_hits)
      : extender(extender),
        cutoffs(cutoffs),
        diagonals(*diagonals),
        extensions(diagonals->extensions.empty() ? nullptr : diagonals->extensions.data()),
        init_hits_(init_hits) {}

  void add(std::span<const QuorlWordHit> hits) {
    counts.found += static_cast<int64_t>(hits.size());
    if (diagonals.multiple_hits) {
      add_two_hit(hits);
    } else {
      for (const QuorlWordHit& hit : hits) add_one_hit(hit);
    }
  }

  // A diagonal's entry is the position up to which its last event matters: a window behind the last
  // hit or, with the flag, the end of an extension. A hit behind that is the new last hit.
  void add_two_hit(std::span<const QuorlWordHit> hits) {
    const int32_t offset = diagonals.offset;
    const int32_t mask = diagonals.mask;
    const int32_t window = diagonals.window;
    const uint32_t reach = this->reach();
    DiagEntry* const levels = diagonals.hit_levels.data();
    for (const QuorlWordHit& hit : hits) {
      DiagEntry& level = levels[(hit.query_offset - hit.subject_offset) & mask];
      const int32_t position = hit.subject_offset + offset;
      const auto behind = static_cast<int32_t>(2u * position - level.value);
      if (behind + reach < reach && !level.flag()) [[unlikely]] {
        level = extend_two_hit(hit, level);
      } else {
        // Whether it is the new last hit or changes nothing is a toss-up, so this is no branch.
        const int32_t last_hit = 2 * (position + window);
        level.value ^= (level.value ^ last_hit) & -static_cast<int32_t>(behind >= 0);
      }
    }
  }

  // The level of a diagonal whose extension waits for others. No position has it.
  static constexpr int32_t kSomeWait = INT32_MIN;

  // As far before the entry's position a hit neither overlaps the last one nor lies behind the
  // window.
  int32_t reach() const { return 2 * std::max(diagonals.window - extender.word_length, 0); }

  // How far back in the subject the left half of an extension must reach to be worth a right one.
  int32_t must_reach(DiagEntry level) const {
    return last_hit(level) + extender.word_length - (kRules == HitRules::kOlder);
  }
  // Whether a pair starts no extension for that reason.
  bool lies_in_hsp(const QuorlWordHit& hit) const {
    return kRules == HitRules::kOlder &&
           hit.subject_offset + diagonals.offset < diagonals.hsp_ends[diagonals.index(hit)];
  }
  // What the diagonal's entry becomes after an extension to both sides, and after another one.
  DiagEntry after_extension(const QuorlWordHit& hit, int32_t last_subject) const {
    const int32_t last_inside = last_subject - extender.word_length + diagonals.offset;
    if (kRules == HitRules::kCore) return DiagEntry::at(last_inside, true);
    diagonals.hsp_ends[diagonals.index(hit)] = last_inside + 1;
    return DiagEntry{};
  }
  DiagEntry after_hit(const QuorlWordHit& hit) const {
    return DiagEntry::at(hit.subject_offset + diagonals.offset + diagonals.window, false);
  }

  static constexpr HitRules kRules = kHitRules;
  const Extender<Scores> extender;
  const Cutoffs cutoffs;
  QuorlDiagTable& diagonals;
  uint32_t* const extensions;  // by query offset; null: not counted so
  WordHitCounts counts = {};
  int32_t first_counted = 0;  // query offset: extensions before it were counted elsewhere

  void count_extension(int32_t q) {
    counts.extended += q >= first_counted;
    if (extensions) ++extensions[q];
  }
  // Counts the extension of a pair, and keeps what it found if that is good enough. The level is
  // what the pair's diagonal held.
  void save(const QuorlWordHit& hit, DiagEntry level, const QuorlUngappedHit& found,
            const QuorlUngappedCutoffs& limits) {
    const auto [q, s] = hit;
    count_extension(q);
    if (found.score < limits.cutoff_score) return;
    // Words of two queries are no pair. Their diagonal is left as if there had been none, because
    // no extension gets from one query to the other.
    if (q - (s - last_hit(level)) < cutoffs.query_at(q).start) return;
    QUORL_SaveInitialHit(init_hits_, q, s, found);
  }

 private:
  int32_t last_hit(DiagEntry level) const {  // its subject offset
    return level.position() - diagonals.window - diagonals.offset;
  }

  // Returns the diagonal's new state. Kept out of the loop above, which needs the registers.
  [[gnu::noinline]] DiagEntry extend_two_hit(const QuorlWordHit& hit, DiagEntry level) {
    if (lies_in_hsp(hit)) return DiagEntry{};
    const auto [q, s] = hit;
    const QuorlUngappedCutoffs& limits = cutoffs(q);
    const Extension extension =
        extender.template two_hit<kRules>(q, s, must_reach(level), limits.xdrop);
    save(hit, level, extension.hit, limits);
    return extension.to_the_right ? after_extension(hit, extension.last_subject) : after_hit(hit);
  }

  void add_one_hit(const QuorlWordHit& hit) {
    const auto [q, s] = hit;
    DiagEntry& level = diagonals.at(hit);
    if (s + diagonals.offset < level.position()) return;
    const QuorlUngappedCutoffs& limits = cutoffs(q);
    const Extension extension = extender.template one_hit<kRules>(q, s, limits.xdrop);
    count_extension(q);
    if (extension.hit.score >= limits.cutoff_score) {
      QUORL_SaveInitialHit(init_hits_, q, s, extension.hit);
    }
    level =
        DiagEntry::at(extension.last_subject - extender.word_length + 1 + diagonals.offset, false);
  }

  QuorlInitHitList* init_hits_;
};

template <HitRules kRules>
using PlainHitFinder = HitFinder<LetterScores, ContextCutoffs, kRules>;
using PositionHitFinder = HitFinder<ShortRowScores, ContextCutoffs, HitRules::kOlder>;

}  // namespace quorl
