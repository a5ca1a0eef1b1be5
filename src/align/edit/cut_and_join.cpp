#include "align/edit/cut_and_join.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "align/alignment_access.h"
#include "align/segment_table.h"
#include "objects/annotation.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/record.h"

namespace quorl {

namespace {

using Cells = std::vector<SegmentTable::Cell>;

Cells gaps_of(const SegmentTable& table) {
  Cells cells(table.rows());
  for (int row = 0; row < table.rows(); ++row) cells[row].strand = table.strand(row);
  return cells;
}

// What a row gains at its two ends, as the alignment runs.
struct Gain {
  Span before, behind;
};
Gain gain_of(const SegmentTable& table, int row, const Span& wanted) {
  const Span own = table.range(row);
  if (own.empty()) return {};
  Gain gain{{wanted.from, own.from - 1}, {own.to + 1, wanted.to}};
  if (table.is_minus(row)) std::swap(gain.before, gain.behind);
  return gain;
}

// The positions next to the alignment, or those further out.
Span part_of(const Span& gain, int32_t count, bool low_end) {
  return low_end ? Span{gain.from, gain.from + count - 1} : Span{gain.to - count + 1, gain.to};
}

void add_end(SegmentTable* table, const Span (&gains)[2], bool at_front) {
  const int32_t lengths[] = {std::max(gains[0].length(), 0), std::max(gains[1].length(), 0)};
  const int32_t shared = std::min(lengths[0], lengths[1]);
  const Cells gaps = gaps_of(*table);
  const auto insert = [&](const Cells& cells, int32_t length) {
    if (length > 0) table->insert(at_front ? 0 : table->size(), length, cells);
  };
  Cells aligned = gaps;
  for (int row : {0, 1}) {
    // Next to the alignment means its high end in front of a plus row.
    const bool low_end = at_front == table->is_minus(row);
    aligned[row].start = part_of(gains[row], shared, low_end).from;
  }
  insert(aligned, shared);
  for (int row : {0, 1}) {
    const int32_t rest = lengths[row] - shared;
    if (rest <= 0) continue;
    Cells alone = gaps;
    alone[row].start = part_of(gains[row], rest, at_front != table->is_minus(row)).from;
    insert(alone, rest);
  }
}

// A pairwise alignment that knows where its rows begin and end in its own direction.
struct Piece {
  explicit Piece(SegmentTable segments) : table(std::move(segments)) {
    for (int row : {0, 1}) {
      const Span range = table.range(row);
      is_complete &= !range.empty();
      minus[row] = table.is_minus(row);
      start[row] = minus[row] ? range.to : range.from;
      stop[row] = minus[row] ? range.from : range.to;
    }
  }
  // How far it is from the end of this row to the beginning of the next one's; 1 for neighbours.
  int32_t distance_to(const Piece& next, int row) const {
    return minus[row] ? stop[row] - next.start[row] : next.start[row] - stop[row];
  }

  SegmentTable table;
  bool is_complete = true;  // residues in both rows
  bool minus[2];
  int32_t start[2], stop[2];
};

// Joins a piece to one end of the target that it touches in one row, or has the last two columns
// of, too: these it loses. False when it doesn't, or the other row would have to go back.
bool join_touching(Piece* target, const Piece& piece, bool behind) {
  if (!target->is_complete || !piece.is_complete || target->minus[0] != piece.minus[0] ||
      target->minus[1] != piece.minus[1]) {
    return false;
  }
  const auto distance = [&](const Piece& own, int row) {
    return behind ? target->distance_to(own, row) : own.distance_to(*target, row);
  };
  for (int row : {0, 1}) {
    const int32_t shared = 1 - distance(piece, row);  // columns
    if (shared < 0 || shared > 2 || shared >= piece.table.columns()) continue;
    SegmentTable left = piece.table;
    const int32_t last = left.columns() - 1;
    left.keep(behind ? shared : 0, behind ? last : last - shared);
    const Piece rest(std::move(left));
    const int other = 1 - row;
    const int32_t between = distance(rest, other) - 1;
    if (!rest.is_complete || between < 0) continue;
    const Piece &first = behind ? *target : rest, &second = behind ? rest : *target;
    SegmentTable joined = first.table;
    if (between > 1) {  // a single residue stays unaligned
      Cells cells = gaps_of(joined);
      cells[other].start = first.minus[other] ? first.stop[other] - between : first.stop[other] + 1;
      joined.append(between, cells);
    }
    joined.append(second.table);
    *target = Piece(std::move(joined));
    return true;
  }
  return false;
}

}  // namespace

SeqAlign* SeqAlignTrunc(SeqAlign* align, int32_t first, int32_t last) {
  if (const DenseSeg* dense = editable_segments(align)) {
    SegmentTable table(*dense);
    const int32_t columns = table.columns();
    const auto is_inside = [columns](int32_t column) { return column > 0 && column < columns; };
    table.keep(is_inside(first) ? first : 0, is_inside(last) ? last : columns - 1);
    table.store(align);
  }
  return align;
}

SeqAlign* SeqAlignTrunc2(SeqAlign* align, int32_t front, int32_t more) {
  const DenseSeg* dense = editable_segments(align);
  if (!dense) return align;
  SegmentTable table(*dense);
  if (front > 0) table.erase(0, table.split(front));
  if (more > 0 && !table.empty()) {
    const size_t last = table.size() - 1;
    Cells cells(table.segment(last).begin(), table.segment(last).end());
    const auto runs_down = [](const SegmentTable::Cell& cell) {
      return !cell.is_gap() && cell.strand == STRAND_MINUS;
    };
    for (const SegmentTable::Cell& cell : cells) {
      if (runs_down(cell)) more = std::min(more, cell.start);
    }
    for (SegmentTable::Cell& cell : cells) {
      if (runs_down(cell)) cell.start -= more;
    }
    const int32_t length = table.length(last) + more;
    table.erase(last, last + 1);
    table.append(length, cells);
  }
  table.store(align);
  return align;
}

SeqAlign* SeqAlignEndExtend(SeqAlign* align, const Span& first_row, const Span& second_row) {
  const DenseSeg* dense = editable_segments(align);
  if (!dense) return align;
  SegmentTable table(*dense);
  if (table.rows() != 2) return align;
  const Gain gains[] = {gain_of(table, 0, first_row), gain_of(table, 1, second_row)};
  add_end(&table, {gains[0].before, gains[1].before}, true);
  add_end(&table, {gains[0].behind, gains[1].behind}, false);
  table.store(align);
  return align;
}

SeqAlign* SeqAlignAddSeg(SeqAlign* align, int32_t start0, int32_t start1, int32_t length) {
  const DenseSeg* dense = editable_segments(align);
  if (!dense || length <= 0) return align;
  SegmentTable table(*dense);
  if (table.rows() != 2) return align;
  Cells cells = gaps_of(table);
  cells[0].start = start0;
  cells[1].start = start1;
  table.append(length, cells);
  table.store(align);
  return align;
}

SeqAlign* SeqAlignMapOnFirstSeq(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    const DenseSeg* dense = editable_segments(&align);
    if (!dense) continue;
    SegmentTable table(*dense);
    size_t first = 0, end = table.size();
    while (first < end && table.cell(first, 0).is_gap()) ++first;
    while (end > first && table.cell(end - 1, 0).is_gap()) --end;
    table.erase(end, table.size());
    table.erase(0, first);
    table.store(&align);
  }
  return aligns;
}

