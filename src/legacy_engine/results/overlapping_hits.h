// Thins out the hits of a search: of those that begin inside each other only one stays.
#pragma once

#include <cstdint>

#include "legacy_engine/results/hit_extent.h"
#include "objects/forward.h"

namespace quorl {

// Whether two hits of a subject may both stay: that the first one doesn't hold the start of the
// second. On other strands they always may, and with a tolerance below 0 never else.
bool QUORLTestHSPPosition(const HitExtent& a, const HitExtent& b, int32_t tolerance);

// Takes a chain over and gives what is left of it, subject by subject, best hit first. The subjects
// keep their order, or with `sort_all` begin with that of the best hit.
SeqAlign* QUORLFilterOverlapRegions(SeqAlign* chain, int32_t tolerance, bool sort_all);

}  // namespace quorl
