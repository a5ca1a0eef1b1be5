/*
 * Indexes the query's words by running visit_query_words twice, to count and then to store.
 */
#include "search_core/lookup/offset_lists.h"

namespace quorl {

OffsetLists QuorlLookupIndexQueryExactMatches(int32_t word_length, int32_t charsize,
                                              int32_t table_word_length,
                                              const QuorlSequenceBlk* query,
                                              const QuorlSeqLoc* ranges) {
  // Two bits and eight letters make 1 << 16 cells, one for each possible word.
  return make_offset_lists(size_t{1} << (charsize * table_word_length), [&](auto add) {
    visit_query_words(word_length, charsize, table_word_length, query, ranges, add);
  });
}

}  // namespace quorl
