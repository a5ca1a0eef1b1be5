// What a child of dense segments, which must be indexed, has in a row.
#pragma once

#include <cstdint>

#include "align/display_index/records.h"

namespace quorl {

enum class PieceKind : uint8_t {
  kResidues,
  kGap,
  kAbsent,  // the row takes no part in this segment of the parent
};

// A stretch of a row: residues that follow each other, or columns without any.
struct RowPiece {
  PieceKind kind = PieceKind::kGap;
  int32_t from = 0, to = -1;  // positions of residues, else columns
  uint8_t strand = STRAND_UNKNOWN;
  bool ends_segment = false;  // a child, or a segment of the parent
  int32_t length() const { return to - from + 1; }
  // Leaves the first columns only.
  void shorten(int32_t columns);
};

int32_t child_length(const SeqAlign* child);
int32_t child_rows(const SeqAlign* child);
const SeqId* child_id(const SeqAlign* child, int32_t row);
int32_t AlnMgrContainsID(const SeqAlign* child, const SeqId* id);  // its first row, 0 for none
uint8_t strand_in_child(const SeqAlign* child, int32_t row);       // where it has residues
Span range_in_child(const SeqAlign* child, int32_t row);
// Of a slot in a row of the parent; empty for one without a child.
Span range_of(const AMAlignIndex& index, const ChildRow& slot);
// What the row has nearest to a segment of the parent: before it for step -1, behind it for 1.
Span range_beside(const AMAlignIndex& index, const RowSource& row, int32_t segment, int step);
// From the column up to the end of its segment.
RowPiece AlnMgrMapSegmentCoords(const SeqAlign* child, int32_t row, int32_t column);
int32_t column_in_child(const SeqAlign* child, int32_t row, int32_t position);  // kNone outside

}  // namespace quorl
