// Parts of indexed alignments as new ones, and what their letters say: counts and scores.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "align/index/index_records.h"
#include "align/span.h"

namespace quorl {

// Columns or, with a row, positions of it. An end of -1 stands for the last one.
struct AlignPart {
  int32_t from = 0, to = -1;
  int32_t row = 0;
};

// Several blocks become a set of alignments; with `fill` one alignment, in which what lies between
// them has segments of its own. Null when there is no such part.
SeqAlign* AlnMgr2GetSubAlign(const SeqAlign* align, const AlignPart& part, bool fill);
// Leaves positions from..to of a row, which all must be aligned. What lies behind them becomes a
// new alignment behind this one: true then. What lies in front is gone.
bool AlnMgr2TruncateSeqAlign(SeqAlign* child, int32_t from, int32_t to, int32_t row);

// How often each column of the part has a residue: classes as in residue_class(), 6 of nucleotides,
// 26 of amino acids. There is a place for every column of the alignment; the part comes first.
// Empty when the part or the first sequence can't be had.
using AMFreq = std::vector<std::vector<int32_t>>;  // class by column
AMFreq AlnMgr2ComputeFreqMatrix(const SeqAlign* align, const AlignPart& part);

// Of aligned pairs less 11 for each gap and 1 for each of its columns; kNone when the sequences
// can't be had. The second one remembers it with the index of the child.
int32_t AlnMgr2ComputeScoreForSeqAlign(const SeqAlign* align);
int32_t score_of_child(const SeqAlign* child);
int AlnMgr2CompareByScore(const SeqAlign* a, const SeqAlign* b);  // the order with the best first

// Lists the children by where a row begins, minus rows from their end; of equal ones the longer
// first.
void AlnMgr2SortAlnSetByNthRowPos(SeqAlign* parent, int32_t row);

}  // namespace quorl
