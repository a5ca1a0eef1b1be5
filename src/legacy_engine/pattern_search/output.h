// What a pattern search reports: alignments or lines for the subjects that it found, and listings
// of the occurrences alone.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "legacy_engine/pattern_search/scan.h"
#include "objects/alignment.h"
#include "runtime/record.h"

namespace quorl {

// A line for each subject and its alignments.
void output_hits(const SeedSearch& search, const SeedFindings& findings);

// An alignment for each hit, with the scores "score", "e_value" and "bit_score" of what stands
// outside the pattern.
struct SeedAlignments {
  Owned<SeqAlign, SeqAlignSetFree> chain;
  int32_t subject_count = 0;
  std::vector<int32_t> included;  // subjects whose best hit is below the inclusion threshold
};
SeedAlignments output_alignments(const SeedSearch& search, const SeedFindings& findings,
                                 const SeqId* query_id, double inclusion_threshold);

// "HI" and where the letters of the pattern stand in a protein, from 1, without its wildcards.
std::string pat_output(const uint8_t* protein, const PatternHit& hit,
                       const CompiledPattern& pattern);
// Lists the occurrences of all patterns in the database.
void search_pat(const SeedSearch& search, std::span<const SeedPattern> patterns);

}  // namespace quorl
