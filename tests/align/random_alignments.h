// Random alignments for tests, and what they say: which position each row has in each column.
#pragma once

#include <cstdint>
#include <random>
#include <span>
#include <vector>

#include "align/segment_table.h"
#include "tests/align/alignments.h"

namespace quorl {

inline int32_t up_to(std::mt19937& random, int32_t most) {
  return int32_t(random() % uint32_t(most + 1));
}

// Each row keeps its strand, and may pass over some positions between segments.
inline SegmentTable random_table(std::mt19937& random, int rows, int segments,
                                 bool may_jump = true) {
  constexpr int32_t kMiddle = 2000;
  SegmentTable table(rows);
  std::vector<int32_t> next(rows);
  std::vector<uint8_t> strands(rows);
  for (int row = 0; row < rows; ++row) {
    next[row] = kMiddle + up_to(random, 100);
    strands[row] = up_to(random, 1) ? STRAND_MINUS : STRAND_PLUS;
  }
  for (int i = 0; i < segments; ++i) {
    const int32_t length = 1 + up_to(random, 9);
    std::vector<SegmentTable::Cell> cells(rows);
    const int present = up_to(random, rows - 1);
    for (int row = 0; row < rows; ++row) {
      cells[row].strand = strands[row];
      if (row != present && up_to(random, 3) == 0) continue;
      const int32_t jump = may_jump && up_to(random, 3) == 0 ? up_to(random, 5) : 0;
      const bool minus = strands[row] == STRAND_MINUS;
      cells[row].start = minus ? next[row] - jump - length : next[row] + jump;
      next[row] = minus ? cells[row].start : cells[row].start + length;
    }
    table.append(length, cells);
  }
  return table;
}

// The residue of a row in a column: 2 x position, and 1 more when it is read on the minus strand.
using Residue = int64_t;
inline constexpr Residue kGap = -1;
using Columns = std::vector<std::vector<Residue>>;

inline Columns columns_of(const SegmentTable& table) {
  Columns columns;
  for (size_t i = 0; i < table.size(); ++i) {
    for (int32_t offset = 0; offset < table.length(i); ++offset) {
      std::vector<Residue>& column = columns.emplace_back();
      for (const SegmentTable::Cell& cell : table.segment(i)) {
        const bool minus = cell.strand == STRAND_MINUS;
        const int32_t position =
            minus ? cell.start + table.length(i) - 1 - offset : cell.start + offset;
        column.push_back(cell.is_gap() ? kGap : 2 * position + minus);
      }
    }
  }
  return columns;
}
inline Columns columns_of(const SeqAlign* align) {
  return columns_of(SegmentTable(*static_cast<const DenseSeg*>(align->segs)));
}
// What a row has, without gaps.
inline std::vector<Residue> residues_of(const Columns& columns, size_t row) {
  std::vector<Residue> residues;
  for (const auto& column : columns) {
    if (column[row] != kGap) residues.push_back(column[row]);
  }
  return residues;
}

// Columns from..to of some rows, of the sequences "row1", "row2" ... that these are in the table.
inline SeqAlign* part_of(const SegmentTable& table, std::span<const int> rows, int32_t from,
                         int32_t to, bool turned = false) {
  SegmentTable part = table.only_rows(rows);
  part.keep(from, to);
  part.drop_empty();
  if (turned) part.reverse();
  ListBuilder<SeqIdSetFree> ids;
  for (const int row : rows) {
    ids.append(local_id_make(("row" + std::to_string(row + 1)).c_str()));
  }
  return new_dense_align(part, ids.head());
}

// The alignment of sequences "row1", "row2" ...
inline SeqAlign* align_of(const SegmentTable& table) {
  DenseSeg* dense = DenseSegNew();
  ListBuilder<SeqIdSetFree> ids;
  for (int row = 1; row <= table.rows(); ++row) {
    ids.append(local_id_make(("row" + std::to_string(row)).c_str()));
  }
  dense->ids = ids.release();
  table.store(dense);
  return make_align(SEGS_DENSEG, int16_t(table.rows()), dense);
}

}  // namespace quorl
