// The pieces and gaps of sequences that are put together from parts.
#pragma once

#include <cstddef>
#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Counts the pieces and the gaps, the letters that are known, and the gaps whose length is not.
// Each result may be null; a listing of the parts goes to `text` when there is one. False for other
// kinds of sequence.
bool CountGapsInDeltaSeq(const Bioseq* sequence, int32_t* segments, int32_t* gaps,
                         int32_t* known_length = nullptr, int32_t* unsized_gaps = nullptr,
                         char* text = nullptr, size_t size = 0);

// Gives the gaps of unknown length what the sequence is longer than its known parts, each the same.
// False for other kinds of sequence.
bool SpreadGapsInDeltaSeq(Bioseq* sequence);

// Is the piece a literal with residues, and how many? `length` is 0 for all others, also for null.
bool NextLitLength(const DeltaSeq* piece, int32_t* length);
bool IsDeltaSeqGap(const DeltaSeq* piece);  // a literal without residues

}  // namespace quorl
