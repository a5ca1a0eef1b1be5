/*
 * Merges many alignments without rewriting all rows each time. A column gets a number when it is
 * first added and keeps it; order_ tells how these numbers follow each other, and each row is a
 * list of runs of residues over them. Adding an alignment thus changes the order and the runs of
 * the common row, and appends new rows, while the runs of the other old rows stay as they are.
 * SeqAlignListMergeAll feeds the alignments in one by one, and table cuts the result into segments
 * again.
 */
#include "align/blocks/merged_columns.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>

#include "align/alignment_edits.h"
#include "align/index/flatten.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// Goes so many columns on in a list of stretches, within one of them, and tells where they begin.
template <class Length>
SegmentTable::Place take(SegmentTable::Place* next, int32_t columns, Length length) {
  while (next->offset >= length(next->segment)) *next = {next->segment + 1, 0};
  const SegmentTable::Place place = *next;
  // This may reach the end of the stretch. The next call steps on from there, so nothing behind
  // the last stretch is looked up after the last call.
  next->offset += columns;
  return place;
}

std::vector<const SeqId*> ids_of(const DenseSeg& dense) {
  std::vector<const SeqId*> ids(size_t(rows_of(dense.dim)));
  const SeqId* id = dense.ids;
  // Rows beyond the end of the list keep a null, and the pointers belong to the alignment.
  for (size_t row = 0; row < ids.size() && id; ++row, id = id->next) ids[row] = id;
  return ids;
}

}  // namespace

void MergedColumns::append(const Run& run, Runs* runs) {
  if (!runs->empty()) {
    Run& last = runs->back();
    // Both the columns and the residues have to go on: {0, 5, 100} and {5, 3, 105} become {0, 8,
    // 100}. Runs must therefore come in the order of the alignment.
    if (last.column + last.length == run.column && last.first + last.length == run.first) {
      last.length += run.length;
      return;
    }
  }
  runs->push_back(run);
}

void MergedColumns::fill(const SegmentTable& from, const SegmentTable::Place& place, int32_t column,
                         int32_t length, const std::vector<Row*>& rows) {
  for (size_t row = 0; row < rows.size(); ++row) {
    const SegmentTable::Cell& cell = from.cell(place.segment, int(row));
    if (!rows[row] || cell.is_gap()) continue;
    // Numbers rise along the columns on either strand. A minus cell at 20 with length 10 begins at
    // -29, and an offset of 4 gives -25, the residue 25.
    const int32_t first = first_number(cell.start, from.length(place.segment), rows[row]->strand);
    append({column, length, first + place.offset}, &rows[row]->runs);
  }
}

std::vector<SharedStretch> MergedColumns::stretches(const Runs& row) const {
  std::vector<SharedStretch> stretches;
  stretches.reserve(order_.size() + 2 * row.size());
  auto run = row.begin();
  for (const Run& columns : order_) {
    const int32_t end = columns.column + columns.length;
    for (int32_t column = columns.column; column < end;) {
      int32_t next = end;
      // The row's next run may begin in a later part of the order.
      const bool has_run =
          run != row.end() && run->column < end && run->column + run->length > column;
      const bool has_residues = has_run && run->column <= column;
      if (has_run) next = std::min(end, has_residues ? run->column + run->length : run->column);
      // A run can be parted by columns added later. With the run {0, 10, 100} and the order 0..3,
      // 10..12, 4..9 this gives 4 columns from 100, 3 without residues, and 6 from 104.
      stretches.push_back(
          {next - column, has_residues, has_residues ? run->first + (column - run->column) : 0});
      // Moves on just at the end of the run, since its remaining columns may come in a later part
      // of the order.
      if (has_residues && next == run->column + run->length) ++run;
      column = next;
    }
  }
  return stretches;
}

MergedColumns::MergedColumns(const SegmentTable& first) : rows_(size_t(first.rows())) {
  std::vector<Row*> rows;
  for (int row = 0; row < first.rows(); ++row) {
    rows_[row].strand = first.strand(row);
    rows.push_back(&rows_[row]);
  }
  for (size_t segment = 0; segment < first.size(); ++segment) {
    const int32_t length = first.length(segment);
    if (length < 1) continue;
    // In the order, `first` repeats the column, so that append joins parts whose numbers follow
    // each other.
    append({names_, length, names_}, &order_);
    fill(first, {segment, 0}, names_, length, rows);
    names_ += length;
  }
}

