/*
 * Keeps dense segments as two vectors, one length for each segment and rows_ cells for each
 * segment, so that whatever adds or removes segments must change both in step. The constructor
 * copies a record into this form, edits work on the copy, and store writes it back into new
 * arrays. Cuts by column go through find and cuts by position through holding; both end in
 * split_segment, which shares out the positions by strand. The free functions check records, wrap
 * a table in a new alignment and add segments for unaligned residues.
 */
#include "align/segment_table.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <span>
#include <utility>

#include "align/alignment_access.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

SegmentTable::SegmentTable(const DenseSeg& dense)
    : rows_(rows_of(dense.dim)),
      lengths_(dense.lens, dense.lens + dense.numseg),
      cells_(rows_ * lengths_.size()),
      has_strands_(dense.strands) {
  for (size_t i = 0; i < cells_.size(); ++i) {
    // Every negative start becomes -1, so that equal gaps also compare as equal.
    cells_[i] = {std::max(dense.starts[i], -1),
                 dense.strands ? dense.strands[i] : uint8_t{STRAND_UNKNOWN}};
  }
}

// The table has copies of its own, so the old arrays can go first even when it was made from this
// very record.
void SegmentTable::store(DenseSeg* dense) const {
  Qel_MemFree(dense->starts);
  Qel_MemFree(dense->lens);
  Qel_MemFree(dense->strands);
  dense->dim = int16_t(rows_);
  dense->numseg = int32_t(size());
  dense->starts = new_array<int32_t>(cells_.size());
  dense->lens = new_array<int32_t>(size());
  std::ranges::copy(lengths_, dense->lens);
  std::ranges::transform(cells_, dense->starts, &Cell::start);
  dense->strands = nullptr;
  // The strand array is left out only if there was none before and no cell has been given a strand
  // since.
  if (!has_strands_ && std::ranges::all_of(cells_, [](const Cell& c) { return c.strand == 0; })) {
    return;
  }
  dense->strands = new_array<uint8_t>(cells_.size());
  std::ranges::transform(cells_, dense->strands, &Cell::strand);
}

void SegmentTable::store(SeqAlign* align) const {
  store(static_cast<DenseSeg*>(align->segs));
  align->saip = SeqAlignIndexFree(align->saip);
}

// The sum is an int, so it holds only for as many columns as has_possible_range accepts.
int32_t SegmentTable::columns() const {
  return std::accumulate(lengths_.begin(), lengths_.end(), 0);
}

bool SegmentTable::is_aligned(size_t number) const {
  return std::ranges::none_of(segment(number), &Cell::is_gap);
}

uint8_t SegmentTable::strand(int row) const {
  bool has_residues = false;
  for (size_t i = 0; i < size(); ++i) {
    const Cell& c = cell(i, row);
    if (!c.is_gap() && c.strand != STRAND_UNKNOWN) return c.strand;
    has_residues |= !c.is_gap();
  }
  // A row with residues but no known strand stays unknown, even if one of its gaps has a strand.
  // The test for an empty table comes first because that has no cell(0, row).
  return empty() || has_residues ? uint8_t{STRAND_UNKNOWN} : cell(0, row).strand;
}

Span SegmentTable::range(int row) const {
  Span range;
  for (size_t i = 0; i < size(); ++i) {
    const int32_t start = cell(i, row).start;
    if (start >= 0) range.extend({start, start + lengths_[i] - 1});
  }
  return range;
}

// With lengths 10, 5 and 20, column 12 gives segment 1 and offset 2, and column 35 gives size().
// Segments of length 0 are passed over. A negative column stops the loop at once and is turned
// into size() at the end.
SegmentTable::Place SegmentTable::find(int32_t column) const {
  size_t i = 0;
  for (; i < size() && column >= lengths_[i]; ++i) column -= lengths_[i];
  return {column < 0 ? size() : i, column};
}

size_t SegmentTable::holding(int row, int32_t position) const {
  size_t i = 0;
  for (; i < size(); ++i) {
    const int32_t start = cell(i, row).start;
    // The difference is compared, since start plus length could overflow.
    if (start >= 0 && position >= start && position - start < lengths_[i]) break;
  }
  return i;
}

void SegmentTable::reserve(size_t segments) {
  lengths_.reserve(segments);
  cells_.reserve(segments * rows_);
}

void SegmentTable::append(int32_t length, std::span<const Cell> cells) {
  insert(size(), length, cells);
}

// There must be one cell for each row, and they must not lie in this table: a vector can't insert
// a range of itself.
void SegmentTable::insert(size_t segment, int32_t length, std::span<const Cell> cells) {
  lengths_.insert(lengths_.begin() + ptrdiff_t(segment), length);
  cells_.insert(cells_.begin() + ptrdiff_t(segment * rows_), cells.begin(), cells.end());
}

