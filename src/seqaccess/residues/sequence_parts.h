// The parts that segmented, reference and delta sequences are put together from.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Sequences may be built of sequences that are built of sequences. One that names itself must end.
inline constexpr int kMaxSequenceDepth = 20;

struct SequencePart {
  const SeqLoc* location;  // a simple one, or
  const SeqLit* literal;
  int32_t from, to;  // what is wanted of it, inclusive; nothing when it ends before it begins
  bool backwards;    // read from its end, as the reverse complement
};

// The parts that hold the positions start to stop of the sequence, cut to that range, in the order
// in which they are read when the sequence is read forwards or backwards. Parts without residues
// between them are there, too.
std::vector<SequencePart> parts_in_range(const Bioseq* sequence, int32_t start, int32_t stop,
                                         bool backwards);

}  // namespace quorl
