// Locations cut to a region, and the pieces of a sequence that is put together from others.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// What the location has of from..to of the sequence, counted from `from`, as a new location on
// `id`; null for nothing. On the minus strand it is counted from `to` backwards. `cut` (may be
// null) tells that something was clipped.
SeqLoc* SeqLocCopyRegion(const SeqId* id, const SeqLoc* location, Bioseq* sequence, int32_t from,
                         int32_t to, uint8_t strand, bool* cut);

// A new location: `a` without what `b` covers on the same sequence, whatever the strands. Null when
// nothing is left.
SeqLoc* SeqLocSubtract(const SeqLoc* a, const SeqLoc* b);

// What lies under from..to when the chain `parts` is laid end to end: each piece on its own
// sequence. On the minus strand they come in reverse, turned round. `group`: as one location, with
// the null parts between them. `first` and `last` (may be null) receive the parts that were
// touched, counted from 1.
SeqLoc* SeqLocCopyPart(const SeqLoc* parts, int32_t from, int32_t to, uint8_t strand, bool group,
                       int32_t* first, int32_t* last);

// The pieces of a delta sequence as one location, a part for each. Residues that stand in the
// record count as a sequence "SeqLit" of their own, tagged with the number of the piece, from 1.
SeqLoc* DeltaSeqsToSeqLocs(const DeltaSeq* pieces);

}  // namespace quorl
