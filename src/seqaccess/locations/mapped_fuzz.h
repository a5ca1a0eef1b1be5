// The uncertainty of a position, taken along to where the position goes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "objects/general.h"
#include "runtime/record.h"

namespace quorl {

// The new place of a stretch, left end first, when it has one.
using MappedStretch = std::optional<std::pair<int32_t, int32_t>>;

// A limit as it is seen from the other strand: what was on the left is on the right now.
inline int32_t turned_limit(int32_t limit) {
  constexpr int32_t kOther[] = {LIM_UNK, LIM_LT, LIM_GT, LIM_TL, LIM_TR};
  return limit >= 0 && limit < int32_t(std::size(kOther)) ? kOther[limit] : limit;
}

// map(from, to) gives a MappedStretch. `reversed`: what was
// on the left is on the right now. Null when nothing of the uncertainty is left.
template <class Map>
IntFuzz* mapped_fuzz(const IntFuzz* fuzz, bool reversed, Map map) {
  if (!fuzz) return nullptr;
  Owned<IntFuzz, IntFuzzFree> mapped(IntFuzzNew());
  *mapped = *fuzz;
  mapped->alt = nullptr;
  switch (fuzz->choice) {
    case FUZZ_P_M:
    case FUZZ_PCT:
      break;
    case FUZZ_LIM:
      if (reversed) mapped->a = turned_limit(fuzz->a);
      break;
    case FUZZ_RANGE: {
      const MappedStretch place = map(fuzz->b, fuzz->a);
      if (!place) return nullptr;
      std::tie(mapped->b, mapped->a) = *place;
      break;
    }
    case FUZZ_ALT: {
      std::vector<int32_t> places;
      for (int32_t i = 0; i < fuzz->a; ++i) {
        if (const auto place = map(fuzz->alt[i], fuzz->alt[i])) places.push_back(place->first);
      }
      if (places.empty()) return nullptr;
      mapped->a = int32_t(places.size());
      mapped->alt = new_array<int32_t>(places.size());
      std::ranges::copy(places, mapped->alt);
      break;
    }
    default:
      return nullptr;
  }
  return mapped.release();
}

}  // namespace quorl
