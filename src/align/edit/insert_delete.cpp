#include "align/edit/insert_delete.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/edit/cut_and_join.h"
#include "align/edit/diagonals.h"
#include "align/segment_table.h"
#include "runtime/lists/free_where.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// Are there positions behind the row?
bool can_move(const SegmentTable& table, int row, int32_t count) {
  for (size_t i = 0; i < table.size(); ++i) {
    if (int64_t{table.cell(i, row).start} + table.length(i) + count > INT32_MAX) return false;
  }
  return true;
}

// At the beginning of a row or before it the row only moves.
void insert(SegmentTable* table, int row, int32_t position, int32_t count) {
  if (table->range(row).empty() || !can_move(*table, row, count)) return;
  const bool is_inside = position > table->range(row).from;
  if (is_inside) table->split_at_position(row, position);
  const size_t segment = is_inside ? table->holding(row, position) : table->size();
  for (size_t i = 0; i < table->size(); ++i) {
    int32_t& start = table->cell(i, row).start;
    if (start >= position) start += count;
  }
  if (segment == table->size()) return;
  std::vector<SegmentTable::Cell> cells(table->segment(segment).begin(),
                                        table->segment(segment).end());
  for (SegmentTable::Cell& cell : cells) cell.start = -1;
  cells[row].start = position;
  const bool minus = cells[row].strand == STRAND_MINUS;
  table->insert(minus ? segment + 1 : segment, count, cells);
}

void remove(SegmentTable* table, int row, const Span& range) {
  table->split_at_position(row, range.from);
  table->split_at_position(row, range.to + 1);
  for (size_t i = 0; i < table->size(); ++i) {
    int32_t& start = table->cell(i, row).start;
    if (range.holds(start)) {
      start = -1;
    } else if (start > range.to) {
      start -= range.length();
    }
  }
}

SegmentTable table_of(const DenseDiag& diagonal) {
  SegmentTable table(rows_of(diagonal.dim));
  std::vector<SegmentTable::Cell> cells;
  for (int row = 0; row < table.rows(); ++row) {
    const AlignPiece piece = diagonal_piece(diagonal, row);
    cells.push_back({piece.start, piece.strand});
  }
  table.append(diagonal.len, cells);
  return table;
}

// A diagonal has residues in all rows, so that it may have fallen into several.
void append_diagonals(const SegmentTable& table, const DenseDiag& old,
                      ListBuilder<DenseDiagFree, DenseDiag>* diagonals) {
  for (size_t i = 0; i < table.size(); ++i) {
    if (!table.is_aligned(i)) continue;
    std::vector<int32_t> starts;
    std::vector<uint8_t> strands;
    for (const SegmentTable::Cell& cell : table.segment(i)) {
      starts.push_back(cell.start);
      if (old.strands) strands.push_back(cell.strand);
    }
    diagonals->append(DenseDiagCreate(old.id, starts, table.length(i), strands));
  }
}

class Follower {
 public:
  Follower(const SeqId* sequence, std::span<const ResidueChange> changes)
      : sequence_(sequence), changes_(changes) {}

  SeqAlign* follow(SeqAlign* aligns) const {
    free_where(
        &aligns, [this](SeqAlign& align) { return !has_rest(&align); }, SeqAlignFree);
    return aligns;
  }

 private:
  bool has_rest(SeqAlign* align) const {
    if (!align->segs) return true;
    switch (align->segtype) {
      case SEGS_DENSEG:
        change_dense(align);
        return true;
      case SEGS_DENDIAG:
        align->segs = changed_diagonals(static_cast<DenseDiag*>(align->segs));
        return align->segs;
      case SEGS_STD:
        for (StdSeg& segment : each(static_cast<StdSeg*>(align->segs))) {
          for (SeqLoc& row : each(segment.loc)) change_location(&row);
        }
        return true;
      case SEGS_DISC:
        align->saip = SeqAlignIndexFree(align->saip);
        align->segs = follow(static_cast<SeqAlign*>(align->segs));
        return align->segs;
      default:
        return true;
    }
  }

