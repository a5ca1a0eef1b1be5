// The word table of a profile database. The words of all profiles were indexed when the database
// was built, and the table lies over the mapped files.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/lookup/profile_file.h"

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
  const PartReader* lookup_parts;                // of that file; null when it is only in memory
  ProfileFileView profiles;

  // The hits of a word but the first one, which stands alone when there are many.
  std::span<const int32_t> later_hits(int32_t word) const;
};

// Null when one of the files is damaged.
RPSLookupTable* RPSLookupTableNew(const QuorlProfileDbInfo* rps_info);
RPSLookupTable* RPSLookupTableDestruct(RPSLookupTable* table);  // always null

}  // namespace quorl
