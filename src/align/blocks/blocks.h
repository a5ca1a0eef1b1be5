// A multiple alignment as a list of blocks: stretches of columns with one segment for each row. It
// is easy to edit: blocks are split, put in, merged with those of another alignment and joined.
//
//   BlockList blocks = Blockify(align);  // align/blocks/conversion.h
//   SARemoveSequence(&blocks, id);       // align/blocks/edits.h
//   SeqAlign* edited = DeBlockify(blocks);
//
// Segments have positions on the sequence itself, on either strand; those of a minus row fall from
// block to block.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "objects/forward.h"
#include "objects/location.h"

namespace quorl {

enum class SegmentKind : uint8_t {
  kAligned,
  kGap,    // the row goes around the block
  kEmpty,  // the row takes no part in the block
};

// What one row has in one block.
struct BlockSegment {
  int32_t start = 0, stop = 0;  // inclusive, start <= stop; both the residue before a gap
  SegmentKind kind = SegmentKind::kAligned;
  uint8_t strand = STRAND_UNKNOWN;
  bool is_visible = true;                // in displays
  bool is_added = false;                 // by AddEmptyBlocks
  bool has_moved = false;                // a mark for callers
  int32_t row = 0;                       // from 1
  std::shared_ptr<const SeqId> id = {};  // shared by the segments of the row

  bool is_aligned() const { return kind == SegmentKind::kAligned; }
  bool is_minus() const { return strand == STRAND_MINUS; }
};

struct AlignBlock {
  int32_t start = 0, stop = -1;  // columns, inclusive
  int32_t number = 0;            // its place in the list, from 1
  int32_t region = 0;            // the number that it had at first
  bool is_visible = true;        // in displays
  bool is_aligned = true;        // false for what lies between aligned blocks
  std::vector<BlockSegment> segments = {};

  int32_t length() const { return stop - start + 1; }
};

using BlockList = std::vector<AlignBlock>;

// Numbers blocks and rows, lets the columns follow each other from 0, and places gaps behind the
// residues before them. Blocks without rows vanish.
void IndexBlocks(BlockList* blocks);
void IndexNewBlocks(BlockList* blocks);  // and makes all segments visible

struct BlockInfo {
  int32_t length = 0;  // in columns
  int32_t rows = 0;    // of the first block
  int32_t blocks = 0;
  int32_t inconsistent = 0;  // the number of the first block with other rows, 0 for none
};
BlockInfo GetBlockInfo(const BlockList& blocks);

// These post an error for a list without blocks.
const AlignBlock* SAReturnBlock(const BlockList& blocks, int32_t column);  // null for none
// Rows count from 0 here.
const BlockSegment* SAReturnSegment(const BlockList& blocks, int32_t column, int32_t row);
bool SATraverse(BlockList* blocks, const std::function<void(BlockSegment&)>& visit);
bool SATraverseBlock(BlockList* blocks, const std::function<void(AlignBlock&)>& visit);

// What visits may do: clear the mark of a segment, or find the highest region of all blocks.
void SAClearMove(BlockSegment& segment);
void SARegionBounds(const AlignBlock& block, int32_t* highest);

// Writes the list into "zsabp.txt" in the working directory. False when that failed.
bool blk_PrintSABP(const BlockList& blocks);

}  // namespace quorl
