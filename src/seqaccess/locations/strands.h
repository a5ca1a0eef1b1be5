// Whether what lies on one strand may belong to what lies on another.
#pragma once

#include <cstdint>

#include "objects/location.h"

namespace quorl {

// As the feature index matches an item with what it is asked for.
constexpr bool StrandsMatch(uint8_t item, uint8_t query) {
  if (item == query) return true;
  if (query == STRAND_UNKNOWN) return item != STRAND_MINUS;
  if (item == STRAND_UNKNOWN || item == STRAND_BOTH) return query != STRAND_MINUS;
  return query == STRAND_BOTH;
}

}  // namespace quorl
