// Ungapped extension of many word hits at once, each in a lane of its own, one pair of letters a
// step.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/extend/protein_extender.h"

namespace quorl {

// Two words on a diagonal: where the second one begins, and how far back in the subject the left
// half of its extension must reach to be worth a right one.
struct TwoWords {
  int32_t query_offset;
  int32_t subject_offset;
  int32_t must_reach;
  int32_t xdrop;
};

class SideBySideExtender {
 public:
  static constexpr int32_t kMost = 128;  // hits at once

  explicit SideBySideExtender(const Extender<LetterScores>& extender);
  // Whether all scores are as small as they must be here.
  bool can_score() const { return can_score_; }

  struct Result {
    int32_t score;  // kUnknown for an extension that is too long for this way
    bool to_the_right;
    int32_t last_subject;  // where that stopped; with kOlder the end of the HSP
  };
  static constexpr int32_t kUnknown = INT32_MAX;

  // Does what Extender::two_hit does for each of the hits.
  template <HitRules kRules>
  void extend(std::span<const TwoWords> hits, Result* results);

 private:
  static constexpr int32_t kBlock = 16;    // letters that are scored at a time
  static constexpr int32_t kLongest = 64;  // letters in one direction
  static constexpr int32_t kNoPair = 28 * SQuorlScoreMatrix::kStride;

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
  using Columns = int32_t[kBlock][kMost];  // one for each letter of a block

  template <bool kToTheRight, class Vector>
  static void step(const Columns& scores, Lanes* lanes);
  template <bool kToTheRight>
  static void step_avx2(const Columns& scores, Lanes* lanes);
  template <bool kToTheRight>
  void score_block(const Lanes& lanes, int32_t lane, int32_t letters_before);
  template <bool kToTheRight>
  void extend(Lanes* lanes);
  // Sets the lane of a hit to its seed. Returns the first letter of the word to the right of it.
  template <HitRules kRules>
  int32_t set_to_seed(int32_t lane, const TwoWords& hit);

  const Extender<LetterScores> extender_;
  bool can_score_;
  int32_t scores_[kNoPair + 1];  // what a pair adds to a sum, by query and subject letter
  alignas(64) Columns columns_;
  Lanes left_, right_;
};

}  // namespace quorl
