// Indexes an alignment for display. This rewrites it: a set becomes the parent of children with
// dense segments, diagonals and missing strands are filled in. Index a copy of what is to be
// written or searched again.
#pragma once

#include <cstdint>

#include "align/display_index/records.h"

namespace quorl {

// An index over the alignment and those behind it, which become children of one parent. False when
// they can't be laid out in common columns; the alignment then has no index.
bool AlnMgrIndexSeqAlign(SeqAlign* align);
bool AlnMgrIndexSingleSeqAlign(SeqAlign* align);  // without those behind it
// An alignment of dense segments, or one diagonal, as it stands; not for sets.
bool AlnMgrIndexSingleChildSeqAlign(SeqAlign* align);
// Again, after its children have changed.
bool AlnMgrReIndexSeqAlign(SeqAlign* parent);
void reindex_child(SeqAlign* child);  // after its segments have changed; not its rows
// A new parent of indexed alignments; null, and the chain stays the caller's, when that fails.
SeqAlign* AlnMgrIndexIndexedChain(SeqAlign* aligns);
bool AlnMgrIndexLite(SeqAlign* align);  // only lists the children

SeqAlign* AlnMgrGetParent(SeqAlign* align);  // itself for a parent

// How an alignment can be asked. Those without an index get one.
enum class Indexed : int8_t { kNot = -1, kChild = 1, kParent = 2 };
Indexed AlnMgrCheckAlignForParent(SeqAlign* align);

// The steps, for those who build parents of their own.
bool AlnMgrIndexLinkedSegs(SeqAlign* children);  // false when one has no dense segments
// One after the other, have they no more columns than can be counted?
bool can_be_laid_out(const SeqAlign* children);
// The order of children by what they have of a sequence: plus rows from the first residue on, minus
// rows from the last. 0 on different strands, so it is no strict one.
int AlnMgrCompareIncreasingBySeqIdPtr(const SeqAlign* a, const SeqAlign* b, const SeqId* id);
// A new index that lists the sequences of the children, not yet arranged.
AMAlignIndex* AlnMgrIndexParentSA(SeqAlign* parent);

}  // namespace quorl
