// Finds the words of a query in a subject's index and tests the bases beside them, in vectors.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/extend/hits/indexed_words.h"

namespace quorl {

// What an extension of a word has to find beside it.
struct FlankNeeds {
  const FlankScores& scores;
  int32_t gain;
  int32_t missing;  // bases to the length of a match
};

struct FlankTestCounts {
  int64_t found = 0;  // in the index
  size_t kept = 0;
};

#ifdef __x86_64__
// Leaves at the front of `hits`, which grows as needed, those of the words from range.left on and
// before range.right that may have what they need. Behind them its contents have no meaning.
// `word_starts` has a bit for each query offset.
FlankTestCounts test_flanks_avx512(const IndexedQuery& query, const SSeqRange& range,
                                   const std::vector<uint8_t>& word_starts, const FlankNeeds& needs,
                                   std::vector<QuorlWordHit>* hits);
FlankTestCounts test_flanks_avx2(const IndexedQuery& query, const SSeqRange& range,
                                 const std::vector<uint8_t>& word_starts, const FlankNeeds& needs,
                                 std::vector<QuorlWordHit>* hits);
#endif

}  // namespace quorl
