// Copies of alignments that are indexed for display, with their indexes.
#pragma once

#include "align/display_index/records.h"

namespace quorl {

// Of a parent; null and false for others. The second form puts the copy in the place of what an
// alignment has, and of those behind it.
SeqAlign* AlnMgrCopyIndexedParentSeqAlign(const SeqAlign* parent);
bool AlnMgrCopyIndexedParentIntoSap(const SeqAlign* parent, SeqAlign* target);

// Of a child, which then stands for itself.
SeqAlign* AlnMgrCopyAndIndexSingleAlignment(const SeqAlign* align);

}  // namespace quorl
