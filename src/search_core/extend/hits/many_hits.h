// The two-hit method for many word hits at once.
#pragma once

#include "search_core/extend/hits/hit_finder.h"

namespace quorl {

// Finds for a whole subject what `finder` would find in the hits of that table, and counts it
// there. False, with nothing done, where that is not possible or no faster. For a PlainHitFinder or
// a PositionHitFinder.
template <class Finder>
bool find_many_hits(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                    Finder* finder);

// The same with AVX-512 instructions. False when the scores or the diagonals are out of its reach.
template <class Finder>
bool find_many_hits_avx512(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                           Finder* finder);

}  // namespace quorl
