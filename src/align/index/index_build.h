// Builds indexes of single alignments and lists of children. This changes the alignments: diagonals
// become dense segments, missing strands plus, and sets the children of one parent.
#pragma once

#include "align/index/index_records.h"

namespace quorl {

// Of an alignment of dense segments; others stay without. Gives the alignment.
SeqAlign* AlnMgr2IndexSingleDenseSegSA(SeqAlign* align);
// The same for diagonals, too, which may become several alignments in a row. False for sets, and
// for alignments that are parents already.
bool AlnMgr2IndexSingleChildSeqAlign(SeqAlign* align);

// Makes the alignment, with those behind it, a parent that lists its children. Standard segments
// stay among them, but not in the list. False for sets in deeper levels.
bool AlnMgr2IndexLite(SeqAlign* align);

}  // namespace quorl
