// Runs of N in a sequence, turned into gaps.
//
// Assemblers write what they don't know as N: a run of one length for a gap that was measured, of
// another for a gap of which nothing is known.
#pragma once

#include <cstdint>
#include <optional>

#include "objects/forward.h"

namespace quorl {

// The lengths of the runs that stand for gaps. A negative one means that length and all above.
struct GapRuns {
  int32_t unknown_length = 0;  // for gaps of unknown length, which all get a length of 100
  int32_t known_length = 0;    // for others
};

// Turns a nucleotide sequence with residues of its own into pieces with gaps between them. Its
// features and alignments follow. Without `runs` every run is a gap of known length.
void ConvertNsToGaps(Bioseq* sequence, const std::optional<GapRuns>& runs);

}  // namespace quorl
