// Blocks of an alignment that is indexed for display: its children, when they follow each other.
#pragma once

#include <cstdint>

#include "align/display_index/records.h"
#include "align/segment_table.h"

namespace quorl {

// Does each row have residues, on one strand and without passing over any, and each segment, too?
bool am_is_ok_block(const SegmentTable& block);

// Takes a block in that has the rows of the parent in their order, and lies between others on all
// of them. False when it doesn't fit: then it stays the caller's, and nothing changes.
bool AlnMgrAddBlock(SeqAlign* parent, DenseSeg* block);
// Puts it in the place of another one, counted from 1; 0 stands for the first one that it overlaps
// in the first row. Null only takes that one out.
bool AlnMgrReplaceBlock(SeqAlign* parent, DenseSeg* block, int32_t number);

// What editors can make of an alignment, or of the members of a set.
enum class BlockInput : uint8_t {
  kOther = 0,
  kGapped = 1,  // with gaps, or diagonals that don't follow each other
  kSorted = 2,  // blocks, which now are in order
  kBlocks = 3,
};
BlockInput AlnMgrIsIBMable(SeqAlign* align);
enum class EditorInput : uint8_t { kNested = 0, kRepeated = 4, kGapped = 5, kBlocks = 6 };
EditorInput AlnMgrIsEditable(const SeqAlign* align);

// A new alignment of the same two sequences: the first one up to a position of its first row, the
// second one, and the third one from a position on. What two of them share stays once. Null when a
// position is not aligned. The third may be null; all get an index.
SeqAlign* AlnMgrMerge3OverlappingSeqAligns(SeqAlign* first, SeqAlign* second, SeqAlign* third,
                                           int32_t first_end, int32_t third_start);

}  // namespace quorl
