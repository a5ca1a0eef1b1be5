#include "search_core/lookup/offset_lists.h"

#include "search_core/engine/sequence_block.h"
#include "search_core/mask/mask_locations.h"

namespace quorl {

OffsetLists QuorlLookupIndexQueryExactMatches(int32_t word_length, int32_t charsize,
                                              int32_t table_word_length,
                                              const QuorlSequenceBlk* query,
                                              const QuorlSeqLoc* ranges) {
  const size_t cells = size_t{1} << (charsize * table_word_length);
  return make_offset_lists(cells, [&](auto add) {
    for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
      const auto [from, to] = loc->range;
      if (to - from + 1 < word_length) continue;
      size_t cell = 0;
      int32_t usable = 0;  // letters in a row that a word may hold, up to this one
      for (int32_t i = from; i <= to; ++i) {
        const uint8_t letter = query->sequence[i];
        usable = letter >> charsize == 0 ? usable + 1 : 0;
        cell = ((cell << charsize) | letter) & (cells - 1);
        if (usable >= table_word_length) add(cell, i - table_word_length + 1);
      }
    }
  });
}

}  // namespace quorl
