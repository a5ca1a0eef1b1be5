// The words of a search against a profile database. It is searched in stretches whose scores, words
// and diagonals fit into the cache.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <tuple>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/profile_table.h"
#include "search_core/lookup/profile_word_hits.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// Whole profiles that are searched together.
struct ProfileStretch {
  // Hits before the stretch count for the diagonals that go on into it. They begin with a profile
  // from which on no diagonal depends on earlier ones.
  int32_t run_up;
  int32_t begin, end;                    // positions in the concatenated profiles
  int32_t next_run_up;                   // of the stretch behind it
  int32_t first_profile, profile_count;  // from the run-up on

  int32_t length() const { return end - run_up; }
};
// All profiles, in so many stretches that the threads get equal shares. `window` is that of the
// two-hit method.
std::vector<ProfileStretch> cut_profiles(std::span<const int32_t> starts, int32_t window,
                                         int32_t threads);

// The score rows of a stretch in half of their size, where each lies on a cache line. There kMargin
// rows before and behind them can be read, too, and no letter has the last score of a row, which is
// the lowest.
class StretchRows {
 public:
  static constexpr int32_t kStride = 32;
  static constexpr size_t kMargin = 64;

  void read(const ProfileFileView& profiles, const ProfileStretch& stretch);
  const int16_t* data() const { return rows_[kMargin].scores; }
  int32_t highest() const { return highest_; }  // score, or INT32_MAX when one is too low
  // Whether all lie between kScoreMin and kScoreMax, as those of a sound file.
  bool are_valid() const { return highest_ <= kScoreMax; }

  // The rows of one of its profiles in their full size, until another one's are wanted.
  ScoreRows whole_rows(int32_t profile);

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
  std::vector<int32_t> cells_;            // of a few rows, as they are in the file
  UnclearedVector<int32_t> whole_cells_;  // of the profiles that were wanted
  std::vector<size_t> whole_cells_of_;    // where a profile's begin there; 0: not read
};

// The scores and words of one stretch after another. Each thread has its own.
class ProfileWords {
 public:
  ProfileWords(const RPSLookupTable& table, const ProfileWordHits& hits);
  ~ProfileWords();
  ProfileWords(const ProfileWords&) = delete;
  ProfileWords& operator=(const ProfileWords&) = delete;

  const RPSLookupTable& table() const { return table_; }
  const ProfileStretch& stretch() const { return stretch_; }
  StretchRows& rows() { return memory_.rows; }  // from the run-up on
  // It is fastest when each stretch follows the one before.
  void select(const ProfileStretch& stretch);

  // How often the query's words occur in all profiles.
  int64_t count_hits(const QuorlSequenceBlk& query) const;

  // The hits of successive words of a query. They are offsets from the run-up, in order, and behind
  // them more can be read.
  static constexpr size_t kMostWords = 64;
  template <class Offset>
  using Lists = std::array<std::span<const Offset>, kMostWords>;
  // Finds the query's words from `*offset` on and returns how many there are; `*offset` becomes the
  // one to go on with. Lists stay until the next call. `Offset` is a type that can hold all offsets
  // in the stretch, of 16 or 32 bits.
  template <class Offset>
  size_t QuorlRPSScanSubject(const QuorlSequenceBlk& query, int32_t* offset, Lists<Offset>* words);

 private:
  // Which hits of a word lie in the selected stretch, run-up and all.
  struct FoundHits {
    uint32_t begin, end;      // in the copied hits
    uint32_t next, list_end;  // in all hits: where those of the next stretch begin
    // The first hit of all stands apart.
    uint32_t is_past_first : 1;
    uint32_t stretch : 31;  // its number, 0 for a word that was not needed yet
  };
  int32_t word_of(const FoundHits& found) const {
    return static_cast<int32_t>(&found - memory_.found.data());
  }
  void guess_first_hit(FoundHits* found);
  template <class Offset>
  void find_hits(FoundHits* found);

  const RPSLookupTable& table_;
  const ProfileWordHits& all_hits_;
  ProfileStretch stretch_ = {};
  uint32_t stretch_number_ = 0;
  size_t hit_count_ = 0;
  struct Memory {
    StretchRows rows;
    std::vector<FoundHits> found;  // by word
    // Of all words that were needed in the stretch, and room.
    std::tuple<std::vector<uint16_t>, std::vector<uint32_t>> hits;
  };
  Memory memory_;
  static thread_local Memory spare_memory;  // what the thread's last search had
};

}  // namespace quorl
