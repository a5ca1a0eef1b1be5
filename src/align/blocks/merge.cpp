/*
 * Merges two lists of blocks along one sequence that both have. Each list is wrapped in a
 * SharedRowWalk, which describes the shared row as stretches; join_along puts the stretches of
 * both in one order, and the walks then hand out their blocks in that order, cut to fit. Where one
 * list has nothing, its rows get gaps. The shared row is kept in the place that it has in the
 * first list.
 */
#include "align/blocks/merge.h"

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "align/blocks/edits.h"
#include "align/blocks/shared_row.h"
#include "align/segment_table.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

std::vector<const SeqId*> ids_of(const AlignBlock& block) {
  std::vector<const SeqId*> ids;
  for (const BlockSegment& segment : block.segments) ids.push_back(segment.id.get());
  return ids;
}

// One of two lists, read along the row that they share.
class SharedRowWalk {
 public:
  SharedRowWalk(BlockList blocks, size_t row) : blocks_(std::move(blocks)), row_(row) {
    for (AlignBlock& block : blocks_) {
      BlockSegment& segment = block.segments[row];
      // As a gap it gets a place from IndexBlocks, behind the residues before it.
      if (!segment.is_aligned()) segment.kind = SegmentKind::kGap;
    }
    IndexBlocks(&blocks_);
    for (size_t i = 0; i < blocks_[0].segments.size(); ++i) {
      PropagateStrandInfo(&blocks_, int32_t(i) + 1);
    }
    // Copied after the strands are spread, so that rows which begin with a gap have theirs, and
    // before empty blocks go, as the first block may be one of them.
    absent_ = blocks_[0].segments;
    for (BlockSegment& segment : absent_) segment.kind = SegmentKind::kGap;
    std::erase_if(blocks_, [](const AlignBlock& block) { return block.length() < 1; });
  }

  bool is_minus() const { return absent_[row_].is_minus(); }
  void reverse() {
    // Positions don't depend on the strand, so the order of the blocks and the strands are all
    // that changes.
    std::ranges::reverse(blocks_);
    for (AlignBlock& block : blocks_) turn(&block.segments);
    turn(&absent_);
  }

  std::vector<SharedStretch> stretches() const {
    std::vector<SharedStretch> stretches;
    for (const AlignBlock& block : blocks_) {
      const BlockSegment& shared = block.segments[row_];
      // Negated, the positions of a minus row rise along the walk like those of a plus row: 20..29
      // and then 10..19 begin at -29 and -19.
      stretches.push_back(
          {block.length(), shared.is_aligned(), shared.is_minus() ? -shared.stop : shared.start});
    }
    return stretches;
  }

  AlignBlock take(int32_t columns) {
    AlignBlock& block = blocks_[next_];
    if (columns < block.length()) return take_front(&block, columns);
    ++next_;
    return std::move(block);
  }
  // Gaps in all rows, but for what the shared one has.
  AlignBlock without(const JoinedStretch& stretch) const {
    AlignBlock block{.is_aligned = stretch.in_second, .segments = absent_};
    if (!stretch.has_residues) return block;
    BlockSegment& shared = block.segments[row_];
    shared.kind = SegmentKind::kAligned;
    // Turns the rising number back into the lowest position: on minus, -29 with 10 columns gives
    // 20..29.
    shared.start = first_number(stretch.first, stretch.columns, shared.strand);
    shared.stop = shared.start + stretch.columns - 1;
    return block;
  }
  const std::vector<BlockSegment>& absent() const { return absent_; }  // gaps in all rows

 private:
  static void turn(std::vector<BlockSegment>* segments) {
    for (BlockSegment& segment : *segments) segment.strand = StrandCmp(segment.strand);
  }

  BlockList blocks_;
  size_t row_;
  size_t next_ = 0;
  std::vector<BlockSegment> absent_;
};

}  // namespace

BlockList SAMergeBlocks(BlockList first, BlockList second) {
  if (first.empty()) return second;
  if (second.empty()) return first;
  const auto rows = shared_rows(ids_of(first[0]), ids_of(second[0]));
  // The walks look up the shared row in each block, so all blocks of a list must have the same
  // rows. The identifiers are compared before the lists are moved away.
  if (!rows || GetBlockInfo(first).inconsistent || GetBlockInfo(second).inconsistent) return {};
  SharedRowWalk a(std::move(first), rows->first), b(std::move(second), rows->second);
  if (a.is_minus() != b.is_minus()) b.reverse();
  const std::vector<JoinedStretch> joined = join_along(a.stretches(), b.stretches());
  int64_t columns = 0;
  for (const JoinedStretch& stretch : joined) columns += stretch.columns;
  if (columns > INT32_MAX) return {};
  BlockList merged;
  for (const JoinedStretch& stretch : joined) {
    merged.push_back(stretch.in_first ? a.take(stretch.columns) : a.without(stretch));
    // Residues of the shared row that just the second list has were filled in by a.without, so its
    // own copy of that row is skipped below.
    const auto of_b = stretch.in_second ? b.take(stretch.columns).segments : b.absent();
    for (size_t row = 0; row < of_b.size(); ++row) {
      if (row != rows->second) merged.back().segments.push_back(of_b[row]);
    }
  }
  // Joins what was cut for the stretches but goes on in all rows.
  SquishBlocks(&merged);
  return merged;
}

}  // namespace quorl
