// Pairwise alignments as diagonals without gaps, and as dense segments.
#pragma once

#include <vector>

#include "objects/alignment.h"
#include "runtime/types.h"

namespace quorl {

// New alignments of dense segments. Diagonals that lie within others or cross them are left out,
// and all but the first that begin at one position of the first row. What lies between two
// diagonals is aligned as far as both rows reach. Alignments without diagonals give none.
SeqAlign* DenseDiagToDenseSeg(const SeqAlign* aligns);
SeqAlign* DenseDiagToDenseSegFunc(const SeqAlign* align);  // one, its segments not yet joined
// Joins neighbours that continue each other, two at a time.
SeqAlign* Compact(SeqAlign* align);

// New alignments with a diagonal for each segment without gaps; diagonals are copied.
SeqAlign* DenseSegToDenseDiag(const SeqAlign* aligns);
// A new diagonal with copies of the identifiers; no strands for an empty list.
DenseDiag* DenseDiagCreate(const SeqId* ids, const std::vector<int32_t>& starts, int32_t length,
                           const std::vector<uint8_t>& strands);

// Chains of diagonals. The first puts one at the end; the second behind all whose first row begins
// no later. Both give the chain.
DenseDiag* DenseDiagLink(DenseDiag** chain, DenseDiag* diagonal);
DenseDiag* DenseDiagLinkSort(DenseDiag** chain, DenseDiag* diagonal);
DenseDiag* DenseDiagInsert(DenseDiag* diagonal, DenseDiag* next);  // right behind; gives the first
DenseDiag* DenseDiagPrecede(DenseDiag* diagonal, DenseDiag* before);  // gives the new first one

// The locations, one in each node, as rows that begin in the first column.
SeqAlign* SeqLocToFastaSeqAlign(const ValNode* locations);

}  // namespace quorl