void SegmentTable::append(const SegmentTable& other) {
  lengths_.insert(lengths_.end(), other.lengths_.begin(), other.lengths_.end());
  cells_.insert(cells_.end(), other.cells_.begin(), other.cells_.end());
  has_strands_ |= other.has_strands_;
}

// The offset must lie inside the segment, which both callers see to. Cutting 10 columns from
// position 100 at offset 3 gives a plus row the starts 100 and 103, but a minus row 107 and 100,
// because its first columns have the highest positions.
void SegmentTable::split_segment(size_t number, int32_t offset) {
  // A copy, because insert moves the cells and may reallocate them.
  const std::vector<Cell> before(segment(number).begin(), segment(number).end());
  const int32_t rest = lengths_[number] - offset;
  insert(number, offset, before);
  lengths_[number + 1] = rest;
  for (size_t row = 0; row < rows_; ++row) {
    if (before[row].is_gap()) continue;
    if (before[row].strand == STRAND_MINUS) {
      cell(number, int(row)).start += rest;
    } else {
      cell(number + 1, int(row)).start += offset;
    }
  }
}

size_t SegmentTable::split(int32_t column) {
  const auto [segment, offset] = find(column);
  // A cut at offset 0 would leave a segment without columns.
  if (segment == size() || offset == 0) return segment;
  split_segment(segment, offset);
  return segment + 1;
}

void SegmentTable::split_at_position(int row, int32_t position) {
  const size_t segment = holding(row, position);
  if (segment == size()) return;
  const Cell& c = cell(segment, row);
  if (c.start == position) return;
  const int32_t before = position - c.start;
  // A minus row has its lowest position in the last column of a segment. For position 103 in
  // 100..109 the cut comes after 7 columns, and the left piece is 103..109.
  split_segment(segment, c.strand == STRAND_MINUS ? lengths_[segment] - before : before);
}

void SegmentTable::erase(size_t first, size_t end) {
  lengths_.erase(lengths_.begin() + ptrdiff_t(first), lengths_.begin() + ptrdiff_t(end));
  cells_.erase(cells_.begin() + ptrdiff_t(first * rows_), cells_.begin() + ptrdiff_t(end * rows_));
}

// The end is cut first, as removing columns at the front would change the number of the last one.
// A `first` behind the end empties the table.
void SegmentTable::keep(int32_t first, int32_t last) {
  const size_t end = split(last + 1);
  erase(end, size());
  erase(0, split(std::max(first, 0)));
}

void SegmentTable::reverse() {
  std::ranges::reverse(lengths_);
  // This also turns round the rows within each segment, which the loop below undoes: A1 B1 A2 B2
  // becomes B2 A2 B1 A1 and then A2 B2 A1 B1. Starts stay, being the lowest positions on either
  // strand.
  std::ranges::reverse(cells_);
  for (size_t i = 0; i < size(); ++i) {
    std::reverse(cells_.begin() + ptrdiff_t(i * rows_),
                 cells_.begin() + ptrdiff_t((i + 1) * rows_));
  }
  // An unknown strand counts as plus here and becomes minus.
  for (Cell& c : cells_) c.strand = c.strand == STRAND_MINUS ? STRAND_PLUS : STRAND_MINUS;
  has_strands_ = true;
}

void SegmentTable::swap_rows(int a, int b) {
  for (size_t i = 0; i < size(); ++i) std::swap(cell(i, a), cell(i, b));
}

void SegmentTable::remove_row(int row) {
  size_t kept = 0;
  for (size_t i = 0; i < cells_.size(); ++i) {
    // Cells only move forward or stay, so this works in place. rows_ must keep its old value until
    // the loop is done.
    if (i % rows_ != size_t(row)) cells_[kept++] = cells_[i];
  }
  cells_.resize(kept);
  --rows_;
}

SegmentTable SegmentTable::only_rows(std::span<const int> rows) const {
  SegmentTable kept(int(rows.size()));
  kept.lengths_ = lengths_;
  kept.has_strands_ = has_strands_;
  for (size_t i = 0; i < size(); ++i) {
    for (const int row : rows) kept.cells_.push_back(cell(i, row));
  }
  return kept;
}

void SegmentTable::drop_empty() {
  SegmentTable kept(int{rows()});
  kept.has_strands_ = has_strands_;
  kept.reserve(size());
  for (size_t i = 0; i < size(); ++i) {
    if (!std::ranges::all_of(segment(i), &Cell::is_gap)) kept.append(lengths_[i], segment(i));
  }
  *this = std::move(kept);
}

bool SegmentTable::continues(size_t number, size_t before) const {
  for (int row = 0; row < rows(); ++row) {
    const Cell &a = cell(before, row), &b = cell(number, row);
    if (a.is_gap() != b.is_gap()) return false;
    if (a.is_gap()) continue;
    const bool minus = a.strand == STRAND_MINUS;
    if (minus != (b.strand == STRAND_MINUS)) return false;
    // On the minus strand the later segment lies lower: 100 with length 7 continues 107. On the
    // plus strand 103 continues 100 with length 3.
    if (minus ? b.start + lengths_[number] != a.start : a.start + lengths_[before] != b.start) {
      return false;
    }
  }
  return true;
}

