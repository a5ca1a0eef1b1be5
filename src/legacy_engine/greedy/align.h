// The greedy alignment of the older engine: for every number of differences, or every cost, how far
// each diagonal can be followed. Its work grows with the differences, not with the lengths.
//
// The core engine has an aligner of the same kind (search_core/extend/greedy/align.h), but the two
// give up diagonals by other rules and put gaps into other places.
#pragma once

#include <cstdint>
#include <vector>

#include "legacy_engine/core/edit_script.h"

namespace quorl {

class PackedQuery;
struct GreedyAlignMem;

// Both sequences as they are searched. The strands of all queries stand behind each other, with
// separators (kNuclSentinel) between them that no alignment crosses.
struct GreedySequences {
  const uint8_t* query;
  int32_t query_length;
  const uint8_t* subject;
  int32_t subject_length;
  const PackedQuery* packed_query = nullptr;  // there when the subject has four bases to a byte
};

// Positive, but for gap costs of 0, both of them: a gapped letter then costs as much as a mismatch.
struct GreedyCosts {
  int32_t match, mismatch;
  int32_t gap_open, gap_extend;
  int32_t x_dropoff;

  bool has_gap_costs() const { return gap_open != 0 || gap_extend != 0; }
};

struct GreedyExtension {
  int32_t result;  // the score, or without gap costs the number of differences
  int32_t query_extent, subject_extent;
  bool is_long;  // more than kMostDifferences (search_core), or what they cost
};

// Working memory of one thread.
GreedyAlignMem* GreedyAlignMemAlloc();
GreedyAlignMem* GreedyAlignMemFree(GreedyAlignMem* memory);  // null

// Aligns what follows the point (q, s), or with `backwards` what lies before it. The runs of the
// alignment, from left to right, go to `script` unless that is null. With an odd match score all
// scores are doubled, the result's too.
GreedyExtension QgreedyAffineGreedyAlign(const GreedySequences& sequences, int32_t q, int32_t s,
                                         bool backwards, const GreedyCosts& costs,
                                         GreedyAlignMem* memory,
                                         std::vector<GapXEditScript>* script);

// Appends runs; neighbours of one kind become one.
void edit_script_more(std::vector<GapXEditScript>* script, uint8_t kind, int32_t count);

}  // namespace quorl
