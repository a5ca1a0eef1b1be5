/*
 * Edits, classifies and joins alignments block by block. For an edit, blocks_of lists the children
 * in column order, the new block is tested for its own shape, for the sequence ends and against
 * its neighbours, and replace_blocks then relinks the children and has the parent indexed again.
 * If that indexing fails, the old children are linked and indexed once more. Merging takes another
 * path: pairwise tables are cut, trimmed of what they repeat and appended to each other. A
 * reference to the parent's index ends with the next indexing, so the tests that read it come
 * before replace_blocks.
 */
#include "align/display_index/block_edits.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "align/alignment_access.h"
#include "align/display_index/build.h"
#include "align/display_index/child_rows.h"
#include "align/display_index/id_lists.h"
#include "align/display_index/queries.h"
#include "align/display_index/sub_alignment.h"
#include "align/id_order.h"
#include "objects/ids/seqid.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

using Cell = SegmentTable::Cell;

using Blocks = std::vector<SeqAlign*>;

// The children in the order of their columns. Nothing when they lie over each other.
std::optional<Blocks> blocks_of(SeqAlign* parent) {
  // The check indexes a parent that has no index yet, so even a refused edit may leave one behind.
  if (AlnMgrCheckAlignForParent(parent) != Indexed::kParent) return std::nullopt;
  const AMAlignIndex& index = *parent_index(parent);
  if (index.saps.size() <= 1) return Blocks(index.saps.begin(), index.saps.end());
  // Merged children share columns and have no order to follow. The counts must agree because
  // segment i is taken below to be exactly one child.
  if (index.arrangement == Arrangement::kMerged || index.lens.size() != index.saps.size()) {
    return std::nullopt;
  }
  Blocks blocks(index.saps.size());
  for (const RowSource& row : index.rowsource) {
    // Slot i of a row names the child that fills segment i, or kNone where the row is missing from
    // it. One row may therefore not know every block, and all rows are looked through.
    for (size_t i = 0; i < blocks.size(); ++i) {
      if (row.slots[i].child != kNone) blocks[i] = index.saps[row.slots[i].child];
    }
  }
  return blocks;
}

// Has it the parent's rows, and lies behind the first `before` blocks and before the others from
// `behind` on?
bool am_is_consistent(const AMAlignIndex& index, const SegmentTable& block, const SeqId* ids,
                      size_t before, size_t behind) {
  // With no blocks there are neither rows nor neighbours to agree with.
  if (index.saps.empty()) return true;
  if (size_t(block.rows()) != index.rowsource.size()) return false;
  for (int row = 0; row < block.rows(); ++row) {
    const RowSource& source = index.rowsource[row];
    if (!ids || SAM_OrderSeqID(source.sip.get(), ids) != 0) return false;
    ids = ids->next;
    const bool minus = block.is_minus(row);
    if (minus != (source.strand == STRAND_MINUS)) return false;
    const Span own = block.range(row);
    for (size_t i = 0; i < source.slots.size(); ++i) {
      // An insertion passes the same number for `before` and `behind`, so no block is skipped. A
      // replacement passes place and place + 1, which leaves out the block that is about to go.
      if (i >= before && i < behind) continue;
      const Span other = range_of(index, source.slots[i]);
      if (other.empty()) continue;
      // On the minus strand earlier columns hold higher positions, so the test turns round. With a
      // block of 100 to 149 on plus, those before it must end at 99 or lower and those after it
      // begin at 150 or higher; on minus it is the other way about.
      const bool other_is_lower = (i < before) != minus;
      if (other_is_lower ? other.to >= own.from : other.from <= own.to) return false;
    }
  }
  return true;
}

// Nothing may lie behind the end of a sequence, as far as it is known.
bool lies_within_sequences(const SegmentTable& block, const SeqId* ids) {
  for (int row = 0; row < block.rows() && ids; ++row, ids = ids->next) {
    // A negative length means that it is not known, and the row then passes. Positions count from
    // 0, so a sequence of 100 allows 99 as the last one.
    const int32_t length = sequence_length(ids, true);
    if (length >= 0 && block.range(row).to >= length) return false;
  }
  return true;
}

