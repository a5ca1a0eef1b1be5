// The results of a greedy search: the best subjects of each query.
#pragma once

#include <vector>

#include "objects/forward.h"

namespace quorl {

struct QUORLResultHitlist;
struct QuorlSearchBlk;

// Moves the HSPs of the subject in hand to the results of their queries, from any thread.
void QgreedySaveCurrentHitlist(QuorlSearchBlk* search);

// The alignments that the scan has made with one subject, as a chain of new records.
SeqAlign* QgreedyGapInfoToSeqAlign(const QuorlSearchBlk& search, QUORLResultHitlist* result);

// Parts a chain of alignments, which it takes over, by the queries of the search: a chain for each,
// null for none. Neighbours with the same subject stay together, best first, and the subject with
// the best alignment comes first. What belongs to no query is freed.
std::vector<SeqAlign*> QgreedyPackAlignmentsByQuery(const QuorlSearchBlk& search, SeqAlign* chain);

}  // namespace quorl
