// Where an alignment lies on its two sequences.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Both ends inclusive, the lower one first. Positions count from 1, but from 0 in alignments of
// translated sequences.
struct HitExtent {
  int32_t query_from, query_to;
  int32_t subject_from, subject_to;
  // -1 for a minus strand, else 1.
  int8_t query_strand, subject_strand;
};

HitExtent QUORLHSPSegmentFromSeqAlign(const SeqAlign& align);

}  // namespace quorl
