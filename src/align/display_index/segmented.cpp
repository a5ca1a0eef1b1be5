#include "align/display_index/segmented.h"

#include <algorithm>
#include <numeric>

#include "align/display_index/arrange.h"
#include "align/display_index/child_rows.h"
#include "align/display_index/shared_columns.h"
#include "align/id_order.h"
#include "objects/ids/seqid.h"
#include "runtime/lists/heap_sort.h"

namespace quorl {

namespace {

uint8_t strand_of(const AMAlignIndex& index, const ChildRow& piece) {
  return strand_in_child(index.saps[piece.child], piece.row);
}

// The children by stretch of the master; none when stretches overlap in part.
std::vector<std::vector<int32_t>> children_by_stretch(const AMAlignIndex& index) {
  const auto stretch = [&](int32_t child) {
    return range_of(index, {child, child_index(index.saps[child])->master});
  };
  std::vector<int32_t> order(index.saps.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](int32_t child) { return stretch(child).from; });
  std::vector<std::vector<int32_t>> segments;
  for (const int32_t child : order) {
    const Span before = segments.empty() ? Span{} : stretch(segments.back()[0]);
    if (!segments.empty() && stretch(child) == before) {
      segments.back().push_back(child);
    } else if (segments.empty() || stretch(child).from > before.to) {
      segments.push_back({child});
    } else {
      return {};
    }
  }
  return segments;
}

// A row of a child, other than the master.
struct SlavePiece {
  const SeqId* sequence;
  int32_t start;
  int32_t segment;
  ChildRow source;
};

std::vector<SlavePiece> slave_pieces(const AMAlignIndex& index,
                                     const std::vector<std::vector<int32_t>>& segments) {
  std::vector<SlavePiece> pieces;
  for (int32_t segment = 0; segment < int32_t(segments.size()); ++segment) {
    for (const int32_t child : segments[segment]) {
      const SeqAlign* align = index.saps[child];
      for (int32_t row = 1; row <= child_rows(align); ++row) {
        if (row == child_index(align)->master) continue;
        pieces.push_back(
            {child_id(align, row), range_in_child(align, row).from, segment, {child, row}});
      }
    }
  }
  heap_sort(pieces, [](const SlavePiece& a, const SlavePiece& b) {
    const int order = SAM_OrderSeqID(a.sequence, b.sequence);
    return order ? order : a.start < b.start ? -1 : 1;
  });
  return pieces;
}

}  // namespace

void lay_out_segments(SeqAlign* parent, const std::vector<std::vector<int32_t>>& segments) {
  AMAlignIndex* index = parent_index(parent);
  RowSource master{.sip = OwnedSeqId(SeqIdDup(parent->master)), .strand = STRAND_PLUS, .slots = {}};
  std::vector<SeqAlign*> firsts;
  for (const std::vector<int32_t>& segment : segments) {
    std::vector<SeqAlign*> children;
    for (const int32_t child : segment) children.push_back(index->saps[child]);
    share_columns(children);
    firsts.push_back(children[0]);
    master.slots.push_back({segment[0], child_index(children[0])->master});
  }
  AlnMgrMakeAlignCoords(index, firsts);
  index->rowsource.clear();
  index->rowsource.push_back(std::move(master));
  index->master = 1;
  index->arrangement = Arrangement::kSegmented;
}

bool can_take(const AMAlignIndex& index, const RowSource& row, const ChildRow& piece,
              int32_t segment) {
  if (row.slots[segment].child != kNone) return false;
  const Span own = range_of(index, piece);
  Span lower = range_beside(index, row, segment, -1), upper = range_beside(index, row, segment, 1);
  if (own.empty() || (lower.empty() && upper.empty())) return true;
  if ((row.strand == STRAND_MINUS) != (strand_of(index, piece) == STRAND_MINUS)) return false;
  if (row.strand == STRAND_MINUS) std::swap(lower, upper);
  return (lower.empty() || lower.to < own.from) && (upper.empty() || own.to < upper.from);
}

void take(const AMAlignIndex& index, const ChildRow& piece, int32_t segment, RowSource* row) {
  row->slots[segment] = piece;
  row->filled.extend({segment, segment});
  if (!range_of(index, piece).empty()) row->strand = strand_of(index, piece);
}

RowSource new_row_for(const AMAlignIndex& index, const ChildRow& piece) {
  return {.sip = OwnedSeqId(SeqIdDup(child_id(index.saps[piece.child], piece.row))),
          .strand = strand_of(index, piece),
          .slots = std::vector<ChildRow>(index.lens.size()),
          .filled = {}};
}

bool AlnMgrMakeSegmentedMasterSlave(SeqAlign* parent) {
  AMAlignIndex* index = parent_index(parent);
  const auto has_no_master = [](const SeqAlign* child) {
    return child_index(child)->master == kNone;
  };
  if (!index || !parent->master || std::ranges::any_of(index->saps, has_no_master)) return false;
  const std::vector<std::vector<int32_t>> segments = children_by_stretch(*index);
  if (segments.empty()) return false;
  lay_out_segments(parent, segments);

  auto& rows = index->rowsource;
  size_t first = 0;    // row of the piece's sequence
  size_t current = 0;  // the row that took the piece before
  for (const SlavePiece& piece : slave_pieces(*index, segments)) {
    const auto is_free = [&](const RowSource& row) {
      return row.slots[piece.segment].child == kNone;
    };
    const auto takes = [&](const RowSource& row) {
      return can_take(*index, row, piece.source, piece.segment);
    };
    if (first == 0 || !SeqIdMatch(rows[first].sip.get(), piece.sequence)) {
      first = current = rows.size();
    } else if (rows[current].strand != strand_of(*index, piece.source)) {
      current = rows.size();
    } else if (!takes(rows[current])) {
      // Only the first row that has nothing there is asked.
      const auto row = std::find_if(rows.begin() + ptrdiff_t(first), rows.end(), is_free);
      current = row != rows.end() && takes(*row) ? size_t(row - rows.begin()) : rows.size();
    }
    if (current == rows.size()) rows.push_back(new_row_for(*index, piece.source));
    take(*index, piece.source, piece.segment, &rows[current]);
  }
  return true;
}

}  // namespace quorl
