// The results of a greedy search: the best subjects of each query.
#pragma once

#include <memory>

#include "objects/forward.h"

namespace quorl {

struct QUORLResultHitlist;
struct QUORL_HSP;
struct QuorlSearchBlk;

// Moves the HSPs of the subject in hand to the results of their queries, from any thread.
void QgreedySaveCurrentHitlist(QuorlSearchBlk* search);

// The alignments that the scan has made with one subject, as a chain of new records.
SeqAlign* QgreedyGapInfoToSeqAlign(const QuorlSearchBlk& search, QUORLResultHitlist* result);

}  // namespace quorl
