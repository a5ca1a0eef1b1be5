// Finds the ungapped HSPs of the subject in hand, which start at words that it shares with the
// query, and saves them in the search's hit list.
//
// Both functions set cutoff and X-drop for the pass that runs, and begin with an empty list where
// the search asks for it. They return the number of HSPs in the list.
#pragma once

#include <cstdint>

namespace quorl {

struct QuorlSearchBlk;

// Extends every word hit that does not lie in an HSP. Proteins have no first pass of this kind: it
// finds nothing and returns 1.
int32_t QuorlWordFinder(QuorlSearchBlk* search);
// Extends a hit only when there is another one before it on the same diagonal, within the window of
// the search. The first pass ends with the first HSP.
int32_t QuorlWordFinder_mh(QuorlSearchBlk* search);

// Whether the best ungapped extension through a pair of a nucleotide search scores less than the
// cutoff.
bool QuorlNtWordUngappedExtend(const QuorlSearchBlk* search, int32_t query_offset,
                               int32_t subject_offset, int32_t cutoff);

}  // namespace quorl
