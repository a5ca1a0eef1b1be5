// Indexes alignments together: their pairs become one multiple alignment, which the index of the
// parent holds. Contradicting pairs are left out of it, but stay among the children.
#pragma once

#include "align/index/index_records.h"

namespace quorl {

// An only alignment of dense segments is indexed by itself. Kx numbers become accessions where
// these are known. False when nothing can be merged: the index then stays lite.
bool AlnMgr2IndexSeqAlign(SeqAlign* align);
bool AlnMgr2IndexSeqAlignEx(SeqAlign* align, bool replace_numbers);
// Indexes new children, and merges those of a lite index.
bool AlnMgr2ReIndexSeqAlign(SeqAlign* align);
// Merges an alignment that was indexed by itself with those behind it.
bool AlnMgr2IndexIndexedChain(SeqAlign* align);
// Merges alignments that all have one sequence, which they then have on the wanted strand. What
// contradicts better alignments with the same partner is cut with `truncate`, else freed.
bool AlnMgr2IndexAsRows(SeqAlign* align, uint8_t strand, bool truncate);

// Merges one more pair, which must be a child of the parent and isn't merged yet, or begins with
// it. Its insertions get columns of their own. False when it shares no sequence with the others
// and, after a message, when it is no pair.
bool AlnMgr2AddInNewPairwiseSA(SeqAlign* parent, SeqAlign* pair);

// The steps. Children of several rows become pairs of their first row with each other one.
bool AlnMgr2DecomposeToPairwise(SeqAlign* parent);
// Lists the children by the accession of their first row, the best of each first.
void AlnMgr2SortBySeqId(SeqAlign* parent);
// Of two pairs of the same sequences, one of which lies within the other, the worse is not used.
void AlnMgr2HidePairwiseConflicts(SeqAlign* parent);

}  // namespace quorl
