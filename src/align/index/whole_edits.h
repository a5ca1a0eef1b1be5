// Edits of indexed alignments as wholes: joined, extended to more of their sequences, and sets
// without contradictions.
#pragma once

#include <cstdint>

#include "align/index/index_records.h"

namespace quorl {

// Two alignments of the same sequences as one, with what lies between them; each may be a list.
// Null when they overlap, or have not the same distance in all rows.
SeqAlign* AlnMgr2MergeTwoAlignments(const SeqAlign* first, const SeqAlign* second);

// Extends an alignment without gaps to positions from..to of a row (-1 for the end of its
// sequence), as far as all rows reach. Nothing happens when a sequence can't be had.
void AlnMgr2ExtendToCoords(SeqAlign* child, int32_t from, int32_t to, int32_t row);
// A new alignment with all of every sequence: what is not aligned at the ends has segments of its
// own. Rows of unknown strand stay as they are. Null when nothing is missing.
SeqAlign* AlnMgr2PadConservatively(SeqAlign* align);
// What two rows have, as a new alignment without columns in which both have gaps.
SeqAlign* AlnMgr2ExtractPairwiseSeqAlign(const SeqAlign* align, int32_t row1, int32_t row2);
// Gives what rows have between segments segments of its own; not for parents.
void AlnMgr2FillInUnaligned(SeqAlign* align);

// Leaves children that lie in the same order on all rows, the better ones first; they may overlap
// by `fuzz` positions. Below 0, worse children are cut to what doesn't overlap. Others are freed.
void AlnMgr2RemoveInconsistentAlnsFromSet(SeqAlign* parent, int32_t fuzz);
// Joins children that continue each other in every row. Gives all, which stay the parent's, or
// takes the best one out and frees the others.
SeqAlign* AlnMgr2FuseSet(SeqAlign* parent, bool return_all);

}  // namespace quorl