// The number of the first block that has something of the range in the first row; 0 for none.
int32_t overlapped_block(const AMAlignIndex& index, const Span& range) {
  const auto& slots = index.rowsource[0].slots;
  for (size_t i = 0; i < slots.size(); ++i) {
    if (!range_of(index, slots[i]).common(range).empty()) return int32_t(i) + 1;
  }
  return 0;
}

// Runs from the back, so that each child gets a successor that is already known and the last one
// gets null, whatever its old link was.
void link(SeqAlign* parent, const Blocks& children) {
  SeqAlign* next = nullptr;
  for (size_t i = children.size(); i-- > 0;) {
    children[i]->next = next;
    next = children[i];
  }
  parent->segs = next;
}

// Puts a block in the place of those from `first` up to `end`, which go.
bool replace_blocks(SeqAlign* parent, const Blocks& old, DenseSeg* block, size_t first,
                    size_t end) {
  Blocks children = old;
  children.erase(children.begin() + ptrdiff_t(first), children.begin() + ptrdiff_t(end));
  // A parent must keep at least one child, as indexing refuses an empty one.
  if (children.empty() && !block) return false;
  SeqAlign* added = nullptr;
  if (block) {
    added = SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENSEG, block, block->dim);
    children.insert(children.begin() + ptrdiff_t(first), added);
  }
  link(parent, children);
  if (!AlnMgrReIndexSeqAlign(parent)) {
    // The failed attempt has already dropped the parent's index, and AlnMgrReIndexSeqAlign refuses
    // a parent without one. The full indexing is therefore used to restore it.
    link(parent, old);
    AlnMgrIndexSeqAlign(parent);
    // The block goes back to the caller, so the wrapper must let go of it before it is freed.
    if (added) added->segs = nullptr;
    SeqAlignFree(added);
    return false;
  }
  // The replaced children are freed only once the new arrangement stands, since a failure needs
  // them again. Their links are cut first, because they still point at neighbours that stay in the
  // parent.
  for (size_t i = first; i < end; ++i) {
    old[i]->next = nullptr;
    SeqAlignFree(old[i]);
  }
  return true;
}

// Links diagonals by where their first row begins.
BlockInput sort_diagonals(SeqAlign* align) {
  std::vector<DenseDiag*> diagonals;
  for (DenseDiag& diagonal : each(static_cast<DenseDiag*>(align->segs))) {
    diagonals.push_back(&diagonal);
  }
  const auto start = [](const DenseDiag* diagonal) { return diagonal->starts[0]; };
  // Asked before sorting, because the answer decides between kBlocks and kSorted at the end.
  const bool in_order = std::ranges::is_sorted(diagonals, {}, start);
  std::ranges::stable_sort(diagonals, {}, start);
  for (size_t i = 1; i < diagonals.size(); ++i) {
    const DenseDiag &before = *diagonals[i - 1], &own = *diagonals[i];
    const bool same_rows = own.dim == before.dim && !am_is_new_row(own.id, before.id);
    // Compares first rows only: after a diagonal at 10 with length 5, one at 15 may follow, but
    // one at 14 overlaps. Returning here leaves the links in their old order.
    if (!same_rows || own.starts[0] - before.starts[0] < before.len) return BlockInput::kGapped;
  }
  DenseDiag* next = nullptr;
  for (size_t i = diagonals.size(); i-- > 0;) {
    diagonals[i]->next = next;
    next = diagonals[i];
  }
  align->segs = next;
  return in_order ? BlockInput::kBlocks : BlockInput::kSorted;
}

// A pairwise table that grows by segments that may repeat what it ends with.
class Joined {
 public:
  void add(const SegmentTable& part) {
    for (size_t i = 0; i < part.size(); ++i) add(part.length(i), part.cell(i, 0), part.cell(i, 1));
  }
  SegmentTable take() {
    table_.fuse();
    return std::move(table_);
  }

