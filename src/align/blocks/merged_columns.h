// One alignment out of hundreds that hang together by common sequences.
//
// Each alignment only adds columns and its own rows: what is there already stays as it is, and the
// whole table is written once.
//
//   MergedColumns merged(first);
//   merged.add(0, second, 1);  // the second one's row 1 has the sequence of row 0
//   SegmentTable all = merged.table();
#pragma once

#include <cstdint>
#include <vector>

#include "align/blocks/shared_row.h"
#include "align/segment_table.h"
#include "objects/alignment.h"

namespace quorl {

class MergedColumns {
 public:
  explicit MergedColumns(const SegmentTable& first);

  // Lays an alignment over the columns along a row, as `join_along` says. Its other rows follow
  // those that are there. False, and nothing changes, when there would be too many columns.
  bool add(int row, SegmentTable added, int added_row);

  int rows() const { return int(rows_.size()); }
  SegmentTable table() const;  // runs like the first alignment

 private:
  // Columns have names that stay the same whatever comes between them. Those of a run follow each
  // other, and so do the numbers of their residues.
  struct Run {
    int32_t column;
    int32_t length;
    int32_t first;
  };
  using Runs = std::vector<Run>;  // in the order of the columns
  struct Row {
    uint8_t strand = STRAND_UNKNOWN;
    Runs runs = {};
  };

  static void append(const Run& run, Runs* runs);
  // Gives the rows, null for none, what they have in some columns of a segment.
  static void fill(const SegmentTable& from, const SegmentTable::Place& place, int32_t column,
                   int32_t length, const std::vector<Row*>& rows);
  std::vector<SharedStretch> stretches(const Runs& row) const;

  Runs order_;         // of all columns; their numbers have no meaning
  int32_t names_ = 0;  // that columns have
  std::vector<Row> rows_;
};

// A new alignment with the rows of all of them: each alignment hangs on a sequence that those
// before it have, too. Null when one shares no sequence, and for standard segments. A single one is
// only copied.
SeqAlign* SeqAlignListMergeAll(const SeqAlign* aligns);

}  // namespace quorl
