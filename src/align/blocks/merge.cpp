#include "align/blocks/merge.h"

#include <algorithm>
#include <climits>
#include <optional>
#include <utility>

#include "align/alignment_edits.h"
#include "align/blocks/conversion.h"
#include "align/blocks/edits.h"
#include "align/index/flatten.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// The first row of a block whose sequence is also among those of the other one, and its row there.
std::optional<std::pair<size_t, size_t>> shared_rows(const AlignBlock& first,
                                                     const AlignBlock& second) {
  for (size_t row = 0; row < first.segments.size(); ++row) {
    const SeqId* id = first.segments[row].id.get();
    for (size_t other = 0; other < second.segments.size(); ++other) {
      if (SeqIdForSameBioseq(id, second.segments[other].id.get())) return std::pair(row, other);
    }
  }
  return std::nullopt;
}

// The same blocks read from the other end.
void reverse(BlockList* blocks) {
  std::ranges::reverse(*blocks);
  for (AlignBlock& block : *blocks) {
    for (BlockSegment& segment : block.segments) segment.strand = StrandCmp(segment.strand);
  }
  IndexBlocks(blocks);
}

// One of two lists, read along the row that they share.
class SharedRowWalk {
 public:
  SharedRowWalk(BlockList blocks, size_t row) : blocks_(std::move(blocks)), row_(row) {
    for (AlignBlock& block : blocks_) {
      BlockSegment& segment = block.segments[row];
      if (!segment.is_aligned()) segment.kind = SegmentKind::kGap;
    }
    IndexBlocks(&blocks_);
    for (size_t i = 0; i < blocks_[0].segments.size(); ++i) {
      PropagateStrandInfo(&blocks_, int32_t(i) + 1);
    }
    was_minus_ = blocks_[0].segments[row].is_minus();
    if (was_minus_) reverse(&blocks_);
    absent_ = blocks_[0].segments;
    for (BlockSegment& segment : absent_) segment.kind = SegmentKind::kGap;
    std::erase_if(blocks_, [](const AlignBlock& block) { return block.length() < 1; });
  }

  bool was_minus() const { return was_minus_; }
  size_t row() const { return row_; }
  bool at_end() const { return next_ == blocks_.size(); }
  int32_t columns() const { return blocks_[next_].length(); }  // that are left of the block
  // The first position on the shared sequence that is not before the next block.
  int32_t position() const {
    if (at_end()) return INT_MAX;
    const BlockSegment& segment = shared();
    return segment.is_aligned() ? segment.start : segment.start + 1;
  }
  // How many columns of the block stand before the other list's next one.
  int32_t columns_before(const SharedRowWalk& other) const {
    if (at_end()) return 0;
    if (other.at_end()) return columns();
    if (!shared().is_aligned()) return shared().start < other.shared().start ? columns() : 0;
    return std::clamp(other.position() - shared().start, 0, columns());
  }

  AlignBlock take(int32_t columns) {
    AlignBlock& block = blocks_[next_];
    if (columns < block.length()) return take_front(&block, columns);
    ++next_;
    return std::move(block);
  }
  const std::vector<BlockSegment>& absent() const { return absent_; }  // gaps in all rows

 private:
  const BlockSegment& shared() const { return blocks_[next_].segments[row_]; }

  BlockList blocks_;
  size_t row_;
  bool was_minus_;
  size_t next_ = 0;
  std::vector<BlockSegment> absent_;
};

void append_others(const std::vector<BlockSegment>& rows, size_t shared, AlignBlock* block) {
  for (size_t row = 0; row < rows.size(); ++row) {
    if (row != shared) block->segments.push_back(rows[row]);
  }
}

}  // namespace

BlockList SAMergeBlocks(BlockList first, BlockList second) {
  if (first.empty()) return second;
  if (second.empty()) return first;
  const auto rows = shared_rows(first[0], second[0]);
  if (!rows || GetBlockInfo(first).inconsistent || GetBlockInfo(second).inconsistent) return {};
  return merge_on_rows(std::move(first), rows->first, std::move(second), rows->second);
}

BlockList merge_on_rows(BlockList first, size_t row, BlockList second, size_t other_row) {
  SharedRowWalk a(std::move(first), row), b(std::move(second), other_row);
  BlockList merged;
  // The first list's rows are gaps, but for what the shared one has there.
  const auto add_without_a = [&](BlockSegment shared) {
    AlignBlock& block = merged.emplace_back();
    block.segments = a.absent();
    shared.id = block.segments[a.row()].id;
    block.segments[a.row()] = std::move(shared);
  };
  while (!a.at_end() || !b.at_end()) {
    int32_t from_a = a.columns_before(b), from_b = b.columns_before(a);
    const bool is_common = !from_a && !from_b;
    if (is_common) from_a = from_b = std::min(a.columns(), b.columns());
    const AlignBlock of_b = from_b ? b.take(from_b) : AlignBlock{.segments = b.absent()};
    if (from_a) {
      merged.push_back(a.take(from_a));
    } else {
      add_without_a(of_b.segments[b.row()]);
    }
    append_others(of_b.segments, b.row(), &merged.back());

    // What the shared sequence has before the next block of either list, as long as both go on.
    const BlockSegment shared = merged.back().segments[a.row()];
    const int32_t next = std::min(a.position(), b.position());
    if (is_common || !shared.is_aligned() || (from_a ? b : a).at_end()) continue;
    if (next <= shared.stop + 1) continue;
    add_without_a({.start = shared.stop + 1, .stop = next - 1, .strand = shared.strand});
    merged.back().is_aligned = false;
    append_others(b.absent(), b.row(), &merged.back());
  }
  SquishBlocks(&merged);
  if (a.was_minus()) reverse(&merged);
  return merged;
}

SeqAlign* SeqAlignListMergeAll(const SeqAlign* aligns) {
  const Owned<SeqAlign, SeqAlignSetFree> copies(make_dense(SeqAlignListDup(aligns)));
  BlockList merged;
  for (const SeqAlign& align : each(copies.get())) {
    BlockList added = align.segtype == SEGS_DENSEG ? Blockify(&align) : BlockList();
    if (added.empty()) return nullptr;
    merged = SAMergeBlocks(std::move(merged), std::move(added));
    if (merged.empty()) return nullptr;
  }
  return DeBlockify(merged);
}

}  // namespace quorl
