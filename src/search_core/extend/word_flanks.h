// Finds the words of a query in a subject's index and tests the bases beside them, in vectors.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/extend/indexed_words.h"
#include "search_core/lookup/large_words.h"

namespace quorl {

struct IndexedQuery {
  const QuorlQGLookupTable& table;
  const SubjectIndex& index;
  int32_t word_length;  // of the index
  int32_t missing;      // bases to the length of a match
  const FlankScores& scores;
  const BasePlanes& bases;
  const BasePlanes& ambiguous;  // codes that may score better than a mismatch
};

struct FlankTestCounts {
  int64_t found = 0;  // in the index
  size_t kept = 0;
};

#ifdef __x86_64__
// Leaves at the front of `hits`, which grows as needed, those of the words from `start` to `end`
// that may gain `needed` beside the word. Behind them its contents have no meaning.
FlankTestCounts test_flanks_avx512(const IndexedQuery& query, int32_t start, int32_t end,
                                   int32_t needed, std::vector<QuorlWordHit>* hits);
#endif

}  // namespace quorl
