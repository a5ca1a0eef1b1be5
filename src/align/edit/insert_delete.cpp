#include "align/edit/insert_delete.h"

#include <vector>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/edit/cut_and_join.h"
#include "align/segment_table.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Calls edit(dense, table, row) for each row of the sequence in alignments of dense segments.
template <class Edit>
SeqAlign* edit_rows(const SeqLoc* location, SeqAlign* aligns, Edit edit) {
  const SeqId* sequence = location ? SeqLocId(location) : nullptr;
  for (SeqAlign& align : each(aligns)) {
    if (align.segtype == SEGS_DISC) {
      align.saip = SeqAlignIndexFree(align.saip);
      edit_rows(location, static_cast<SeqAlign*>(align.segs), edit);
    }
    DenseSeg* dense = sequence ? editable_segments(&align) : nullptr;
    if (!dense) continue;
    SegmentTable table(*dense);
    int row = 0;
    bool edited = false;
    for (const SeqId& id : each(dense->ids)) {
      if (row == table.rows()) break;
      if (SeqIdForSameBioseq(&id, sequence)) {
        edit(dense, &table, row);
        edited = true;
      }
      ++row;
    }
    if (edited) table.store(&align);
  }
  return aligns;
}

// Are there positions behind the row?
bool can_move(const SegmentTable& table, int row, int32_t count) {
  for (size_t i = 0; i < table.size(); ++i) {
    if (int64_t{table.cell(i, row).start} + table.length(i) + count > INT32_MAX) return false;
  }
  return true;
}

void insert(SegmentTable* table, int row, int32_t position, int32_t count) {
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

}  // namespace

SeqAlign* SeqAlignInsertByLoc(const SeqLoc* location, SeqAlign* aligns) {
  const int32_t position = SeqLocStart(location), count = SeqLocLen(location);
  if (position < 0 || count <= 0) return aligns;
  return edit_rows(location, aligns, [&](const DenseSeg*, SegmentTable* table, int row) {
    if (!table->range(row).empty() && can_move(*table, row, count)) {
      insert(table, row, position, count);
    }
  });
}

SeqAlign* SeqAlignDeleteByLoc(const SeqLoc* location, SeqAlign* aligns) {
  const Span range{SeqLocStart(location), SeqLocStop(location)};
  if (range.from < 0 || range.empty()) return aligns;
  return edit_rows(location, aligns, [&](DenseSeg* dense, SegmentTable* table, int row) {
    remove(table, row, range);
    // Each segment had one.
    if (table->size() != size_t(dense->numseg)) dense->scores = ScoreSetFree(dense->scores);
  });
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