 private:
  // What each row already has goes off the front of the segment.
  void add(int32_t length, const Cell& a, const Cell& b) {
    int32_t known = 0, steps[2] = {};
    const Cell cells[] = {a, b};
    for (int row : {0, 1}) {
      const Span have = table_.range(row);
      if (cells[row].is_gap() || have.empty()) continue;
      // How far the segment begins beyond the end of what the row has, in the direction of its
      // strand. Zero means that it joins directly, a negative number is an overlap. If the table
      // has 0 to 49 and the segment covers 40 to 69 on plus, the step is 40 - 49 - 1 = -10.
      steps[row] = cells[row].strand == STRAND_MINUS ? have.from - cells[row].start - length
                                                     : cells[row].start - have.to - 1;
      known = std::max(known, -steps[row]);
    }
    // The row with the larger overlap decides how much goes. In the example 10 of 30 columns go
    // and 20 are appended; a segment with nothing new is dropped whole.
    if (known >= length) return;
    // Two aligned segments in a row should move both sequences on by the same amount. A difference
    // is reported, but the segment is still appended.
    if (!a.is_gap() && !b.is_gap() && steps[0] != steps[1] && !table_.empty() &&
        table_.is_aligned(table_.size() - 1)) {
      post_error("ALIGN", SEV_ERROR, 0, 0,
                 "Bug in Alignment Merging: Consecutive blocks incompatible \n");
    }
    SegmentTable segment(2);
    segment.append(length, cells);
    segment.keep(known, length - 1);
    table_.append(segment);
  }

  SegmentTable table_{2};
};

SegmentTable whole(SeqAlign* align) {
  // As it stands: a parent would have its first row on the plus strand.
  if (!align->saip) AlnMgrIndexSingleChildSeqAlign(align);
  // The range counts columns from 0 and includes its end, hence the length less one.
  return segments_in(align, {0, AlnMgrGetAlnLength(align, false) - 1});
}

// Up to the position of the first row, or from it on. A single gap has none and stays whole.
bool cut(SeqAlign* align, int32_t position, bool keeps_front, SegmentTable* table) {
  *table = whole(align);
  if (table->rows() != 2) return false;
  if (table->size() == 1 && !table->is_aligned(0)) return true;
  // The column found belongs to both sides of a cut: if it is 40 of 100, the front keeps 0 to 40
  // and the back 40 to 99.
  const int32_t column = AlnMgrMapBioseqToSeqAlign(align, position, 1);
  if (column < 0) return false;
  table->keep(keeps_front ? 0 : column, keeps_front ? column : table->columns() - 1);
  return true;
}

}  // namespace

bool am_is_ok_block(const SegmentTable& block) {
  for (size_t i = 0; i < block.size(); ++i) {
    // A segment of nothing but gaps would be a column without residues.
    if (std::ranges::all_of(block.segment(i), &Cell::is_gap)) return false;
  }
  for (int row = 0; row < block.rows(); ++row) {
    const bool minus = block.is_minus(row);
    int32_t residues = 0, next = kNone;
    for (size_t i = 0; i < block.size(); ++i) {
      const Cell& cell = block.cell(i, row);
      const int32_t length = block.length(i);
      if (cell.is_gap()) continue;
      if ((cell.strand == STRAND_MINUS) != minus) return false;
      // Gaps are passed over, so this compares with the last segment that had residues. On plus
      // the next one starts where that one ended; on minus it ends where that one started: after
      // 80 to 99, a segment of 10 must start at 70. The first segment has nothing to compare with.
      if (residues > 0 && (minus ? cell.start + length : cell.start) != next) return false;
      next = minus ? cell.start : cell.start + length;
      residues += length;
    }
    if (residues == 0) return false;
  }
  return !block.empty();
}

bool AlnMgrAddBlock(SeqAlign* parent, DenseSeg* block) {
  const std::optional<Blocks> blocks = blocks_of(parent);
  if (!blocks || !block || !has_possible_range(*block)) return false;
  const SegmentTable table(*block);
  if (!am_is_ok_block(table) || !lies_within_sequences(table, block->ids)) return false;
  // Tries the places from the front to the one behind the last block and takes the first that fits
  // in all rows.
  for (size_t place = 0; place <= blocks->size(); ++place) {
    if (!am_is_consistent(*parent_index(parent), table, block->ids, place, place)) continue;
    return replace_blocks(parent, *blocks, block, place, place);
  }
  return false;
}

