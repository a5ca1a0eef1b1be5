/*
 * Translates between positions on a sequence and columns of compact alignments by walking the
 * segments of one row, counting its residues and the columns side by side. Row finds the sequence
 * in an alignment and hides its strand, so that both directions can share this walk. In a chain
 * the columns add up across the alignments, while residues are counted afresh in each one. Where
 * locations are given, chkloc decides whether a position found for a column may stand.
 */
#include "align/editor/coordinates.h"

#include <algorithm>
#include <numeric>

#include "align/segment_table.h"
#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {
namespace {

// One row of a compact alignment.
class Row {
 public:
  // Without a compact alignment or a row for the sequence, segments_ stays null. Ask is_found()
  // first then, because the other methods read segments_ unchecked.
  Row(const SeqAlign& align, const SeqId* id) {
    if (align.segtype != SEGS_BOOLEAN || !align.segs || !id) return;
    const auto* segments = static_cast<const BoolSeg*>(align.segs);
    int row = 0;
    for (const SeqId& one : each(segments->ids)) {
      if (row == segments->dim) return;
      if (SeqIdForSameBioseq(&one, id)) {
        segments_ = segments;
        row_ = row;
        return;
      }
      ++row;
    }
  }

  bool is_found() const { return segments_; }
  int size() const { return segments_->numseg; }
  int32_t length(int segment) const { return segments_->lens[segment]; }
  bool has(int segment) const { return segments_->present[segment * segments_->dim + row_]; }
  int32_t columns() const { return std::accumulate(segments_->lens, segments_->lens + size(), 0); }
  bool is_minus() const { return segments_->strands && segments_->strands[row_] == STRAND_MINUS; }
  // Behind so many residues of the row; on the minus strand, one above the next one.
  int32_t position(int32_t residues) const {
    return clamped_position(int64_t{segments_->from[row_]} + (is_minus() ? -residues : residues));
  }

 private:
  const BoolSeg* segments_ = nullptr;
  int row_ = 0;
};

// With 5 residues and a start of 10, the plus strand holds 10 to 14; with a start of 100, the
// minus strand holds 95 to 99. `accept_end` adds 15 or 100.
bool holds(const Row& row, int segment, int32_t position, int32_t residues, bool accept_end) {
  const int64_t from = row.position(residues), length = row.length(segment);
  const int64_t low = row.is_minus() ? from - length : from;
  return position >= low && position < low + length + accept_end;
}

}  // namespace

int32_t chkloc(const SeqId* id, int32_t position, const SeqLoc* locations, int32_t* nearest) {
  *nearest = 0;
  for (const SeqLoc& location : each(locations)) {
    if (!SeqIdForSameBioseq(SeqLocId(&location), id)) continue;
    const int32_t start = SeqLocStart(&location), behind = start + SeqLocLen(&location);
    // `behind` is one past the last position: a location of 5 from 10 gives 15. The first location
    // on the sequence decides, and later ones aren't looked at.
    if (position == COORD_BEHIND || position >= behind) {
      *nearest = behind;
      return COORD_BEHIND;
    }
    *nearest = std::max(position, start);
    return position < start ? COORD_BEFORE : 0;
  }
  return COORD_NO_LOCATION;
}

int32_t SeqCoordToAlignCoord(int32_t position, const SeqId* id, const SeqAlign* aligns,
                             int32_t offset, bool accept_end) {
  if (position < 0) return position;
  int64_t column = 0;
  for (const SeqAlign& align : each(aligns)) {
    const Row row(align, id);
    if (!row.is_found()) return -1;
    int32_t residues = 0;
    for (int i = 0; i < row.size(); ++i) {
      if (row.has(i)) {
        const int32_t from = row.position(residues);
        // Take segments of 5, 3 and 4 columns, a gap in the second and a start at 10. Position 16
        // is one past the third segment's first residue, 15, so its column is 5 + 3 + 1 = 9. With
        // `accept_end`, 15 already fits the first segment and gives column 5 instead of 8.
        if (holds(row, i, position, residues, accept_end)) {
          const int32_t before = row.is_minus() ? from - 1 - position : position - from;
          // On the minus strand the accepted end lies above the segment's first residue and gives
          // -1 here, which becomes the segment's first column.
          return clamped_position(column + std::max(before, 0));
        }
        residues += row.length(i);
      }
      column += row.length(i);
    }
    column += offset;
  }
  return -1;
}