SeqAlign* SeqAlignMerge(SeqAlign* first, const SeqAlign* second, bool first_leads) {
  if (!first || !second) return first ? first : const_cast<SeqAlign*>(second);
  const DenseSeg* dense = editable_segments(first);
  const DenseSeg* other = editable_segments(second);
  if (!dense || !other || SegmentTable(*dense).rows() != SegmentTable(*other).rows()) {
    return first_leads ? const_cast<SeqAlign*>(second) : first;
  }
  SegmentTable table(*(first_leads ? dense : other));
  const SegmentTable behind(*(first_leads ? other : dense));
  const size_t junction = table.size();
  const bool is_pair = table.rows() == 2 && !table.empty() && !behind.empty();
  if (is_pair && table.is_aligned(junction - 1) && behind.is_aligned(0)) {
    // Only the segments that meet may become one.
    SegmentTable ends = table;
    ends.erase(0, junction - 1);
    ends.append(behind.length(0), behind.segment(0));
    ends.fuse();
    if (ends.size() == 1) {
      SegmentTable rest = behind;
      rest.erase(0, 1);
      table.erase(junction - 1, junction);
      table.append(ends);
      table.append(rest);
      table.store(first);
      return first;
    }
  }
  table.append(behind);
  table.store(first);
  return first;
}

SeqAnnot* SeqAnnotMerge(SeqAnnot* first, SeqAnnot* second, bool first_leads) {
  if (!first || !second) return first ? first : second;
  if (first->type != ANNOT_ALIGN || second->type != ANNOT_ALIGN) return nullptr;
  SeqAlignMerge(static_cast<SeqAlign*>(first->data), static_cast<SeqAlign*>(second->data),
                first_leads);
  return first;
}

SeqAlign* SeqAlignExtend(SeqAlign* target, const SeqAlign* aligns) {
  const DenseSeg* dense = editable_segments(target);
  if (!dense) return target;
  if (SegmentTable(*dense).rows() != 2) return target;
  Piece joined{SegmentTable(*dense)};
  std::vector<Piece> waiting;
  for (const SeqAlign& align : each(aligns)) {
    const DenseSeg* other = editable_segments(&align);
    if (&align == target || !other) continue;
    SegmentTable table(*other);
    if (table.rows() != 2) continue;
    if (table.is_minus(0) != joined.minus[0]) table.reverse();
    waiting.emplace_back(std::move(table));
  }
  // After each join the others may touch the new ends.
  for (size_t i = 0; i < waiting.size();) {
    if (!join_touching(&joined, waiting[i], true) && !join_touching(&joined, waiting[i], false)) {
      ++i;
      continue;
    }
    waiting.erase(waiting.begin() + ptrdiff_t(i));
    i = 0;
  }
  joined.table.store(target);
  return target;
}

SeqAlign* SeqAlignDupRegion(const SeqAlign* align, int32_t first, int32_t last) {
  const DenseSeg* dense = editable_segments(align);
  if (!dense || first > last) return nullptr;
  SegmentTable table(*dense);
  table.keep(first, last);
  if (table.empty()) return nullptr;
  SeqAlign* region = new_dense_align(table, dense->ids);
  region->type = align->type;
  return region;
}

DenseDiag* DenseDiagDup(const DenseDiag* diagonal) {
  if (!diagonal) return nullptr;
  DenseDiag alone = *diagonal;
  alone.next = nullptr;
  return AsnIoMemCopy(&alone, DenseDiagAsnRead, DenseDiagAsnWrite);
}

}  // namespace quorl
