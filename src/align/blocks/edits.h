// Changes to a list of blocks. Rows count from 1.
#pragma once

#include <cstdint>

#include "align/blocks/blocks.h"
#include "align/span.h"

namespace quorl {

// Takes the first columns off a block, as a block of their own.
AlignBlock take_front(AlignBlock* block, int32_t columns);
// Lets a block begin at a column inside the given one; false when it isn't inside.
bool SASplitBlock(BlockList* blocks, size_t block, int32_t column);
void TeenyBlock(BlockList* blocks, int32_t from, int32_t to);  // a block for each of the columns

// Joins neighbours that continue each other in all rows. Blocks without residues vanish.
void SquishBlocks(BlockList* blocks);

// One row, or all rows of a sequence.
void SARemoveSequence(BlockList* blocks, int32_t row);
void SARemoveSequence(BlockList* blocks, const SeqId* id);
// Moves a row to another place. Ends at the first block that doesn't have both, or has it there.
void RearrangeSegments(BlockList* blocks, int32_t row, int32_t place);

// Adds so many blocks of one column, with gaps in all rows, at one or both ends. False for blocks
// without rows, and for more columns than can be counted.
bool AddEmptyBlocks(BlockList* blocks, int32_t count, bool before, bool after);
void AddEmptySegments(BlockList* blocks);  // a last row that takes no part in any block
// For blocks whose columns are the positions of the top row: what it has between them gets blocks,
// too.
void FillInUnaligned(BlockList* blocks);

void PropagateStrandInfo(BlockList* blocks, int32_t row);  // the first strand that the row tells
// From the lowest to the highest aligned position of a row; empty for none.
Span CalcMinusBounds(const BlockList& blocks, int32_t row);
// Counts the row's positions from the other end: `total` is the sum of a position and its new one.
void FlipSequence(BlockList* blocks, int32_t row, int32_t total);

}  // namespace quorl