bool MergedColumns::add(int row, SegmentTable added, int added_row) {
  const uint8_t strand = rows_[row].strand;
  // The common row has to run the same way in both, or its numbers would rise in one and fall in
  // the other.
  if (added.is_minus(added_row) != (strand == STRAND_MINUS)) added.reverse();
  std::vector<SharedStretch> shared;
  for (size_t i = 0; i < added.size(); ++i) {
    const SegmentTable::Cell& cell = added.cell(i, added_row);
    const int32_t length = added.length(i);
    shared.push_back({length, !cell.is_gap(), first_number(cell.start, length, strand)});
  }
  const std::vector<JoinedStretch> joined =
      join_along(stretches(rows_[row].runs), std::move(shared));
  int64_t columns = names_;
  for (const JoinedStretch& stretch : joined) columns += stretch.in_first ? 0 : stretch.columns;
  // Tested before any member changes, so a failed call leaves the merged alignment as it was.
  if (columns > INT32_MAX) return false;

  auto next_row = rows_.size();
  // The rows get their final number before pointers to them are taken, as growing the vector could
  // move them.
  rows_.resize(next_row + size_t(added.rows()) - 1);
  std::vector<Row*> new_rows;
  for (int i = 0; i < added.rows(); ++i) {
    // The common row is null here, which makes fill pass over it; its runs are built anew below
    // from both sides.
    new_rows.push_back(i == added_row ? nullptr : &rows_[next_row++]);
    if (i != added_row) new_rows.back()->strand = added.strand(i);
  }
  Runs order, runs;  // of all columns, and of the common row
  SegmentTable::Place next_old{}, next_added{};
  for (const JoinedStretch& stretch : joined) {
    int32_t column = names_;
    if (stretch.in_first) {
      // Old columns keep their numbers. The new order goes into a local list because order_ is
      // still being read.
      const auto [part, offset] =
          take(&next_old, stretch.columns, [this](size_t i) { return order_[i].length; });
      column = order_[part].column + offset;
    } else {
      names_ += stretch.columns;
    }
    append({column, stretch.columns, column}, &order);
    if (stretch.has_residues) append({column, stretch.columns, stretch.first}, &runs);
    if (!stretch.in_second) continue;
    const SegmentTable::Place place =
        take(&next_added, stretch.columns, [&added](size_t i) { return added.length(i); });
    fill(added, place, column, stretch.columns, new_rows);
  }
  order_ = std::move(order);
  rows_[row].runs = std::move(runs);
  return true;
}

SegmentTable MergedColumns::table() const {
  std::vector<int32_t> ends;  // columns at which some row doesn't go on
  for (const Row& row : rows_) {
    for (const Run& run : row.runs) {
      ends.push_back(run.column);
      ends.push_back(run.column + run.length);
    }
  }
  std::ranges::sort(ends);
  ends.erase(std::ranges::unique(ends).begin(), ends.end());
  SegmentTable table(rows());
  table.reserve(ends.size() + order_.size());
  std::vector<SegmentTable::Cell> cells(rows_.size());
  std::vector<size_t> next(rows_.size());  // run of each row
  for (const Run& columns : order_) {
    const int32_t end = columns.column + columns.length;
    for (int32_t column = columns.column, stop; column < end; column = stop) {
      // The next end behind this column bounds the piece, so within it each row has residues
      // throughout or not at all. Ends at 0, 4 and 10 cut the columns 0..9 into 0..3 and 4..9.
      const auto next_end = std::ranges::upper_bound(ends, column);
      stop = next_end == ends.end() ? end : std::min(*next_end, end);
      const int32_t length = stop - column;
      bool has_residues = false;
      for (size_t i = 0; i < rows_.size(); ++i) {
        const Row& row = rows_[i];
        cells[i] = {-1, row.strand};
        if (next[i] == row.runs.size()) continue;
        const Run& run = row.runs[next[i]];
        if (column < run.column || column >= run.column + run.length) continue;
        cells[i].start = first_number(run.first + (column - run.column), length, row.strand);
        has_residues = true;
        if (stop == run.column + run.length) ++next[i];
      }
      // Columns in which no row has residues are left out.
      if (has_residues) table.append(length, cells);
    }
  }
  table.fuse();
  return table;
}

SeqAlign* SeqAlignListMergeAll(const SeqAlign* aligns) {
  // A single alignment is copied as it is, whatever its kind.
  if (!aligns || !aligns->next) return aligns ? SeqAlignDup(aligns) : nullptr;
  const Owned<SeqAlign, SeqAlignSetFree> copies(
      AlnMgr2ConvertAllToDenseSeg(SeqAlignListDup(aligns)));
  std::optional<MergedColumns> merged;
  std::vector<const SeqId*> ids;  // of the merged rows
  for (const SeqAlign& align : each(copies.get())) {
    if (align.segtype != SEGS_DENSEG || !align.segs) return nullptr;
    const auto& dense = *static_cast<const DenseSeg*>(align.segs);
    if (!has_possible_range(dense)) return nullptr;
    SegmentTable table(dense);
    table.drop_empty();
    std::vector<const SeqId*> added = ids_of(dense);
    if (!merged) {
      // The first alignment sets the direction; those added later are turned to fit the rows they
      // share.
      if (table.is_minus(0)) table.reverse();
      merged.emplace(table);
    } else {
      const auto rows = shared_rows(ids, added);
      if (!rows || !merged->add(int(rows->first), std::move(table), int(rows->second))) {
        return nullptr;
      }
      // Leaves the identifiers in the order in which add appends the rows. They point into
      // `copies`, which lives until the end.
      added.erase(added.begin() + ptrdiff_t(rows->second));
    }
    ids.insert(ids.end(), added.begin(), added.end());
  }
  if (size_t(merged->rows()) > kMostRecordRows) return nullptr;
  ListBuilder<SeqIdSetFree> names;
  for (const SeqId* id : ids) names.append(id ? SeqIdDup(id) : new_record<SeqId>());
  SeqAlign* all = new_dense_align(merged->table(), names.head());
  all->type = ALIGN_OTHER;
  return all;
}

}  // namespace quorl
