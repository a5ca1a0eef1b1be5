/*
 * Turns dense, standard and diagonal segments into a list of blocks, and a list of blocks into a
 * dense alignment. Blockify picks the reader by the segment type. Dense and standard segments give
 * one block each, while diagonals are laid one after another over a growing list whose columns are
 * the positions of the first row, so blocks get cut where a diagonal begins or ends. Columns and
 * rows are numbered after the list is complete. Input that fails the range checks gives an empty
 * list. The way back goes through a SegmentTable with one segment for each block.
 */
#include "align/blocks/conversion.h"

#include <algorithm>
#include <utility>

#include "align/blocks/edits.h"
#include "align/segment_table.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

std::shared_ptr<const SeqId> shared_copy(const SeqId* id) {
  return {SeqIdDup(id), FreedBy<SeqIdFree>()};
}

// What is left of a diagonal while it is laid over the blocks.
struct Diagonal {
  BlockSegment anchor, other;

  explicit Diagonal(const DenseDiag& diagonal) {
    const AlignPiece first = diagonal_piece(diagonal, 0), second = diagonal_piece(diagonal, 1);
    anchor = {.start = first.start, .stop = first.stop, .strand = first.strand};
    other = {.start = second.start, .stop = second.stop, .strand = second.strand};
    other.id = shared_copy(diagonal.id ? diagonal.id->next : nullptr);
    // The anchor has to rise along the columns, as its positions serve as columns. Turning both
    // rows keeps the same pairs of residues: 10..19 minus against 50..59 plus becomes 10..19 plus
    // against 50..59 minus.
    if (!anchor.is_minus()) return;
    anchor.strand = STRAND_PLUS;
    other.strand = StrandCmp(other.strand);
  }
  int32_t length() const { return anchor.stop - anchor.start + 1; }

  // Its first columns, as a block with so many rows in between that take no part.
  AlignBlock take(int32_t columns, size_t rows_between) {
    AlignBlock block{.start = anchor.start, .stop = anchor.stop, .segments = {anchor}};
    block.segments.resize(1 + rows_between, {.kind = SegmentKind::kEmpty});
    block.segments.push_back(other);
    // The rest stays in `block`, and both rows are read back from there, so the diagonal shrinks
    // by what was taken. Taking all of it leaves length 0, by which lay_over sees that it is used
    // up.
    AlignBlock front = take_front(&block, columns);
    anchor = block.segments.front();
    other = block.segments.back();
    return front;
  }
};

// Adds a row with the other sequence of the diagonal beside the anchor's positions, which are the
// columns of the blocks.
void lay_over(Diagonal diagonal, BlockList* blocks) {
  // Counted before the new row is added, so that blocks made from the diagonal alone have as many
  // rows as the others: the anchor, these, and the new one.
  const size_t rows_between = (*blocks)[0].segments.size() - 1;
  AddEmptySegments(blocks);
  BlockList laid;
  for (AlignBlock& block : *blocks) {
    // The diagonal is used up from its low end while the blocks rise. With a block 10..19 and a
    // diagonal 5..14, columns 5..9 become a new block here, 10..14 are cut off the old block and
    // get the new row, and 15..19 stay with an empty last row.
    if (diagonal.length() > 0 && diagonal.anchor.start < block.start) {
      const int32_t before = std::min(diagonal.length(), block.start - diagonal.anchor.start);
      laid.push_back(diagonal.take(before, rows_between));
    }
    if (diagonal.length() > 0 && diagonal.anchor.start <= block.stop) {
      if (diagonal.anchor.start > block.start) {
        laid.push_back(take_front(&block, diagonal.anchor.start - block.start));
      }
      const int32_t common = std::min(diagonal.length(), block.length());
      laid.push_back(take_front(&block, common));
      // The block already has its anchor and older rows, so just the new row is taken over. The
      // call also moves the diagonal past these columns.
      laid.back().segments.back() = diagonal.take(common, rows_between).segments.back();
    }
    if (block.length() > 0) laid.push_back(std::move(block));
  }
  if (diagonal.length() > 0) laid.push_back(diagonal.take(diagonal.length(), rows_between));
  *blocks = std::move(laid);
}

BlockList blocks_of(const DenseDiag* diagonals) {
  const auto is_pair = [](const DenseDiag& diagonal) { return rows_of(diagonal.dim) == 2; };
  if (!std::ranges::all_of(each(diagonals), is_pair)) {
    post_error("ALIGN", SEV_WARNING, 0, 0, "Need pairwise alignment as input\n");
    return {};
  }
  const auto is_possible = [](const DenseDiag& diagonal) { return has_possible_range(diagonal); };
  if (!std::ranges::all_of(each(diagonals), is_possible)) return {};
  BlockList blocks;
  for (const DenseDiag& diagonal : each(diagonals)) {
    Diagonal added(diagonal);
    if (blocks.empty()) {
      blocks.push_back(added.take(added.length(), 0));
      blocks[0].segments[0].id = shared_copy(diagonal.id);
    } else if (SeqIdForSameBioseq(diagonals->id, diagonal.id)) {
      // A diagonal with another first sequence is left out, because its positions don't fit these
      // columns.
      lay_over(added, &blocks);
    }
  }
  // Must come before the indexing: it finds holes by columns that are still positions of the first
  // row. Strands are spread last, since the empty segments put in on the way have none.
  FillInUnaligned(&blocks);
  IndexNewBlocks(&blocks);
  for (int32_t row = 1; row <= GetBlockInfo(blocks).rows; ++row) PropagateStrandInfo(&blocks, row);
  return blocks;
}

