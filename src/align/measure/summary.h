// All measures of an alignment of two sequences in one record.
#pragma once

#include <cstdint>
#include <vector>

#include "align/alignment_access.h"
#include "align/measure/identity.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

// What is wanted besides the ranges, lengths and overlap.
struct SalpStatsInputBlock {
  int32_t window = 0;
  bool non_redundant = false;  // keep more of a list, see SeqAlignNonRedundant
  bool count_mismatches = false, gap_list = false;
  bool min_window_score = false, longest_identity = false;
  bool read_scores = false;
};

struct SalpStatsResults {
  Owned<SeqId, SeqIdFree> query_id, subject_id;
  AlignedRange query, subject;
  int32_t query_length = 0, subject_length = 0;
  IdentityCounts identity = {};
  std::vector<int32_t> gap_lengths;
  AlignScores scores = {0, 0, 0};
  int32_t longest_identity = 0, min_window_score = 0;
  int32_t overlap = 0;
  bool reverse = false;  // of nucleotides: one of them is on the minus strand
};

// The sequences may be null: they are those of the alignment.
SalpStatsResults SeqAlignStats(const SeqAlign* align, const SalpStatsInputBlock& wanted,
                               Bioseq* query, Bioseq* subject);
// Of a list, the first alignment of those that don't overlap.
SalpStatsResults SeqAlignListGlobalStats(const SeqAlign* aligns, const SalpStatsInputBlock& wanted,
                                         Bioseq* query, Bioseq* subject);

}  // namespace quorl
