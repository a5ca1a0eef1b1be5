// Ungapped extension of many word hits at once, each in a lane of its own, one pair of letters a
// step.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/engine/instructions.h"
#include "search_core/extend/hits/lane_extender.h"
#include "search_core/extend/hits/protein_extender.h"

namespace quorl {

// Scores of the pairs of letters on a diagonal, in 16 bits.
template <class Scores>
class DiagonalScores {
 public:
  static constexpr int32_t kBlock = 16;

  explicit DiagonalScores(const Extender<Scores>& extender)
      : scores_(extender.scores), subject_(extender.subject) {}

  int32_t operator()(int32_t q, int32_t s) const { return scores_(q, subject_[s]); }
  // Gives set(i, score) a block of pairs: from (q, s) on, or backwards from before it.
  template <bool kToTheRight, class Set>
  void block(int32_t q, int32_t s, Set set) const {
#pragma GCC unroll 16
    for (int32_t i = 0; i < kBlock; ++i) {
      set(i, kToTheRight ? (*this)(q + i, s + i) : (*this)(q - 1 - i, s - 1 - i));
    }
  }

 private:
  const Scores scores_;
  const uint8_t* const subject_;
};

// With a small table, whose entries are found by the block.
template <>
class DiagonalScores<LetterScores> {
 public:
  static constexpr int32_t kBlock = 16;

  explicit DiagonalScores(const Extender<LetterScores>& extender);

  int32_t operator()(int32_t q, int32_t s) const {
    return scores_[query_[q] * kStride + subject_[s]];
  }
  template <bool kToTheRight, class Set>
  void block(int32_t q, int32_t s, Set set) const;

 private:
  static constexpr uint16_t kStride = SQuorlScoreMatrix::kStride;

  const uint8_t *const query_, *const subject_;
  int16_t scores_[28 * kStride];  // by query and subject letter
};

template <class Scores>
class SideBySideExtender {
 public:
  static constexpr int32_t kMost = LaneExtender<Scores>::kMost;  // hits at once

  explicit SideBySideExtender(const Extender<Scores>& extender)
      : extender_(extender),
        scores_(extender),
        lanes_(extender),
        fits_lanes_(usable_instructions >= Instructions::kAvx2 && lanes_.fits()) {}

  // Does what Extender::two_hit does for each of the hits.
  template <HitRules kRules>
  void extend(std::span<const TwoWords> hits, ExtensionResult* results);

 private:
  static constexpr int32_t kBlock = DiagonalScores<Scores>::kBlock;
  static constexpr int32_t kLongest = 64;  // letters in one direction

  // Extensions in one direction. Sums are those of ScoreSum, in 32 bits.
  struct alignas(64) Lanes {
    int32_t q[kMost], s[kMost];  // where they begin
    int32_t xdrop[kMost];        // as a sum
    int32_t sum[kMost], best[kMost];
    int32_t going[kMost];    // all bits
    int32_t letters[kMost];  // to the right: before the one that ended it
    int32_t count;

    void set(int32_t lane, int32_t query_offset, int32_t subject_offset, int32_t drop,
             int32_t start);
  };
  using Columns = int16_t[kBlock][kMost];  // one for each letter of a block

  template <bool kToTheRight>
  static void step(const Columns& scores, Lanes* lanes);
  template <bool kToTheRight>
  void score_block(const Lanes& lanes, int32_t lane, int32_t letters_before);
  template <bool kToTheRight>
  void extend(Lanes* lanes);
  // Sets the lane of a hit to its seed. Returns the first letter of the word to the right of it.
  template <HitRules kRules>
  int32_t set_to_seed(int32_t lane, const TwoWords& hit);

  const Extender<Scores> extender_;
  const DiagonalScores<Scores> scores_;
  alignas(64) Columns columns_;
  Lanes left_, right_;
  LaneExtender<Scores> lanes_;
  const bool fits_lanes_;
};

}  // namespace quorl
