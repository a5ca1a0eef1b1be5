/*
 * Reduces an alignment record to the range and strand it has on the query (row 0) and on the
 * subject (row 1). The segment type picks the template instance, and the row_of() for that form of
 * record works out one side at a time. Other segment types give zeros on plus strands.
 */
#include "legacy_engine/results/hit_extent.h"

#include <algorithm>

#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

struct Side {
  int32_t from = 0, to = 0;
  int8_t strand = 1;
};

int8_t sign_of(uint8_t strand) { return strand == STRAND_MINUS ? -1 : 1; }

Side row_of(const DenseDiag& diagonal, int row) {
  // Stored starts count from 0, the result from 1 with both ends inclusive: start 9 and length 5
  // give 10 to 14.
  const int32_t start = diagonal.starts[row];
  return {start + 1, start + diagonal.len,
          sign_of(diagonal.strands ? diagonal.strands[row] : uint8_t{STRAND_UNKNOWN})};
}

// Alignments begin and end with pairs.
Side row_of(const DenseSeg& segments, int row) {
  const int32_t last = segments.numseg - 1;
  const int8_t strand = sign_of(segments.strands ? segments.strands[row] : uint8_t{STRAND_UNKNOWN});
  // On a minus strand the segments run downwards, so the last one holds the lowest position. Each
  // segment has two neighbouring starts, one for each row.
  const int32_t low = strand < 0 ? last : 0;
  const int32_t high = last - low;
  return {segments.starts[2 * low + row] + 1, segments.starts[2 * high + row] + segments.lens[high],
          strand};
}

Side row_of(const StdSeg& first, int row) {
  const auto place = [row](const StdSeg& segment) {
    return row == 0 ? segment.loc : segment.loc->next;
  };
  const StdSeg* last = &first;
  while (last->next) last = last->next;
  // The segments may run either way, so the extremes of the first and the last one are taken.
  const auto [low, high] = std::minmax({SeqLocStart(place(first)), SeqLocStart(place(*last)),
                                        SeqLocStop(place(first)), SeqLocStop(place(*last))});
  return {low, high, sign_of(SeqLocStrand(place(first)))};
}

template <class Segments>
HitExtent extent_of(const void* segments) {
  const auto& rows = *static_cast<const Segments*>(segments);
  const Side query = row_of(rows, 0), subject = row_of(rows, 1);
  return {query.from, query.to, subject.from, subject.to, query.strand, subject.strand};
}

}  // namespace

HitExtent QUORLHSPSegmentFromSeqAlign(const SeqAlign& align) {
  switch (align.segtype) {
    case SEGS_DENDIAG:
      return extent_of<DenseDiag>(align.segs);
    case SEGS_DENSEG:
      return extent_of<DenseSeg>(align.segs);
    case SEGS_STD:
      return extent_of<StdSeg>(align.segs);
    default:
      return {0, 0, 0, 0, 1, 1};
  }
}

}  // namespace quorl
