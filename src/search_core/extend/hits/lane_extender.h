// Ungapped extension of many word hits at once with AVX2 instructions: each in a byte of its own,
// or in two for its scores if they are large, one pair of letters a step.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/extend/hits/protein_extender.h"

namespace quorl {

// Two words on a diagonal: where the second one begins, and how far back in the subject the left
// half of its extension must reach to be worth a right one.
struct TwoWords {
  int32_t query_offset;
  int32_t subject_offset;
  int32_t must_reach;
  int32_t xdrop;
};

inline constexpr int32_t kUnknownScore = INT32_MAX;
struct ExtensionResult {
  int32_t score;  // kUnknownScore for an extension that is too long, or too good, for this way
  bool to_the_right;
  int32_t last_subject;  // where that stopped; with kOlder the end of the HSP
};

// Scores of the pairs of letters on a diagonal, as small as a lane has them.
template <class Scores>
class LaneScores;

template <>
class LaneScores<LetterScores> {
 public:
  using Score = int8_t;
  static constexpr int32_t kHighestSum = 100;

  explicit LaneScores(const LetterScores& scores);
  bool fits() const { return fits_; }

  int32_t operator()(ptrdiff_t q, uint8_t letter) const {
    return scores_[query_[q] * kStride + letter];
  }
  // Where the scores of sixteen successive pairs lie, counted from what is returned.
  const Score* find(ptrdiff_t q, const uint8_t* letters, uint16_t* places) const;

 private:
  static constexpr uint16_t kStride = SQuorlScoreMatrix::kStride;

  const uint8_t* query_;
  bool fits_;
  int8_t scores_[28 * kStride];  // by query and subject letter
};

template <>
class LaneScores<ShortRowScores> {
 public:
  using Score = int8_t;
  static constexpr int32_t kHighestSum = 100;

  explicit LaneScores(const ShortRowScores& scores) : rows_(scores.bytes) {}
  bool fits() const { return rows_ != nullptr; }

  int32_t operator()(ptrdiff_t q, uint8_t letter) const {
    return rows_[q * ShortRowScores::kStride + letter];
  }
  const Score* find(ptrdiff_t q, const uint8_t* letters, uint16_t* places) const;

 private:
  const int8_t* rows_;
};

template <>
class LaneScores<ProfileRowScores> {
 public:
  using Score = int16_t;
  static constexpr int32_t kHighestSum = 30000;

  explicit LaneScores(const ProfileRowScores& scores) : scores_(scores) {}
  bool fits() const { return scores_.highest <= ProfileRowScores::kHighest; }

  int32_t operator()(ptrdiff_t q, uint8_t letter) const { return scores_(q, letter); }
  const Score* find(ptrdiff_t q, const uint8_t* letters, uint16_t* places) const;

 private:
  const ProfileRowScores scores_;
};

template <class Scores>
class LaneExtender {
 public:
  static constexpr int32_t kMost = 128;  // hits at once

  explicit LaneExtender(const Extender<Scores>& extender)
      : extender_(extender), scores_(extender.scores) {}
  // Whether the scores are as small as they must be here.
  bool fits() const { return scores_.fits(); }

  // Does what Extender::two_hit does for each of the hits.
  template <HitRules kRules>
  void extend(std::span<const TwoWords> hits, ExtensionResult* results);

 private:
  using Score = LaneScores<Scores>::Score;
  static constexpr int32_t kBlock = 16;    // letters that are scored at a time
  static constexpr int32_t kLongest = 64;  // letters in one direction
  static constexpr int32_t kHighestSum = LaneScores<Scores>::kHighestSum;

  // Extensions in one direction. Letters are counted from the word's end to the left, and from the
  // seed's end to the right.
  struct alignas(32) Lanes {
    Score xdrop[kMost];
    Score best[kMost], sum[kMost];
    Score letters[kMost];        // up to the best sum
    Score stop[kMost];           // to the right: letters before the one that ended it
    Score going[kMost];          // all bits
    int32_t q[kMost], s[kMost];  // where they begin
    int32_t count;
  };

  template <bool kLeft>
  void score_blocks(const Lanes& lanes, std::span<const uint8_t> going, int32_t passed);
  template <HitRules kRules>
  void find_seeds();
  template <bool kLeft>
  void step(Lanes* lanes, int32_t passed);
  template <bool kLeft, HitRules kRules>
  void extend(Lanes* lanes);

  const Extender<Scores> extender_;
  const LaneScores<Scores> scores_;
  alignas(32) Score columns_[kBlock][kMost];  // one for each letter of a block
  alignas(32) Score right_begin_[kMost];      // letters of the word up to the seed's end
  Lanes left_, right_;
};

}  // namespace quorl
