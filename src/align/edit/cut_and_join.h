// Alignments of dense segments shortened, extended and joined, whatever the strands of their rows.
// Other kinds stay as they are.
#pragma once

#include <cstdint>

#include "align/span.h"
#include "objects/alignment.h"

namespace quorl {

// These change the alignment in place, and give it. It has no index then.
SeqAlign* SeqAlignTrunc(SeqAlign* align, int32_t first, int32_t last);  // leaves these columns
// Takes columns from the front, and lets the last segment go on for some more. Rows end with their
// first position.
SeqAlign* SeqAlignTrunc2(SeqAlign* align, int32_t front, int32_t more);
// Lets a pairwise alignment begin and end with these positions of its rows: what both gain is
// aligned next to it, the rest stands against gaps. Only extends.
SeqAlign* SeqAlignEndExtend(SeqAlign* align, const Span& first_row, const Span& second_row);
SeqAlign* SeqAlignAddSeg(SeqAlign* align, int32_t start0, int32_t start1, int32_t length);
// Leaves the columns from the first to the last residue of the first row, in all alignments.
SeqAlign* SeqAlignMapOnFirstSeq(SeqAlign* aligns);

// Puts the segments of the second alignment behind those of the first, or before them; ends that
// continue each other become one segment. Gives the first, or the one that is there. Alignments
// with other numbers of rows stay as they are: the one that comes last is given then.
SeqAlign* SeqAlignMerge(SeqAlign* first, const SeqAlign* second, bool first_leads);
SeqAnnot* SeqAnnotMerge(SeqAnnot* first, SeqAnnot* second, bool first_leads);
// Joins each pairwise alignment of the list that touches the target, at either end, in one of its
// rows. What the other row has between them stands against a gap.
SeqAlign* SeqAlignExtend(SeqAlign* target, const SeqAlign* aligns);

// New alignments of these columns; null for none.
SeqAlign* SeqAlignDupRegion(const SeqAlign* align, int32_t first, int32_t last);
DenseDiag* DenseDiagDup(const DenseDiag* diagonal);  // one of a chain

}  // namespace quorl
