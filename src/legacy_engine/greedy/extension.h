// From the exact matches of a greedy search to its HSPs.
#pragma once

namespace quorl {

struct QuorlSearchBlk;

// Extends the exact matches of the subject in hand, but for those that lie in an HSP found before,
// and saves what reaches the second cutoff.
void QgreedyGappedAlign(QuorlSearchBlk* search);

// Extends from the start point of the search's gapped aligner, whose sequences have a letter a
// byte, and gives the aligner score, extent and alignment.
void PerformGreedyAlignmentWithTraceback(QuorlSearchBlk* search);

}  // namespace quorl