BlockList blocks_of(const DenseSeg& dense) {
  if (!has_possible_range(dense)) return {};
  SegmentTable table(dense);
  if (table.is_minus(0)) table.reverse();
  BlockList blocks(table.size());
  for (size_t i = 0; i < table.size(); ++i) {
    blocks[i].region = int32_t(i) + 1;
    // Each block begins at column 0 for now, so this sets its length; IndexBlocks lines the blocks
    // up.
    blocks[i].stop = table.length(i) - 1;
    for (const SegmentTable::Cell& cell : table.segment(i)) {
      BlockSegment& segment = blocks[i].segments.emplace_back();
      if (cell.is_gap()) {
        segment.kind = SegmentKind::kGap;
        continue;
      }
      segment.start = cell.start;
      segment.stop = cell.start + table.length(i) - 1;
      segment.strand = dense.strands ? cell.strand : uint8_t{STRAND_PLUS};
    }
  }
  if (blocks.empty()) return blocks;
  const SeqId* id = dense.ids;
  // Just the first block gets identifiers here. If the list is shorter than the rows, the last
  // rows stay without one.
  for (BlockSegment& segment : blocks[0].segments) {
    if (!id) break;
    segment.id = shared_copy(id);
    id = id->next;
  }
  IndexBlocks(&blocks);
  return blocks;
}

bool is_possible(const AlignPiece& piece) {
  // A stop below INT32_MAX leaves room for the stop + 1 that cutting and joining compute.
  return piece.start >= 0 && piece.start <= piece.stop && piece.stop < INT32_MAX;
}

BlockList blocks_of(const StdSeg* segments) {
  BlockList blocks;
  int64_t columns = 0;
  for (const StdSeg& standard : each(segments)) {
    AlignBlock& block = blocks.emplace_back();
    int32_t longest = 0;
    for (const SeqLoc& location : each(standard.loc)) {
      BlockSegment& segment = block.segments.emplace_back();
      segment.id = shared_copy(SeqLocId(&location));
      if (is_gap(&location)) {
        segment.kind = SegmentKind::kGap;
        continue;
      }
      const AlignPiece piece = piece_of(&location);
      if (!is_possible(piece)) return {};
      segment.start = piece.start;
      segment.stop = piece.stop;
      segment.strand = piece.strand;
      // Pieces of one segment may differ in length, and the longest counts towards the limit on
      // columns. The sum has 64 bits, so that it can pass INT32_MAX and be noticed.
      longest = std::max(longest, piece.length());
    }
    columns += longest;
  }
  if (columns > INT32_MAX) return {};
  IndexBlocks(&blocks);
  return blocks;
}

}  // namespace

BlockList Blockify(const SeqAlign* align) {
  if (!align || !align->segs) return {};
  switch (align->segtype) {
    case SEGS_DENDIAG:
      return blocks_of(static_cast<const DenseDiag*>(align->segs));
    case SEGS_DENSEG:
      return blocks_of(*static_cast<const DenseSeg*>(align->segs));
    case SEGS_STD:
      return blocks_of(static_cast<const StdSeg*>(align->segs));
    default:
      return {};
  }
}

SeqAlign* DeBlockify(const BlockList& blocks) {
  if (blocks.empty()) return nullptr;
  // The first block sets the number of rows. Further rows of later blocks are dropped, and a row
  // that a block lacks gets a default cell.
  const size_t rows = blocks[0].segments.size();
  if (rows > kMostRecordRows) return nullptr;
  SegmentTable table{int(rows)};
  std::vector<SegmentTable::Cell> cells(rows);
  for (const AlignBlock& block : blocks) {
    for (size_t row = 0; row < rows; ++row) {
      cells[row] = {};
      if (row >= block.segments.size()) continue;
      const BlockSegment& segment = block.segments[row];
      // Gaps and empty segments both become -1, so the difference between them is lost on the way
      // back.
      cells[row] = {segment.is_aligned() ? segment.start : -1, segment.strand};
    }
    table.append(block.length(), cells);
  }
  const Owned<SeqId, SeqIdSetFree> ids(GetSeqIdList(blocks));
  SeqAlign* align = new_dense_align(table, ids.get());
  align->type = ALIGN_OTHER;
  return align;
}

SeqId* GetSeqIdList(const BlockList& blocks) {
  ListBuilder<SeqIdSetFree> ids;
  if (blocks.empty()) return nullptr;
  for (const BlockSegment& segment : blocks[0].segments) {
    // A row without an identifier gets a blank one, so that the n-th identifier still belongs to
    // the n-th row.
    ids.append(segment.id ? SeqIdDup(segment.id.get()) : new_record<SeqId>());
  }
  return ids.release();
}

}  // namespace quorl
