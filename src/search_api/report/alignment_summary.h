// How well two sequences agree: the counts of an alignment, and its scores.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "objects/forward.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/display_matrix.h"

namespace quorl {

struct TxAlignSum {
  int32_t identical = 0;
  int32_t positive = 0;  // pairs that differ and have a positive score
  int32_t gaps = 0;      // columns with a gap
  int32_t len = 0;       // all columns
};

// The profile of the master, where there is one, decides in place of the matrix.
TxAlignSum count_columns(const AlignedPair& pair, const DisplayMatrix* matrix,
                         const PositionScores* profile = nullptr);

// The scores of an alignment's first hit.
Score* find_score_in_align(const SeqAlign* align);

// The subject's ranges in this and the following alignments with it, as links carry them: 0-based,
// as in "3-17,40-51".
std::string subject_ranges(const SeqAlign* first);

}  // namespace quorl