  // False when the sequence has none of the rows.
  bool change_rows(SegmentTable* table, const SeqId* ids) const {
    bool changed = false;
    int row = 0;
    for (const SeqId& id : each(ids)) {
      if (row == table->rows()) break;
      if (SeqIdForSameBioseq(&id, sequence_)) {
        for (const auto [position, count] : changes_) {
          count > 0 ? insert(table, row, position, count)
                    : remove(table, row, {position, position - count - 1});
        }
        changed = true;
      }
      ++row;
    }
    return changed;
  }

  void change_dense(SeqAlign* align) const {
    DenseSeg* dense = editable_segments(align);
    if (!dense) return;
    SegmentTable table(*dense);
    if (!change_rows(&table, dense->ids)) return;
    // Each segment had a score.
    if (table.size() != size_t(dense->numseg)) dense->scores = ScoreSetFree(dense->scores);
    table.store(align);
  }

  DenseDiag* changed_diagonals(DenseDiag* first) const {
    ListBuilder<DenseDiagFree, DenseDiag> changed;
    while (first) {
      Owned<DenseDiag, DenseDiagFree> diagonal(first);
      first = std::exchange(diagonal->next, nullptr);
      SegmentTable table = has_possible_range(*diagonal) ? table_of(*diagonal) : SegmentTable(0);
      if (change_rows(&table, diagonal->id)) {
        append_diagonals(table, *diagonal, &changed);
      } else {
        changed.append(diagonal.release());
      }
    }
    return changed.release();
  }

  // Standard segments don't tell what stands against what: their intervals grow and shrink.
  void change_location(SeqLoc* location) const {
    for (SeqLoc& part : parts_of(location)) {
      auto* interval = part.choice == SEQLOC_INT ? record_of<SeqInt>(&part) : nullptr;
      if (!interval || !SeqIdForSameBioseq(interval->id, sequence_)) continue;
      for (const auto [position, count] : changes_) {
        const int32_t end = position - std::min(count, 0);  // of what goes
        const auto move = [=](int32_t* place, int32_t least) {
          if (*place < position) return;
          *place = clamped_position(int64_t{std::max(*place, least)} + count);
        };
        move(&interval->from, end);
        move(&interval->to, end - 1);
      }
      if (interval->from <= interval->to) continue;
      part.choice = SEQLOC_EMPTY;
      part.data.pointer_value = std::exchange(interval->id, nullptr);
      SeqIntFree(interval);
    }
  }

  const SeqId* const sequence_;
  const std::span<const ResidueChange> changes_;
};

}  // namespace

SeqAlign* follow_changes(const SeqId* sequence, std::span<const ResidueChange> changes,
                         SeqAlign* aligns) {
  return sequence && !changes.empty() ? Follower(sequence, changes).follow(aligns) : aligns;
}

SeqAlign* SeqAlignInsertByLoc(const SeqLoc* location, SeqAlign* aligns) {
  const ResidueChange change{SeqLocStart(location), SeqLocLen(location)};
  const bool is_change = change.position >= 0 && change.count > 0;
  return is_change ? follow_changes(SeqLocId(location), {&change, 1}, aligns) : aligns;
}

SeqAlign* SeqAlignDeleteByLoc(const SeqLoc* location, SeqAlign* aligns) {
  const Span range{SeqLocStart(location), SeqLocStop(location)};
  const ResidueChange change{range.from, -range.length()};
  const bool is_change = range.from >= 0 && !range.empty();
  return is_change ? follow_changes(SeqLocId(location), {&change, 1}, aligns) : aligns;
}

SeqAlign* DeleteRegion(const Span& columns, const SeqAlign* aligns) {
  ListBuilder<SeqAlignSetFree, SeqAlign> kept;
  enum { kBefore, kWithin, kBehind } place = kBefore;
  for (const SeqAlign& align : each(aligns)) {
    const int32_t length = SeqAlignLength(&align);
    if (place == kBefore && columns.from < length) {
      kept.append(SeqAlignDupRegion(&align, 0, columns.from - 1));
      place = kWithin;
    } else if (place != kWithin) {
      kept.append(SeqAlignDup(&align));
    }
    if (place == kWithin && columns.to + 1 < length) {
      kept.append(SeqAlignDupRegion(&align, columns.to + 1, length - 1));
      place = kBehind;
    }
  }
  return place == kBehind ? kept.release() : nullptr;
}

}  // namespace quorl