int32_t first_column(const SeqId* id, const SeqAlign* aligns) {
  if (!aligns) return -1;
  const Row row(*aligns, id);
  return row.is_found() ? SeqCoordToAlignCoord(row.position(0) - row.is_minus(), id, aligns) : -1;
}

int32_t AlignCoordToSeqCoord(int32_t column, const SeqId* id, const SeqAlign* aligns,
                             const SeqLoc* locations) {
  if (column == COORD_BEHIND) return COORD_BEHIND;
  for (const SeqAlign* align = aligns; align; align = align->next) {
    const Row row(*align, id);
    if (!row.is_found() || row.size() == 0) return -1;
    if (align == aligns && !row.has(0) && column < row.length(0)) return -1;
    const int32_t columns = row.columns();
    if (column >= columns && align->next) {
      column -= columns;
      continue;
    }
    int32_t residues = 0;
    // With segments of 5, 3 and 4 and a gap in the second, column 6 counts 5 residues and stops in
    // the gap, which leads to the residue behind it. Column 9 counts 5 + 1.
    for (int i = 0; i < row.size() && column >= 0; column -= row.length(i++)) {
      if (row.has(i)) residues += std::min(column, row.length(i));
    }
    const int32_t position = row.position(residues) - row.is_minus();
    int32_t nearest;
    const int32_t place = chkloc(id, position, locations, &nearest);
    return place == COORD_BEFORE || place == COORD_BEHIND ? place : position;
  }
  return -1;
}

int32_t AlignCoordToSeqCoord2(int32_t column, const SeqId* id, const SeqAlign* aligns,
                              const SeqLoc* locations) {
  int32_t offset = column;
  for (const SeqAlign& align : each(aligns)) {
    const Row row(align, id);
    if (!row.is_found()) return -1;
    for (int i = 0; i < row.size(); offset -= row.length(i++)) {
      if (offset >= row.length(i)) continue;
      // Passes on the whole column, not the offset, because AlignCoordToSeqCoord walks the chain
      // from its start again.
      return row.has(i) ? AlignCoordToSeqCoord(column, id, aligns, locations) : COORD_BEFORE;
    }
  }
  return COORD_BEHIND;
}

std::optional<ColumnRange> GetAlignCoordFromSeqLoc(const SeqLoc* location, const SeqAlign* aligns) {
  const SeqId* id = SeqLocId(location);
  // On a minus row positions fall as columns rise, so `first` can be greater than `last`.
  const ColumnRange range = {SeqCoordToAlignCoord(SeqLocStart(location), id, aligns),
                             SeqCoordToAlignCoord(SeqLocStop(location), id, aligns)};
  if (range.first < 0 || range.last < 0) return std::nullopt;
  return range;
}

std::optional<SegmentPlace> LocateInSeqAlign(int32_t column, const BoolSeg& segments, int row) {
  SegmentPlace place = {0, column, 0};
  if (column < 0) return std::nullopt;
  for (; place.segment < segments.numseg; ++place.segment) {
    const int32_t length = segments.lens[place.segment];
    if (place.offset < length) return place;
    place.offset -= length;
    if (segments.present[place.segment * segments.dim + row]) place.residues_before += length;
  }
  return std::nullopt;
}

void CleanUpSegGap(SeqAlign* align) {
  const DenseSeg* dense = editable_segments(align);
  if (!dense) return;
  SegmentTable table(*dense);
  const size_t segments = table.size();
  table.drop_empty();
  // An alignment that had no empty segments isn't written again.
  if (table.size() != segments) table.store(align);
}

}  // namespace quorl
