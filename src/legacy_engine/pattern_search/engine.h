// The pattern search as the first round of a profile search: alignments with the subjects that have
// a pattern of the query, for each place where the query has it.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "legacy_engine/pattern_search/output.h"
#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

struct QuorlSearchBlk;

struct SeedEngineOptions {
  double expect_value;                // of the alignments to report
  double search_space;                // letters of the database; 0: what it really has
  double inclusion_threshold;         // e-value of the subjects that the profile takes
  int32_t max_places;                 // of a pattern in the query; 0: no limit
  std::function<void(int32_t)> tick;  // gets the next subject now and then, from any thread
  bool reverse_subjects = false;      // to see what chance finds; places count from their ends
};

using SeedAlignmentLists = std::vector<Owned<SeqAlign, SeqAlignSetFree>>;
struct SeedEngineResult {
  SeedAlignmentLists alignments;           // of each place; empty lists are null
  Owned<SeqLoc, SeqLocSetFree> places;     // where the patterns stand in the query
  std::vector<int32_t> included_subjects;  // that the profile takes; some twice
};

// Searches the database of the search block, by the costs and scores of its gapped aligner. Counts
// are added to its counters. A pattern that isn't where it should be leaves nothing but a message.
SeedEngineResult seedEngineCore(QuorlSearchBlk* search, const SeedQuery& query,
                                std::span<const SeedPattern> patterns, SeedMode mode,
                                const SeedSearchParams& params, const SeedEngineOptions& options,
                                const SeedReports& reports);

// Keeps the alignments of the first `count` subjects of each list; all when it is 1 or less.
void SeedPruneHitsFromSeedReturn(SeedAlignmentLists* lists, int32_t count);

}  // namespace quorl