// Segment `last` grows in place, so continues compares the next one with all that was joined so
// far. Later segments move up into the places that become free.
void SegmentTable::fuse(int most) {
  size_t last = 0;  // of those that are done
  int joined = 1;
  for (size_t i = 1; i < size(); ++i) {
    if (joined < most && continues(i, last)) {
      for (int row = 0; row < rows(); ++row) {
        // The later segment has the lower positions on the minus strand, so the joined one starts
        // where it does.
        if (cell(i, row).strand == STRAND_MINUS) cell(last, row).start = cell(i, row).start;
      }
      lengths_[last] += lengths_[i];
      ++joined;
      continue;
    }
    if (++last != i) {
      lengths_[last] = lengths_[i];
      std::ranges::copy(segment(i), &cell(last, 0));
    }
    joined = 1;
  }
  // In an empty table last + 1 would lie behind the end.
  if (!empty()) erase(last + 1, size());
}

bool has_possible_range(const DenseSeg& dense) {
  constexpr int64_t kMost = std::numeric_limits<int32_t>::max();
  const int32_t* start = dense.starts;
  int64_t columns = 0;
  for (int32_t segment = 0; segment < dense.numseg; ++segment) {
    const int64_t length = dense.lens[segment];
    columns += length;
    if (length < 0 || columns > kMost) return false;
    for (int row = 0; row < rows_of(dense.dim); ++row) {
      // The starts are read in the order of the record, all rows of a segment together. Gaps pass,
      // as -1 adds nothing to the length.
      if (*start++ + length > kMost) return false;
    }
  }
  return true;
}

bool has_possible_range(const DenseDiag& diagonal) {
  if (diagonal.len <= 0) return false;
  // Comparing with the highest possible start avoids a sum that could overflow; for a length of 10
  // it is 2147483637.
  const int32_t last_start = std::numeric_limits<int32_t>::max() - diagonal.len;
  const std::span starts(diagonal.starts, size_t(rows_of(diagonal.dim)));
  return std::ranges::all_of(starts,
                             [=](int32_t start) { return start >= 0 && start <= last_start; });
}

bool is_sound(const DenseSeg& dense) {
  const auto has_columns = [](int32_t length) { return length > 0; };
  return std::any_of(dense.lens, dense.lens + dense.numseg, has_columns) &&
         std::ranges::distance(each(dense.ids)) == rows_of(dense.dim) && has_possible_range(dense);
}

DenseSeg* editable_segments(const SeqAlign* align) {
  if (!align || align->segtype != SEGS_DENSEG || !align->segs) return nullptr;
  auto* dense = static_cast<DenseSeg*>(align->segs);
  return has_possible_range(*dense) ? dense : nullptr;
}

SeqAlign* new_dense_align(const SegmentTable& table, const SeqId* ids) {
  DenseSeg* dense = DenseSegNew();
  table.store(dense);
  dense->ids = SeqIdSetDup(ids);
  return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENSEG, dense, dense->dim);
}

// A plus row with 0..9 and then 20..29 gets a segment with 10..19 behind the first, in which all
// other rows have gaps. The table is walked from its end because each row must know where it goes
// on, and the result is turned round at last.
void fill_in_unaligned(SegmentTable* table) {
  const int rows = table->rows();
  std::vector<Span> next(rows);  // where each row goes on
  SegmentTable filled(rows);     // from the last segment to the first
  for (size_t i = table->size(); i-- > 0;) {
    // Rows go backwards, too, so that their new segments end up in row order.
    for (int row = rows; row-- > 0;) {
      const SegmentTable::Cell& own = table->cell(i, row);
      if (own.is_gap()) continue;
      const Span range{own.start, own.start + table->length(i) - 1};
      const Span behind = std::exchange(next[row], range);
      // Nothing follows the last residues of a row, so they add no segment.
      if (behind.empty()) continue;
      const Span between = own.strand == STRAND_MINUS ? Span{behind.to + 1, range.from - 1}
                                                      : Span{range.to + 1, behind.from - 1};
      if (between.empty()) continue;
      std::vector<SegmentTable::Cell> cells(table->segment(i).begin(), table->segment(i).end());
      // Only the start is cleared; the gaps keep the strand of their row.
      for (SegmentTable::Cell& cell : cells) cell.start = -1;
      cells[row].start = between.from;
      filled.append(between.length(), cells);
    }
    filled.append(table->length(i), table->segment(i));
  }
  SegmentTable ordered(rows);
  for (size_t i = filled.size(); i-- > 0;) ordered.append(filled.length(i), filled.segment(i));
  *table = std::move(ordered);
}

}  // namespace quorl
