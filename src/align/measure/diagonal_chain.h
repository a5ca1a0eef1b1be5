// Picks one consistent chain out of the diagonals of two sequences: all of one orientation, in the
// same order on both, the better ones first.
#pragma once

#include <vector>

#include "objects/alignment.h"

namespace quorl {

struct ChainedDiagonals {
  std::vector<const DenseDiag*> diagonals;  // of the alignment, by the first row; empty for none
  bool minus = false;                       // do the sequences run against each other?
};
// The orientation is the one that covers more of the sequence. Empty after a message when the
// alignment doesn't have it.
ChainedDiagonals FilterSeqAlign(const SeqAlign* align, const SeqId* sequence);
// The same for the segments without gaps of alignments of dense segments: a new alignment of
// diagonals, null for none.
SeqAlign* FilterDenseSegAlign(const SeqAlign* aligns, const SeqId* sequence);
// All of these segments, with the scores of their alignments.
SeqAlign* SeqAlignConvertDspToDdpList(const SeqAlign* aligns);

}  // namespace quorl
