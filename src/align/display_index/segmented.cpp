#include "align/display_index/segmented.h"

#include <algorithm>

#include "align/display_index/child_rows.h"
#include "align/id_order.h"
#include "objects/ids/seqid.h"
#include "runtime/lists/heap_sort.h"

namespace quorl {

namespace {

// A row of a child, other than the master.
struct SlavePiece {
  Span on_master, range;
  uint8_t strand;
  const SeqId* sequence;
  ChildRow source;
};

std::vector<SlavePiece> slave_pieces(const AMAlignIndex& index) {
  std::vector<SlavePiece> pieces;
  for (int32_t child = 0; child < int32_t(index.saps.size()); ++child) {
    const SeqAlign* align = index.saps[child];
    const int32_t master = child_index(align)->master;
    for (int32_t row = 1; row <= child_rows(align); ++row) {
      if (row == master) continue;
      pieces.push_back({range_in_child(align, master),
                        range_in_child(align, row),
                        strand_in_child(align, row),
                        child_id(align, row),
                        {child, row}});
    }
  }
  heap_sort(pieces, [](const SlavePiece& a, const SlavePiece& b) {
    const int order = SAM_OrderSeqID(a.sequence, b.sequence);
    return order ? order : a.range.from < b.range.from ? -1 : 1;
  });
  return pieces;
}

bool same(const SeqId* a, const SeqId* b) { return SeqIdComp(a, b) == SEQID_COMP_SAME; }

// Does the piece lie between the row's neighbours of the segment, in the row's direction?
bool fits(const AMAlignIndex& index, const RowSource& row, const SlavePiece& piece,
          int32_t segment) {
  if (row.slots[segment].child != kNone || row.strand != piece.strand) return false;
  const auto range_at = [&](int32_t at) {
    return range_in_child(index.saps[row.slots[at].child], row.slots[at].row);
  };
  const bool minus = row.strand == STRAND_MINUS;
  const auto follows = [minus](const Span& a, const Span& b) {
    return minus ? b.to < a.from : a.to < b.from;
  };
  for (int32_t at = segment; at-- > 0;) {
    if (row.slots[at].child == kNone) continue;
    if (!follows(range_at(at), piece.range)) return false;
    break;
  }
  for (int32_t at = segment + 1; at < int32_t(row.slots.size()); ++at) {
    if (row.slots[at].child == kNone) continue;
    return follows(piece.range, range_at(at));
  }
  return true;
}

}  // namespace

bool AlnMgrMakeSegmentedMasterSlave(SeqAlign* parent) {
  AMAlignIndex* index = parent_index(parent);
  if (!index || !parent->master) return false;
  for (const SeqAlign* child : index->saps) {
    if (child_index(child)->master == kNone) return false;
  }
  const std::vector<SlavePiece> pieces = slave_pieces(*index);

  // Each stretch of the master is a segment, as long as the first child that brought it.
  std::vector<const SlavePiece*> segments;
  for (const SlavePiece& piece : pieces) segments.push_back(&piece);
  const auto start = [](const SlavePiece* piece) { return piece->on_master.from; };
  std::ranges::stable_sort(segments, {}, start);
  size_t kept = 0;
  for (const SlavePiece* piece : segments) {
    if (kept > 0) {
      const Span& before = segments[kept - 1]->on_master;
      if (before == piece->on_master) continue;
      if (piece->on_master.from <= before.to) return false;
    }
    segments[kept++] = piece;
  }
  segments.resize(kept);

  index->aligncoords.clear();
  index->lens.clear();
  index->rowsource.clear();
  RowSource& master = index->rowsource.emplace_back();
  master.sip.reset(SeqIdDup(parent->master));
  master.strand = STRAND_PLUS;
  int32_t column = 0;
  for (const SlavePiece* piece : segments) {
    const SeqAlign* child = index->saps[piece->source.child];
    index->aligncoords.push_back(column);
    index->lens.push_back(child_length(child));
    column += index->lens.back();
    master.slots.push_back({piece->source.child, child_index(child)->master});
  }

  size_t current = 0;  // the row that took the piece before
  for (const SlavePiece& piece : pieces) {
    const auto segment = std::ranges::lower_bound(segments, piece.on_master.from, {}, start);
    const auto place = int32_t(segment - segments.begin());
    auto& rows = index->rowsource;
    if (current == 0 || !same(rows[current].sip.get(), piece.sequence) ||
        !fits(*index, rows[current], piece, place)) {
      current = 1;
      while (current < rows.size() && !same(rows[current].sip.get(), piece.sequence)) ++current;
      while (current < rows.size() && same(rows[current].sip.get(), piece.sequence) &&
             !fits(*index, rows[current], piece, place)) {
        ++current;
      }
      if (current == rows.size() || !same(rows[current].sip.get(), piece.sequence)) {
        current = rows.size();
        RowSource& added = rows.emplace_back();
        added.sip.reset(SeqIdDup(piece.sequence));
        added.strand = piece.strand;
        added.slots.resize(segments.size());
      }
    }
    rows[current].slots[place] = piece.source;
  }
  index->master = 1;
  index->arrangement = Arrangement::kSegmented;
  return true;
}

}  // namespace quorl
