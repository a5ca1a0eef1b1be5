// Small views into location records, shared by the modules of this folder.
#pragma once

#include <algorithm>
#include <utility>

#include "objects/general.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

constexpr bool has_parts(const SeqLoc* location) {
  return location->choice == SEQLOC_PACKED_INT || location->choice == SEQLOC_MIX ||
         location->choice == SEQLOC_EQUIV;
}

// The chain of parts of a packed-int, mix or equiv location.
inline SeqLoc* parts_chain(const SeqLoc* location) {
  return static_cast<SeqLoc*>(location->data.pointer_value);
}

template <class Visit>
void each_point(const PackSeqPnt* points, Visit visit) {
  for (const PackSeqPnt& block : each(points)) {
    for (int i = 0; i < block.used; ++i) visit(block.pnts[i]);
  }
}

// The smallest and the largest point; -1 for none.
inline std::pair<int32_t, int32_t> point_range(const PackSeqPnt* points) {
  std::pair<int32_t, int32_t> range(-1, -1);
  each_point(points, [&](int32_t point) {
    range.first = range.first < 0 ? point : std::min(range.first, point);
    range.second = std::max(range.second, point);
  });
  return range;
}

// Residues that stand in a delta sequence itself, or a gap there: a new interval on a sequence of
// their own, named by a number.
SeqLoc* literal_location(int32_t length, int32_t number, const char* database = "SeqLit");

inline IntFuzz* new_limit(int32_t limit) {
  IntFuzz* fuzz = IntFuzzNew();
  fuzz->choice = FUZZ_LIM;
  fuzz->a = limit;
  return fuzz;
}

}  // namespace quorl
