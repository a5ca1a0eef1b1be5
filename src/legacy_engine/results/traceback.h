// Final alignments: the HSPs that a result kept are extended again, with a larger X-drop and with
// their alignments, judged once more and turned into records.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct QuorlSearchBlk;
struct QUORLResultHitlist;

// The letters of a subject that is not in a database, or that is read whole: proteins, nucleotides
// as the engine compares them, or four-bit bases of a translated subject. A letter may be read on
// either side of them.
using SubjectLetters = std::span<const uint8_t>;

struct TracebackOptions {
  bool reverse = false;      // the subject becomes the first row of the alignments
  int32_t cutoff_score = 0;  // lower ones are dropped
};

// Rewrites a result with what its HSPs have become, and gives it their alignments. Without letters
// the subject is read from the database.
void QuorlGetGapAlgnTbck(QuorlSearchBlk* search, QUORLResultHitlist* result, SubjectLetters subject,
                         const TracebackOptions& options);

// Aligns the HSPs of the subject in hand, nucleotides of the database, that will be no results.
void trace_back_hits(QuorlSearchBlk* search);

// Rewrites all results at once, on as many threads as the search has.
void trace_back_results(QuorlSearchBlk* search,
                        std::span<const std::unique_ptr<QUORLResultHitlist>> results,
                        const TracebackOptions& options);
// The same for those of all queries of a greedy search.
void trace_back_query_results(QuorlSearchBlk* search, const TracebackOptions& options);

}  // namespace quorl
