// The word table of a search against a profile database. The words of all profiles were indexed
// when the database was built, and the table lies over the mapped files. The database is searched
// in stretches whose scores, words and diagonals fit into the cache.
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
#include "search_core/lookup/profile_file.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// As the lookup file stores it. Up to three hits stand in the cell; of more, the first one does,
// and the second entry is the byte offset of the others in the overflow area. A hit is the position
// of the word's last letter. They stand in their order.
struct RPSLookupCell {
  int32_t num_used;
  int32_t entries[3];
};

struct RPSLookupTable {
  static constexpr int32_t wordsize = 3;
  static constexpr int32_t charsize = 5;
  static constexpr int32_t backbone_size = 1 << (charsize * wordsize);
  static constexpr int32_t mask = backbone_size - 1;

  int32_t alphabet_size;
  std::span<const int32_t> lookup_file;
  std::span<const RPSLookupCell> profile_cells;  // in the lookup file
  std::span<const int32_t> overflow;             // the same
  ProfileFileView profiles;
};

// Null when one of the files is damaged.
RPSLookupTable* RPSLookupTableNew(const QuorlProfileDbInfo* rps_info);
RPSLookupTable* RPSLookupTableDestruct(RPSLookupTable* table);  // always null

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

// The score rows of a stretch, as they are and in half of their size, where each lies on a cache
// line. There kMargin rows before and behind them can be read, too, and no letter has the last
// score of a row, which is the lowest.
class StretchRows {
 public:
  static constexpr int32_t kStride = 32;
  static constexpr size_t kMargin = 64;

  void fill(const RPSLookupTable& table, const ProfileStretch& stretch);
  const ScoreRows& all() const { return all_; }
  const int16_t* data() const { return rows_.empty() ? nullptr : rows_[kMargin].scores; }
  int32_t highest() const { return highest_; }  // score, or INT32_MAX when one is too low
  // Whether all lie between kScoreMin and kScoreMax, as those of a sound file.
  bool are_valid() const { return highest_ <= kScoreMax; }

 private:
  struct alignas(64) Row {
    int16_t scores[kStride] = {};
    Row() { scores[kStride - 1] = kScoreMin; }
  };
  void shorten();
  void shorten_avx512();

  ScoreRows all_;
  UnclearedVector<int32_t> cells_;  // of these
  std::vector<Row> rows_;
  int32_t highest_ = 0;
};

// The scores and words of one stretch after another. Each thread has its own.
class ProfileWords {
 public:
  explicit ProfileWords(const RPSLookupTable& table);
  ~ProfileWords();
  ProfileWords(const ProfileWords&) = delete;
  ProfileWords& operator=(const ProfileWords&) = delete;

  const RPSLookupTable& table() const { return table_; }
  const ProfileStretch& stretch() const { return stretch_; }
  const StretchRows& rows() const { return memory_.rows; }  // from the run-up on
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
    uint32_t next, list_end;  // in the lookup file: where those of the next stretch begin
    // The first hit of all stands apart.
    uint32_t is_past_first : 1;
    uint32_t stretch : 31;  // its number, 0 for a word that was not needed yet
  };
  const RPSLookupCell& cell_of(const FoundHits& found) const {
    return table_.profile_cells[static_cast<size_t>(&found - memory_.found.data())];
  }
  void guess_first_hit(FoundHits* found);
  template <class Offset>
  void find_hits(FoundHits* found);

  const RPSLookupTable& table_;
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
