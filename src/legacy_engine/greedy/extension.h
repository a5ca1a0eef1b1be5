// From the exact matches of a greedy search to its HSPs.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "search_core/extend/greedy/long_paths.h"

namespace quorl {

struct QuorlSearchBlk;

// Extends the exact matches of the subject in hand, but for those that lie in an HSP found before,
// and saves what reaches the second cutoff.
void QgreedyGappedAlign(QuorlSearchBlk* search);

// Extends from the start point of the search's gapped aligner, whose sequences have a letter a
// byte, and gives the aligner score, extent and alignment.
void PerformGreedyAlignmentWithTraceback(QuorlSearchBlk* search);

// Where an alignment leads through that begins at these places.
std::vector<LongPaths::Run> paired_runs(int32_t query, int32_t subject,
                                        std::span<const GapXEditScript> script);

}  // namespace quorl
