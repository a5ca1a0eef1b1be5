// The rows of an alignment as a display of one region of a sequence (the master) shows them.
#pragma once

#include <cstdint>

#include "seqaccess/gather/loc_remap.h"

namespace quorl {

enum : uint8_t {
  ALIGNRANGE_GAP = 1,     // in this row
  ALIGNRANGE_DENSE = 2,   // aligned piece of dense segments
  ALIGNRANGE_INSERT = 3,  // letters that have no place in the master, which is not shown
  ALIGNRANGE_STD = 4,     // piece of standard segments
  ALIGNRANGE_DIAG = 5,    // piece of a diagonal
};

struct AlignRange {
  uint8_t kind;         // ALIGNRANGE_...
  MappedSpan display;   // place in the display
  int32_t start, stop;  // on the row's own sequence; -1 and the length for a gap
  uint8_t strand;       // as displayed
  AlignRange* next;
};

// One row, or one row of one diagonal or standard segment.
struct AlignData {
  uint16_t order;       // row in the alignment, from 0
  uint16_t chain;       // diagonal or standard segment, from 1; 1 for a continuous alignment
  SeqId* id;            // the alignment's own
  MappedSpan extremes;  // place in the display, with the strand as displayed
  int32_t start, stop;  // the part of the row's own sequence that is shown; -1 when all is gap
  uint8_t strand;       // as displayed
  AlignRange *first_range, *last_range;
  AlignData* next;
};

// The rows of the alignment over the master location; null when it doesn't lie there. `offset` is
// added to every place in the display. With `other_rows_only` the master's own row is left out,
// and what the others have more than it takes no room.
AlignData* gather_align_data(const SeqLoc* master, const SeqAlign* alignment, int32_t offset,
                             bool with_ranges, bool other_rows_only);
AlignData* FreeAlignData(AlignData* rows);

// The master's extent in the alignment; null for `master` takes the first row.
bool get_align_ends(const SeqAlign* alignment, const SeqId* master, int32_t* start, int32_t* stop,
                    uint8_t* strand);

}  // namespace quorl
