// Between positions on sequences and columns of compact alignments (boolean_segments.h). A chain of
// alignments is one long row of columns.
#pragma once

#include <cstdint>
#include <optional>

#include "align/boolean_segments.h"
#include "objects/forward.h"

namespace quorl {

// Answers that are no positions.
enum : int32_t { COORD_BEFORE = -1, COORD_BEHIND = -2, COORD_NO_LOCATION = -9 };

// Where a position stands to the first location on its sequence: 0 when it lies in it, else before
// or behind. *nearest receives the position, or the end that it misses.
int32_t chkloc(const SeqId* id, int32_t position, const SeqLoc* locations, int32_t* nearest);

// The column of a position; -1 for none. With `accept_end`, a segment also holds the position right
// behind it: a place for new letters. Each alignment of the chain moves the next by `offset` more.
int32_t SeqCoordToAlignCoord(int32_t position, const SeqId* id, const SeqAlign* aligns,
                             int32_t offset = 0, bool accept_end = false);
int32_t first_column(const SeqId* id, const SeqAlign* aligns);  // of the sequence; -1 for none
// The position in a column; in a gap, and behind the last column, that of the next residue. Where
// the row doesn't begin with a residue its first gap has none: -1. Of locations that are given, the
// first one on the sequence limits the answer.
int32_t AlignCoordToSeqCoord(int32_t column, const SeqId* id, const SeqAlign* aligns,
                             const SeqLoc* locations);
// The same, but nothing stands in any gap (COORD_BEFORE) or behind the last column (COORD_BEHIND).
int32_t AlignCoordToSeqCoord2(int32_t column, const SeqId* id, const SeqAlign* aligns,
                              const SeqLoc* locations);
// The columns of a location's ends; none when one of them has none.
struct ColumnRange {
  int32_t first, last;
};
std::optional<ColumnRange> GetAlignCoordFromSeqLoc(const SeqLoc* location, const SeqAlign* aligns);

// The segment that holds a column.
struct SegmentPlace {
  int32_t segment;          // from 0
  int32_t offset;           // of the column in it
  int32_t residues_before;  // that the row has in the segments before
};
std::optional<SegmentPlace> LocateInSeqAlign(int32_t column, const BoolSeg& segments, int row);

void CleanUpSegGap(SeqAlign* align);  // removes the segments of a dense alignment where no row is

}  // namespace quorl
