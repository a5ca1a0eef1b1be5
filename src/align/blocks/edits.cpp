/*
 * Cuts, joins and rearranges blocks in place. Cutting rests on take_front, which divides the
 * columns and the positions of each aligned row together; joining rests on SquishBlocks, which
 * also ends the removal of rows. TeenyBlock and SquishBlocks index the list anew, while the other
 * edits leave the existing numbers as they stand, so a caller that goes on by row or block number
 * has to mind which of them ran. Functions for a single row mostly reach it through visit_row,
 * which passes over blocks that lack the row.
 */
#include "align/blocks/edits.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "seqaccess/ids/loaded_ids.h"

namespace quorl {

namespace {

// Visits what a row has in each block that has it.
template <class Blocks, class Visit>
void visit_row(Blocks& blocks, int32_t row, Visit visit) {
  for (auto& block : blocks) {
    if (row >= 1 && size_t(row) <= block.segments.size()) visit(block.segments[size_t(row) - 1]);
  }
}

bool has_residues(const AlignBlock& block) {
  return std::ranges::any_of(block.segments, &BlockSegment::is_aligned);
}

// Does it go on where the other one ends?
bool continues(const BlockSegment& segment, const BlockSegment& before) {
  if (!segment.is_aligned() || !before.is_aligned()) {
    // Gaps and empty segments go on in one another, whatever their positions, but not in residues.
    return segment.is_aligned() == before.is_aligned();
  }
  if (segment.is_minus() != before.is_minus()) return false;
  // Positions of a minus row fall: 10..19 continues 20..29 there, while on plus 20..29 continues
  // 10..19.
  return segment.is_minus() ? segment.stop + 1 == before.start : before.stop + 1 == segment.start;
}

// A column so many behind the block, or before it for a negative number.
AlignBlock gaps_beside(const AlignBlock& block, int32_t distance) {
  AlignBlock column = block;
  column.number += distance;
  column.start = column.stop = (distance < 0 ? block.start : block.stop) + distance;
  for (BlockSegment& segment : column.segments) {
    // The gap takes the position of the residue next to the new column. Before the block that is
    // the low end of a plus row or the high end of a minus row, and behind the block the other way
    // round.
    const bool has_low_end = (distance < 0) != segment.is_minus();
    segment.start = segment.stop = has_low_end ? segment.start : segment.stop;
    segment.kind = SegmentKind::kGap;
    segment.is_added = true;
  }
  return column;
}

}  // namespace

AlignBlock take_front(AlignBlock* block, int32_t columns) {
  AlignBlock front = *block;
  front.stop = block->start + columns - 1;
  // Taking all columns leaves a block of length 0, which callers have to drop or test for.
  block->start = front.stop + 1;
  for (size_t row = 0; row < front.segments.size(); ++row) {
    BlockSegment &first = front.segments[row], &rest = block->segments[row];
    if (!first.is_aligned()) continue;
    if (first.is_minus()) {
      // The first columns of a minus row hold its highest positions: three columns off 10..19 give
      // 17..19 and leave 10..16. Gaps keep their position in both parts.
      first.start = first.stop - columns + 1;
      rest.stop = first.start - 1;
    } else {
      first.stop = first.start + columns - 1;
      rest.start = first.stop + 1;
    }
  }
  return front;
}

bool SASplitBlock(BlockList* blocks, size_t block, int32_t column) {
  if (block >= blocks->size()) return false;
  AlignBlock& split = (*blocks)[block];
  // The first column is refused, too, since cutting there would leave an empty block in front.
  if (column <= split.start || column > split.stop) return false;
  AlignBlock front = take_front(&split, column - split.start);
  // The insertion ends the reference `split`, so the cut is done before. Afterwards the index
  // names the front part, and the rest follows it.
  blocks->insert(blocks->begin() + ptrdiff_t(block), std::move(front));
  return true;
}

void TeenyBlock(BlockList* blocks, int32_t from, int32_t to) {
  BlockList cut;
  for (AlignBlock& block : *blocks) {
    if (block.start < from && from <= block.stop) {
      cut.push_back(take_front(&block, from - block.start));
    }
    // The last column of a block is kept for the push below, so that no empty block arises. For
    // 0..9 with columns 3 to 5 the result is 0..2, 3, 4, 5 and 6..9.
    while (from <= block.start && block.start <= to && block.length() > 1) {
      cut.push_back(take_front(&block, 1));
    }
    cut.push_back(std::move(block));
  }
  *blocks = std::move(cut);
  IndexBlocks(blocks);
}

void SquishBlocks(BlockList* blocks) {
  BlockList joined;
  for (AlignBlock& block : *blocks) {
    // Dropped before the comparison, so the blocks on both sides become neighbours: in a plus row,
    // 0..4 and 5..9 with a block of gaps between them can join to 0..9.
    if (!has_residues(block)) continue;
    if (joined.empty() || !std::ranges::equal(block.segments, joined.back().segments, continues)) {
      joined.push_back(std::move(block));
      continue;
    }
    // Just the segments grow here; the columns are left to IndexBlocks.
    for (size_t row = 0; row < block.segments.size(); ++row) {
      BlockSegment &whole = joined.back().segments[row], &added = block.segments[row];
      if (whole.is_aligned() && whole.is_minus()) {
        whole.start = added.start;
      } else {
        whole.stop = added.stop;
      }
    }
  }
  *blocks = std::move(joined);
  IndexBlocks(blocks);
}

void SARemoveSequence(BlockList* blocks, int32_t row) {
  for (AlignBlock& block : *blocks) {
    // Goes by the stored row number, not by the place in the list. The squishing then joins blocks
    // that were apart because of this row alone, and numbers the rows anew.
    std::erase_if(block.segments, [row](const BlockSegment& own) { return own.row == row; });
  }
  SquishBlocks(blocks);
}

void SARemoveSequence(BlockList* blocks, const SeqId* id) {
  for (AlignBlock& block : *blocks) {
    std::erase_if(block.segments,
                  [id](const BlockSegment& own) { return SeqIdForSameBioseq(own.id.get(), id); });
  }
  SquishBlocks(blocks);
}

void RearrangeSegments(BlockList* blocks, int32_t row, int32_t place) {
  for (AlignBlock& block : *blocks) {
    const auto moved = std::ranges::find(block.segments, row, &BlockSegment::row);
    // Blocks before this one have been changed by now and stay so.
    if (moved == block.segments.end() || place < 1 || size_t(place) > block.segments.size()) return;
    const auto target = block.segments.begin() + (place - 1);
    if (moved == target) return;
    if (moved < target) {
      // Rows in between shift by one: row 1 of A B C D moved to place 3 gives B C A D, and row 4
      // moved to place 2 gives A D B C. The numbers travel with the segments.
      std::rotate(moved, moved + 1, target + 1);
    } else {
      std::rotate(target, moved, moved + 1);
    }
  }
}

bool AddEmptyBlocks(BlockList* blocks, int32_t count, bool before, bool after) {
  if (blocks->empty() || blocks->front().segments.empty()) return false;
  if (after && int64_t{blocks->back().stop} + count > INT32_MAX) return false;
  BlockList left, right;
  for (int32_t i = 1; i <= count; ++i) {
    // For three blocks the distances are -3, -2, -1, so the list rises by column. Columns before a
    // first block at 0 are negative.
    if (before) left.push_back(gaps_beside(blocks->front(), i - count - 1));
    if (after) right.push_back(gaps_beside(blocks->back(), i));
  }
  blocks->insert(blocks->begin(), left.begin(), left.end());
  blocks->insert(blocks->end(), right.begin(), right.end());
  return true;
}

void AddEmptySegments(BlockList* blocks) {
  for (AlignBlock& block : *blocks) {
    const auto row = int32_t(block.segments.size()) + 1;
    block.segments.push_back({.kind = SegmentKind::kEmpty, .row = row});
  }
}

void FillInUnaligned(BlockList* blocks) {
  BlockList filled;
  for (AlignBlock& block : *blocks) {
    // Nothing is put before the first block, as its own start is taken there.
    const int32_t from = filled.empty() ? block.start : filled.back().stop + 1;
    if (from < block.start) {
      AlignBlock hole{.start = from, .stop = block.start - 1, .is_aligned = false};
      hole.segments.resize(block.segments.size(), {.kind = SegmentKind::kEmpty});
      BlockSegment& top = hole.segments[0];
      // Strand and identifier come from the block behind the hole. Between 0..9 and 15..19 the top
      // row gets 10..14, and the other rows are empty.
      top = block.segments[0];
      top.start = hole.start;
      top.stop = hole.stop;
      filled.push_back(std::move(hole));
    }
    filled.push_back(std::move(block));
  }
  *blocks = std::move(filled);
}

void PropagateStrandInfo(BlockList* blocks, int32_t row) {
  uint8_t strand = STRAND_UNKNOWN;
  visit_row(*blocks, row, [&](const BlockSegment& segment) {
    if (strand == STRAND_UNKNOWN) strand = segment.strand;
  });
  if (strand == STRAND_UNKNOWN) return;
  visit_row(*blocks, row, [strand](BlockSegment& segment) { segment.strand = strand; });
}

Span CalcMinusBounds(const BlockList& blocks, int32_t row) {
  Span bounds;
  visit_row(blocks, row, [&](const BlockSegment& segment) {
    if (segment.is_aligned()) bounds.extend({segment.start, segment.stop});
  });
  return bounds;
}

void FlipSequence(BlockList* blocks, int32_t row, int32_t total) {
  visit_row(*blocks, row, [total](BlockSegment& segment) {
    if (segment.kind == SegmentKind::kEmpty) return;
    // Both ends trade places, so that start <= stop still holds: with a total of 99, 10..19
    // becomes 80..89. The strand is left alone.
    segment.start = total - std::exchange(segment.stop, total - segment.start);
  });
}

}  // namespace quorl
