// The scores and words of the stretches in which a profile database is searched.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/profile_stretches.h"
#include "search_core/lookup/profile_table.h"
#include "search_core/lookup/profile_word_hits.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// The score rows of a stretch in half of their size, where each lies on a cache line. There kMargin
// rows before and behind them can be read, too, and no letter has the last score of a row, which is
// the lowest.
class StretchRows {
 public:
  static constexpr int32_t kStride = ShortScoreRows::kStride;
  static constexpr size_t kMargin = 112;

  void read(const ProfileFileView& profiles, const ProfileStretch& stretch);
  const int16_t* data() const { return rows_[kMargin].scores; }
  int32_t highest() const { return highest_; }  // score, or INT32_MAX when one is too low
  // Whether all lie between kScoreMin and kScoreMax, as those of a sound file.
  bool are_valid() const { return highest_ <= kScoreMax; }

  // Those of one of its profiles.
  ShortScoreRows of_profile(int32_t profile) const;
  // The same as they are in the file, until the next ones are read.
  ScoreRows read_whole(int32_t profile);

 private:
  struct alignas(64) Row {
    int16_t scores[kStride] = {};
    Row() { scores[kStride - 1] = kScoreMin; }
  };
  void shorten(const ScoreRows& from, std::span<Row> to);
  void shorten_avx512(const ScoreRows& from, std::span<Row> to);

  const ProfileFileView* profiles_ = nullptr;
  int32_t first_position_ = 0, first_profile_ = 0;
  std::vector<Row> rows_;
  int32_t highest_ = 0;
  std::vector<int32_t> cells_;  // of a few rows, as they are in the file
};

// The scores and words of one stretch after another. Each thread has its own.
class ProfileWords {
 public:
  ProfileWords(const RPSLookupTable& table, std::span<const ProfileStretch> stretches,
               const ProfileWordHits& hits);
  ~ProfileWords();
  ProfileWords(const ProfileWords&) = delete;
  ProfileWords& operator=(const ProfileWords&) = delete;

  const RPSLookupTable& table() const { return table_; }
  const ProfileStretch& stretch() const { return stretches_[selected_]; }
  StretchRows& rows() { return rows_; }  // from the run-up on
  void select(size_t stretch);

  // How often the query's words occur in all profiles.
  int64_t count_hits(const QuorlSequenceBlk& query) const;

  // The hits of successive words of a query, as ProfileWordHits has them.
  static constexpr size_t kMostWords = 64;
  template <class Offset>
  using Lists = std::array<std::span<const Offset>, kMostWords>;
  // Finds the query's words from `*offset` on and returns how many there are; `*offset` becomes the
  // one to go on with. `Offset` is the type that the hits have.
  template <class Offset>
  size_t QuorlRPSScanSubject(const QuorlSequenceBlk& query, int32_t* offset,
                             Lists<Offset>* words) const;
  bool has_short_hits() const { return hits_.are_short(); }

 private:
  const RPSLookupTable& table_;
  const std::span<const ProfileStretch> stretches_;
  const ProfileWordHits& hits_;
  size_t selected_ = 0;
  StretchRows rows_;
  static thread_local StretchRows spare_rows;  // what the thread's last search had
};

}  // namespace quorl
