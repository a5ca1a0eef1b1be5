// Alignments show masked stretches of the query as X or N.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "objects/forward.h"
#include "search_api/report/aligned_letters.h"

namespace quorl {

// The masked ranges of a query, in order and apart from each other, for each of its frames.
class MaskedRanges {
 public:
  // Each node belongs to one frame, as search_api/mask_locations.h says; null masks nothing.
  MaskedRanges(const ValNode* masks);

 private:
  friend void MaskWithLowComplexity(AlignedRow& query, const MaskedRanges& masks, bool is_protein);
  struct Range {
    int32_t from, to;  // inclusive
  };
  std::array<std::vector<Range>, 7> by_frame_;  // 0 for a query that isn't translated
};

void MaskWithLowComplexity(AlignedRow& query, const MaskedRanges& masks, bool is_protein);

}  // namespace quorl