bool AlnMgrReplaceBlock(SeqAlign* parent, DenseSeg* block, int32_t number) {
  const std::optional<Blocks> blocks = blocks_of(parent);
  if (!blocks || (block && !has_possible_range(*block))) return false;
  if (blocks->empty()) return block && AlnMgrAddBlock(parent, block);
  const AMAlignIndex& index = *parent_index(parent);
  const SegmentTable table = block ? SegmentTable(*block) : SegmentTable(0);
  // Stays 0 when nothing overlaps, and the range check below then refuses. A null block with
  // number 0 ends there as well, having no range to search with.
  if (block && number == 0) number = overlapped_block(index, table.range(0));
  if (number < 1 || number > int32_t(blocks->size())) return false;
  const size_t place = size_t(number) - 1;
  // Taking a block out needs none of these tests, since those that remain keep their order.
  if (block && !(am_is_ok_block(table) && lies_within_sequences(table, block->ids) &&
                 am_is_consistent(index, table, block->ids, place, place + 1))) {
    return false;
  }
  return replace_blocks(parent, *blocks, block, place, place + 1);
}

BlockInput AlnMgrIsIBMable(SeqAlign* align) {
  SeqAlign* first = align && align->segtype == SEGS_DISC ? children_of(align) : align;
  BlockInput all = BlockInput::kBlocks;
  for (SeqAlign& one : each(first)) {
    if (one.segtype == SEGS_DISC) return BlockInput::kGapped;
    if (one.segtype == SEGS_DENSEG) {
      if (one.segs && dense_of(&one)->numseg > 1) return BlockInput::kGapped;
    } else if (one.segtype == SEGS_DENDIAG) {
      // Not a mere question: this may relink the diagonals of the record, even if a later record
      // makes the whole answer kGapped.
      const BlockInput own = sort_diagonals(&one);
      if (own == BlockInput::kGapped) return own;
      // The values rise from worst to best, so one record that had to be sorted brings the answer
      // down from kBlocks to kSorted.
      all = std::min(all, own);
    } else {
      return BlockInput::kOther;
    }
  }
  return all;
}

EditorInput AlnMgrIsEditable(const SeqAlign* align) {
  const SeqAlign* first = align && align->segtype == SEGS_DISC ? children_of(align) : align;
  const SeqId* before = nullptr;  // of the record before
  bool has_gaps = false;
  const auto repeats = [&](const SeqId* ids) {
    // Each call also stores its ids for the next one, so only neighbours are compared: A, B, A
    // counts as no repetition. The memory runs on across records and their diagonals.
    const SeqId* last = std::exchange(before, ids);
    return last && am_same_ids(ids, last);
  };
  for (const SeqAlign& one : each(first)) {
    if (one.segtype == SEGS_DISC) return EditorInput::kNested;
    if (one.segtype == SEGS_DENSEG && one.segs) {
      if (repeats(dense_of(&one)->ids)) return EditorInput::kRepeated;
      has_gaps |= dense_of(&one)->numseg > 1;
    } else if (one.segtype == SEGS_DENDIAG) {
      for (const DenseDiag& diagonal : each(static_cast<const DenseDiag*>(one.segs))) {
        if (repeats(diagonal.id)) return EditorInput::kRepeated;
      }
    }
  }
  return has_gaps ? EditorInput::kGapped : EditorInput::kBlocks;
}

SeqAlign* AlnMgrMerge3OverlappingSeqAligns(SeqAlign* first, SeqAlign* second, SeqAlign* third,
                                           int32_t first_end, int32_t third_start) {
  if (!first || !second) return nullptr;
  Joined joined;
  SegmentTable part(2);
  // The parts must be added from front to back, because Joined trims a new part against what it
  // already has.
  if (!cut(first, first_end, true, &part)) return nullptr;
  joined.add(part);
  const SegmentTable middle = whole(second);
  if (middle.rows() != 2) return nullptr;
  joined.add(middle);
  if (third) {
    if (!cut(third, third_start, false, &part)) return nullptr;
    joined.add(part);
  }
  ListBuilder<SeqIdSetFree> ids;
  // The ids come from the first alignment alone, so the others need the same two sequences in the
  // same row order.
  for (const int32_t row : {1, 2}) ids.append(AlnMgrGetNthSeqIdPtr(first, row).release());
  return new_dense_align(joined.take(), ids.head());
}

}  // namespace quorl
