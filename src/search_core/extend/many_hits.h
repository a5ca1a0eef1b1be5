// The two-hit method for many word hits at once, on processors with AVX-512.
#pragma once

#include <span>

#include "search_core/extend/hit_finder.h"

namespace quorl {

// Finds for a whole subject what `finder` would find in the hits of that table, and counts it
// there. False, with nothing done, where that is not possible or no faster. `buffer` is for the
// scanner.
bool find_many_hits(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                    std::span<QuorlWordHit> buffer, PlainHitFinder* finder);

}  // namespace quorl
