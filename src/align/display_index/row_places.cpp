#include "align/display_index/row_places.h"

#include <algorithm>

#include "align/display_index/child_rows.h"

namespace quorl {

namespace {

bool is_master(const AMAlignIndex& index, const RowSource& row) {
  return &row == &index.rowsource[index.master - 1];
}

// Where a segment of a merged parent begins on the master, or in the columns of the row's child.
int32_t start_in_merged(const AMAlignIndex& index, const RowSource& row, int32_t segment) {
  return is_master(index, row) ? index.master_starts[segment]
                               : index.start(segment, row.slots[0].child);
}

}  // namespace

void index_row_places(AMAlignIndex* index) {
  const bool is_merged = index->arrangement == Arrangement::kMerged;
  for (RowSource& row : index->rowsource) {
    row.range = {};
    for (const ChildRow& slot : row.slots) row.range.extend(range_of(*index, slot));
    row.places.clear();
    for (int32_t segment = 0; segment < int32_t(index->lens.size()); ++segment) {
      if (is_merged) {
        const int32_t start = start_in_merged(*index, row, segment);
        if (start >= 0) row.places.push_back({segment, start + index->lens[segment] - 1});
        continue;
      }
      const Span range = range_of(*index, row.slots[segment]);
      if (range.empty()) continue;
      const int32_t last = row.strand == STRAND_MINUS ? -range.from : range.to;
      const int32_t before = row.places.empty() ? last : row.places.back().last;
      row.places.push_back({segment, std::max(last, before)});
    }
  }
}

int32_t column_in_parent(const AMAlignIndex& index, int32_t row, int32_t position,
                         int32_t first_column) {
  const RowSource& source = index.rowsource[row - 1];
  const auto first_reaching = [&](int32_t number) {
    return std::ranges::partition_point(
        source.places, [number](const RowSource::Place& place) { return place.last < number; });
  };
  if (index.arrangement == Arrangement::kMerged) {
    const ChildRow& slot = source.slots[0];
    const int32_t number = is_master(index, source)
                               ? position
                               : column_in_child(index.saps[slot.child], slot.row, position);
    const auto place = number == kNone ? source.places.end() : first_reaching(number);
    if (place == source.places.end()) return kNone;
    const int32_t start = start_in_merged(index, source, place->segment);
    return number < start ? kNone : index.aligncoords[place->segment] + (number - start);
  }
  const bool minus = source.strand == STRAND_MINUS;
  for (auto place = first_reaching(minus ? -position : position); place != source.places.end();
       ++place) {
    const ChildRow& slot = source.slots[place->segment];
    const Span range = range_of(index, slot);
    if (minus ? range.to < position : range.from > position) break;  // the row has passed it
    const int32_t column = column_in_child(index.saps[slot.child], slot.row, position);
    if (column == kNone) continue;
    const int32_t of_parent = index.aligncoords[place->segment] + column;
    if (of_parent >= first_column) return of_parent;
  }
  return kNone;
}

}  // namespace quorl
