// The rows of an alignment as texts of the same length, one letter or "-" for each column.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "align/segment_table.h"

namespace quorl {

// The scores of letter pairs, indexed by two characters.
using DisplayMatrix = std::array<std::array<int32_t, 128>, 128>;

// Have the rows' sequences residues for so many columns? Damaged alignments can have far more than
// there is memory for. A sequence that can't be had counts for a million.
bool can_fill_columns(const SeqId* rows, int64_t columns);
bool is_readable(const DenseSeg& dense);  // or are the segments damaged in such a way?

struct AlignedText {
  std::vector<std::string> rows;  // empty for sequences that can't be had
  bool is_protein = false;        // what the first sequence is
};
// No rows at all for damaged alignments.
AlignedText read_rows(const DenseSeg& dense);
// The first two rows, of sequences that the caller has, in whichever order; none, too, when there
// is only one.
AlignedText read_pair(const DenseSeg& dense, Bioseq* first, Bioseq* second);

// The letter's place in "-ACGT" (5 for any other), or in "-ABCDEFGHIKLMNPQRSTVWXYZU*".
int residue_class(char letter, bool is_protein);
// BLOSUM62, or 1 and -3 for nucleotides; 0 for a gap.
int AlnMgr2GetScoreForPair(char a, char b, bool is_protein);

}  // namespace quorl
