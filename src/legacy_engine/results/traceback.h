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

// Rewrites a result with what its HSPs have become, and gives it their alignments. With `reverse`
// the subject is their first row.
void QuorlGetGapAlgnTbck(QuorlSearchBlk* search, QUORLResultHitlist* result, SubjectLetters subject,
                         bool reverse);

// Aligns the HSPs of the subject in hand, nucleotides of the database, that will be no results.
void trace_back_hits(QuorlSearchBlk* search);

// Rewrites all results at once, on as many threads as the search has. Their subjects are read from
// its database, if it has one.
void QuorlGetGapAlgnTbckWithReaddb(QuorlSearchBlk* search,
                                   std::span<const std::unique_ptr<QUORLResultHitlist>> results);
// The same for those of all queries of a greedy search.
void SumQuorlGetGappedAlignmentEx(QuorlSearchBlk* search);

}  // namespace quorl
