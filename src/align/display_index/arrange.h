// Decides how the children of a parent lie in common columns: one after the other, or merged along
// a master sequence that all of them have.
#pragma once

#include <cstdint>
#include <vector>

#include "align/display_index/records.h"

namespace quorl {

// Arranges an indexed parent. With `force` the children are merged even if there are as many as
// sequences. False when there is no way.
bool AlnMgrMakeFakeMultipleEx(SeqAlign* parent, bool force);

// Do the children have the same rows, and follow each other along all of them? They are then listed
// in that order.
bool AlnMgrCheckOrdered(SeqAlign* parent);
// Do the children of some sequence overlap on it, or disagree on its strand? True for an only
// child.
bool AlnMgrCheckOverlapping(const SeqAlign* parent);

// The first sequence that all children have; null for none. The second form prefers what an
// alignment or a child names as its master.
OwnedSeqId am_find_master(const SeqAlign* parent);
OwnedSeqId AlnMgrFindMaster(SeqAlign* align);
bool AlnMgrCheckRealMaster(const SeqAlign* align, const SeqId* master);  // once in each child?
// Tells the parent and its children their master.
void AlnMgrSetMaster(SeqAlign* parent, const SeqId* master);
// Turns children round that have the master on the minus strand. False when one has no master.
bool AlnMgrMakeMasterPlus(SeqAlign* parent);

// Lists the children by where a row begins.
void AlnMgrSortAlnSetByNthRowPos(SeqAlign* parent, int32_t row);

// Columns for segments as long as these children, one after the other.
void AlnMgrMakeAlignCoords(AMAlignIndex* index, const std::vector<SeqAlign*>& children);
// For a parent that has its segments and rows: what else its index knows of them.
void finish_arrangement(AMAlignIndex* index);
// The most residues that any row has between the segment and the next one.
void AlnMgrSetUnalignedLengths(AMAlignIndex* index);

// The stretch of a row between two segments: behind the last one before `segment` that has residues
// of it, if `segment` has any. Empty when there is none.
Span unaligned_before(const AMAlignIndex& index, const RowSource& row, int32_t segment);

}  // namespace quorl
