// The parts that segmented, reference and delta sequences are put together from.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct SequencePart {
  const SeqLoc* location;  // a simple one, or
  const SeqLit* literal;
  int32_t from,
      to;  // what is wanted of it, inclusive; a part without residues ends before it begins
  bool backwards;
};

// The parts that hold the positions start to stop of the sequence, cut to that range. Parts without
// residues between them are there, too.
std::vector<SequencePart> parts_in_range(const Bioseq* sequence, int32_t start, int32_t stop);

}  // namespace quorl
