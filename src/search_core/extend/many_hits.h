// The two-hit method for many word hits at once.
#pragma once

#include <span>

#include "search_core/extend/hit_finder.h"

namespace quorl {

// Finds for a whole subject what `finder` would find in the hits of that table, and counts it
// there. False, with nothing done, where that is not possible or no faster. `buffer` is for the
// scanner.
template <HitRules kRules>
bool find_many_hits(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                    std::span<QuorlWordHit> buffer, PlainHitFinder<kRules>* finder);

// The same with AVX-512 instructions. False when the scores are too large for it.
template <HitRules kRules>
bool find_many_hits_avx512(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                           std::span<QuorlWordHit> buffer, PlainHitFinder<kRules>* finder);

}  // namespace quorl
