// The word table of a search against a profile database. The words of all profiles were indexed
// when the database was built; the table lies over the mapped files and adds the buckets that its
// scan sorts the hits into.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "search_core/lookup/lookup_table.h"
#include "search_core/stats/score_table.h"

namespace quorl {

// An opened profile database. All of it belongs to the opener.
struct QuorlProfileDbInfo {
  std::span<const int32_t> lookup_file;   // mapped, in words
  std::span<const int32_t> profile_file;  // mapped, in words
  const char* matrix;                     // that the profiles were built with
  int32_t gap_open;
  int32_t gap_extend;
  double scale_factor;               // of the profiles' scores
  std::span<const double> karlin_k;  // one for each profile
};

// The header of the profile file, checked against the file's size.
struct ProfileFileView {
  int32_t alphabet_size;            // columns of the rows: 26 or 28
  std::span<const int32_t> starts;  // of each profile in the concatenation, and its total length
  ScoreRows rows;                   // of all positions

  int32_t profile_count() const { return static_cast<int32_t>(starts.size()) - 1; }
  int32_t total_length() const { return starts.back(); }
};
bool read_profile_file(std::span<const int32_t> file, ProfileFileView* view);

// As the lookup file stores it. Up to three hits stand in the cell; of more, the first one does,
// and the second entry is the byte offset of the others in the overflow area. A hit is the position
// of the word's last letter.
struct RPSLookupCell {
  int32_t num_used;
  int32_t entries[3];
};

// Hits in one stretch of the concatenated profiles, so that the diagonals in use stay in the cache.
struct ProfileHitBucket {
  static constexpr int32_t kPositionBits = 11;
  std::vector<QuorlWordHit> offset_pairs;  // profile offset, query offset
};

struct RPSLookupTable {
  static constexpr int32_t wordsize = 3;
  static constexpr int32_t charsize = 5;
  static constexpr int32_t backbone_size = 1 << (charsize * wordsize);
  static constexpr int32_t mask = backbone_size - 1;

  int32_t alphabet_size;
  std::span<const RPSLookupCell> profile_cells;  // in the lookup file
  std::span<const int32_t> overflow;             // in the lookup file
  ScoreRows profile_rows;
  std::span<const int32_t> profile_starts;  // num_profiles + 1; the last one is the total length
  int32_t num_profiles;
  std::vector<uint32_t> presence_bits;         // one for each cell that has hits
  std::vector<ProfileHitBucket> bucket_array;  // rewritten by every scan
};

// Null when one of the files is damaged.
RPSLookupTable* RPSLookupTableNew(const QuorlProfileDbInfo* rps_info);
RPSLookupTable* RPSLookupTableDestruct(RPSLookupTable* table);  // always null

// Scans the query from `*offset` on and fills the buckets. Returns the number of hits; `*offset` is
// where the next call goes on.
int32_t QuorlRPSScanSubject(RPSLookupTable* table, const QuorlSequenceBlk* sequence,
                            int32_t* offset);

}  // namespace quorl
