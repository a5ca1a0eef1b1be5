// Dense segments as a value: a table of segments by rows that can be cut, joined and turned round.
//
// Every edit knows that a row on the minus strand runs backwards, so that each row keeps its
// residues in their columns:
//
//   SegmentTable table(*dense);
//   table.keep(10, 49);
//   table.store(dense);
#pragma once

#include <climits>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "align/span.h"
#include "objects/alignment.h"
#include "objects/location.h"

namespace quorl {

inline constexpr size_t kMostRecordRows = INT16_MAX;  // what would have more can't be made

class SegmentTable {
 public:
  // What one row has in one segment.
  struct Cell {
    int32_t start = -1;  // its lowest position on the sequence, -1 for a gap
    uint8_t strand = STRAND_UNKNOWN;
    bool is_gap() const { return start < 0; }
    bool operator==(const Cell&) const = default;
  };
  // A place in the table; `segment` is size() for columns outside.
  struct Place {
    size_t segment;
    int32_t offset;  // columns of the segment before it
  };

  explicit SegmentTable(int rows) : rows_(rows) {}
  explicit SegmentTable(const DenseSeg& dense);
  // Puts the table in the place of the segments that the record has. Identifiers stay.
  void store(DenseSeg* dense) const;
  // The same for an alignment of dense segments. It has no index then: that told the old ones.
  void store(SeqAlign* align) const;

  int rows() const { return int(rows_); }
  size_t size() const { return lengths_.size(); }  // segments
  bool empty() const { return lengths_.empty(); }
  int32_t length(size_t segment) const { return lengths_[segment]; }
  int32_t columns() const;
  std::span<const Cell> segment(size_t segment) const { return {&cells_[segment * rows_], rows_}; }
  const Cell& cell(size_t segment, int row) const { return cells_[segment * rows_ + size_t(row)]; }
  Cell& cell(size_t segment, int row) { return cells_[segment * rows_ + size_t(row)]; }
  bool is_aligned(size_t segment) const;  // residues in every row

  // Of the first segment with residues that tells it; of a row without any, of its first gap.
  uint8_t strand(int row) const;
  bool is_minus(int row) const { return strand(row) == STRAND_MINUS; }
  Span range(int row) const;  // from its lowest to its highest position
  Place find(int32_t column) const;
  // The segment in which a row has a position; size() for none.
  size_t holding(int row, int32_t position) const;

  void reserve(size_t segments);
  void append(int32_t length, std::span<const Cell> cells);
  void insert(size_t segment, int32_t length, std::span<const Cell> cells);
  void append(const SegmentTable& other);  // with as many rows

  // Lets a segment begin at the column and gives its number; size() behind the last column.
  size_t split(int32_t column);
  // Lets a segment of the row have the position as its lowest one.
  void split_at_position(int row, int32_t position);
  void erase(size_t first, size_t end);    // segments
  void keep(int32_t first, int32_t last);  // columns, inclusive

  void reverse();  // the same residues, read from the other end
  void swap_rows(int a, int b);
  void remove_row(int row);
  void drop_empty();  // segments that are gaps in every row
  // A table of these rows, in their order.
  SegmentTable only_rows(std::span<const int> rows) const;
  // Joins segments that continue each other in every row, up to so many into one.
  void fuse(int most = INT_MAX);

 private:
  void split_segment(size_t segment, int32_t offset);
  bool continues(size_t segment, size_t before) const;

  size_t rows_;
  std::vector<int32_t> lengths_;
  std::vector<Cell> cells_;  // segment after segment
  bool has_strands_ = false;
};

// Where alignments are merged, the residues of a row have numbers that grow along the alignment: on
// the minus strand they are minus the position. Gives the first number of so many residues from
// their lowest position, and the other way round.
constexpr int32_t first_number(int32_t start, int32_t length, uint8_t strand) {
  return strand == STRAND_MINUS ? -(start + length - 1) : start;
}

// Files can have segments of any length at any place: do positions and columns fit their numbers?
bool has_possible_range(const DenseSeg& dense);
// In all rows, with at least one column.
bool has_possible_range(const DenseDiag& diagonal);
// An identifier for each row, and at least one column, too: nothing else gets an index.
bool is_sound(const DenseSeg& dense);
// What edits may change: the dense segments of an alignment with a possible range, else null.
DenseSeg* editable_segments(const SeqAlign* align);

// A new partial alignment of these segments, with copies of the identifiers.
SeqAlign* new_dense_align(const SegmentTable& table, const SeqId* ids);

// Puts in what rows have between their segments: behind the segment, one for each row that goes on
// elsewhere.
void fill_in_unaligned(SegmentTable* table);

}  // namespace quorl
