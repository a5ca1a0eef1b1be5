// How two regions of one sequence, or of one alignment, lie to each other.
#pragma once

#include <cstdint>

#include "seqaccess/locations/seqloc.h"

namespace quorl {

inline bool include_ssp(const SeqLoc* outer, const SeqLoc* inner) {
  return SeqLocStart(inner) >= SeqLocStart(outer) && SeqLocStop(inner) <= SeqLocStop(outer);
}
inline bool overlapp_ssp(const SeqLoc* a, const SeqLoc* b) {
  return SeqLocStop(a) >= SeqLocStart(b) && SeqLocStop(b) >= SeqLocStart(a);
}
// How many positions the end of `a` shares with the start of `b`, or below 0 how many lie between
// them; 0 unless `a` begins and ends first.
inline int32_t overlapp_startssp(const SeqLoc* a, const SeqLoc* b) {
  const bool first = SeqLocStart(a) < SeqLocStart(b) && SeqLocStop(a) < SeqLocStop(b);
  return first ? SeqLocStop(a) + 1 - SeqLocStart(b) : 0;
}
// They may share the position where one ends and the other begins.
inline bool precede_ssp(const SeqLoc* a, const SeqLoc* b) {
  return SeqLocStart(b) >= SeqLocStop(a);
}
inline bool succeed_ssp(const SeqLoc* a, const SeqLoc* b) {
  return SeqLocStop(b) == SeqLocStart(a);
}

}  // namespace quorl
