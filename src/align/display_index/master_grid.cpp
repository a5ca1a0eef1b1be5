/*
 * Cuts the master into segments at each position where a child's aligned piece begins or ends, and
 * notes for each child the column of its own that stands at the start of each segment. First the
 * children hand in their tips and master ranges, then the tips are sorted and walked once to fill
 * `aligncoords`, `lens`, `master_starts` and `starts`, which run in step. Segments that only one
 * child has come before the master stretch at the same position. Rows are gathered last: one for
 * the master, then one for each other row of each child.
 */
#include "align/display_index/master_grid.h"

#include <algorithm>
#include <limits>

#include "align/display_index/arrange.h"
#include "align/display_index/child_rows.h"
#include "objects/ids/seqid.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// A position of the master at which a segment begins, behind those in which only one child has
// residues.
struct Tip {
  int32_t position;  // kNone, before all others, for a child that has nothing of the master
  int32_t child;
  std::vector<int32_t> insertions;  // segments of the child
};

// False when the master doesn't run on from segment to segment.
bool add_tips(const SeqAlign* align, int32_t child, std::vector<Tip>* tips) {
  // A child with the master at 0-9, a segment without it and the master again at 15-19 gives tips
  // at 0, 10, 15 and 20, and the one at 10 carries the insertion. If the second piece began at 10,
  // there would be just 0, 10 and 20.
  const DenseTable table{*dense_of(align)};
  const int row = child_index(align)->master - 1;
  std::vector<int32_t> insertions;
  int32_t end = kNone;  // of what the master has so far
  const auto add = [&](int32_t position) {
    // The exchange empties the list, so each insertion hangs on one tip only, the next one added
    // after it.
    tips->push_back({position, child, std::exchange(insertions, {})});
  };
  for (int32_t segment = 0; segment < dense_of(align)->numseg; ++segment) {
    if (!table.has_letters(segment, row)) {
      insertions.push_back(segment);
      continue;
    }
    const AlignPiece piece = table.piece(segment, row);
    if (piece.start < end || piece.strand == STRAND_MINUS) return false;
    if (end != kNone && end != piece.start) add(end);  // the master goes on elsewhere
    add(piece.start);
    end = piece.stop + 1;
  }
  if (end != kNone || !insertions.empty()) add(end);
  return true;
}

// False for more columns than can be counted.
bool add_segment(AMAlignIndex* index, int32_t length, int32_t master_start) {
  // Columns run on without a break, so the new segment begins where the last one ends. The check
  // below subtracts instead of adding, because the sum itself could overflow.
  const int32_t first = index->lens.empty() ? 0 : index->aligncoords.back() + index->lens.back();
  if (length > std::numeric_limits<int32_t>::max() - first) return false;
  index->aligncoords.push_back(first);
  index->lens.push_back(length);
  index->master_starts.push_back(master_start);
  return true;
}

// Of a child in the last segment, unless that lies outside of it.
void add_start(AMAlignIndex* index, int32_t child, int32_t column) {
  AMAlignIndex::ChildStarts& own = index->starts[child];
  const auto segment = int32_t(index->lens.size()) - 1;
  if (own.columns.empty()) own.first_segment = segment;
  // Segments skipped since the last entry are filled with `kOutside`, so entry i belongs to
  // segment `first_segment` + i. Calls must therefore come in segment order, at most one for each
  // child and segment.
  own.columns.resize(size_t(segment - own.first_segment), kOutside);
  own.columns.push_back(column);
}

// Rows aren't joined by sequence: three children of two rows give 1 + 3 = 4 rows, even when their
// other sequences are the same.
void AlnMgrGetRowsForMasterSlave(AMAlignIndex* index, const SeqId* master) {
  index->rowsource.clear();
  RowSource& first = index->rowsource.emplace_back();
  first.sip.reset(SeqIdDup(master));
  first.strand = STRAND_PLUS;
  for (int32_t child = 0; child < int32_t(index->saps.size()); ++child) {
    const SeqAlign* align = index->saps[child];
    const int32_t master_row = child_index(align)->master;
    // Reached by index, since `emplace_back` further down may move the rows and leave `first`
    // dangling.
    index->rowsource[0].slots.push_back({child, master_row});
    for (int32_t row = 1; row <= child_rows(align); ++row) {
      if (row == master_row) continue;
      RowSource& source = index->rowsource.emplace_back();
      source.sip.reset(SeqIdDup(child_id(align, row)));
      source.strand = strand_in_child(align, row);
      source.slots.push_back({child, row});
    }
  }
  index->master = 1;
}

}  // namespace

bool AlnMgrForceMasterSlave(SeqAlign* parent) {
  AMAlignIndex* index = parent_index(parent);
  if (!index || !parent->master) return false;
  if (index->saps.empty()) {
    AlnMgrSetMaster(parent, OwnedSeqId(SeqIdDup(parent->master)).get());
    if (!AlnMgrMakeMasterPlus(parent)) return false;
    for (SeqAlign& child : each(children_of(parent))) index->saps.push_back(&child);
  }
  const int32_t children = int32_t(index->saps.size());
  std::vector<Tip> tips;
  std::vector<Span> ranges;  // of the master
  for (int32_t child = 0; child < children; ++child) {
    const SeqAlign* align = index->saps[child];
    if (!add_tips(align, child, &tips)) return false;
    ranges.push_back(range_in_child(align, child_index(align)->master));
  }
  // Stable, so that insertions of several children at one position follow in the order of the
  // children.
  std::ranges::stable_sort(tips, {}, &Tip::position);

  index->aligncoords.clear();
  index->lens.clear();
  index->starts.assign(index->saps.size(), {});
  index->master_starts.clear();
  for (auto tip = tips.begin(); tip != tips.end();) {
    const int32_t position = tip->position;
    for (; tip != tips.end() && tip->position == position; ++tip) {
      for (const int32_t segment : tip->insertions) {
        const SeqAlign* inserting = index->saps[tip->child];
        if (!add_segment(index, dense_of(inserting)->lens[segment], kNone)) return false;
        for (int32_t child = 0; child < children; ++child) {
          const Span& range = ranges[child];
          if (child == tip->child) {
            add_start(index, child, child_index(inserting)->segments.aligncoords[segment]);
          } else if (range.from < position && position <= range.to) {
            // Only a child with master residues on both sides of the position runs through the
            // insertion. One that begins here or ended just before stays outside.
            add_start(index, child, kInserted);
          }
        }
      }
    }
    if (tip == tips.end()) break;
    // Tips at `kNone` bring insertions but no place on the master, so no stretch runs from them to
    // the next tip.
    if (position == kNone) continue;
    // Children at 0-9 and 5-14 have tips 0, 5, 10 and 15, which makes three segments of 5 columns.
    // A stretch between children that none of them covers becomes a segment too, without any
    // starts.
    if (!add_segment(index, tip->position - position, position)) return false;
    for (int32_t child = 0; child < children; ++child) {
      if (!ranges[child].holds(position)) continue;
      const SeqAlign* align = index->saps[child];
      // One column is enough for the whole segment, because no piece of a child begins or ends
      // within it. `kNone` means that the child skips this part of the master.
      const int32_t column = column_in_child(align, child_index(align)->master, position);
      if (column != kNone) add_start(index, child, column);
    }
  }
  AlnMgrGetRowsForMasterSlave(index, parent->master);
  parent->type = ALIGN_DISC;
  index->arrangement = Arrangement::kMerged;
  return true;
}

}  // namespace quorl
