// Locations after an edit, or a copy, that keeps some stretches of a sequence and moves them.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct KeptStretch {
  int32_t from, to;  // before
  int32_t lands;     // where its left end comes to lie
};

struct SequenceMove {
  const Bioseq* sequence;         // as it was
  std::vector<KeptStretch> kept;  // from left to right
  // An interval over several stretches becomes one part for each, else one over all of them.
  bool split = false;
  // For a copy: the identifier that its parts get. Parts on other sequences are left out then.
  const SeqId* new_id = nullptr;
  bool turned = false;  // each stretch lands the other way round, on the other strand
};

struct MovedLocation {
  SeqLoc* location = nullptr;  // a new one; null when nothing is left
  // Residues that are gone at the biological start and stop. The location is marked as partial
  // there.
  int64_t lost_at_start = 0, lost_at_stop = 0;
};
MovedLocation moved_location(const SeqLoc* location, const SequenceMove& move);

}  // namespace quorl
